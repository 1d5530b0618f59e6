#include "tamber-query/error.h"

#include "platform/arrow/type.h"
#include "platform/engine/plan.h"

namespace tamber {

Error library_error(const Error& error) {
  switch (error.kind().domain) {
    case ErrorDomain::Library:
    case ErrorDomain::Database: return error;
    case ErrorDomain::Arrow: return error.as(error.is(kBatchTooLarge) ? kInvalidInput : kArrowError);
    case ErrorDomain::Engine:
      if (error.is(kExecutionError)) return error.as(kExecution);
      if (error.is(kPlanError)) return error.as(kInvalidInput);
      if (error.is(kUnknownColumn)) return error.as(kSchemaError);
      if (error.is(kNotImplemented)) return error.as(kNotSupported);
      return error.as(kIo);
    case ErrorDomain::System:
      if (error.is(kException)) return error.as(kInternal);
      if (error.is(kBadSetting)) return error.as(kInvalidInput);
      return error.as(kIo);
    case ErrorDomain::Store: return error.as(kIo);
  }
  return error;
}

}  // namespace tamber
