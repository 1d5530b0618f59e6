#include "tamber-index/folder.h"

namespace tamber {

Result<FileWriter> IndexFolder::create(std::string_view name, const ArrowSchema& columns,
                                       FileWriterOptions options) const {
  return FileWriter::create(store->create(path.child(name)), TRY(Schema::from_arrow(columns)), options);
}

Result<FileReader> IndexFolder::open(std::string_view name) const {
  return FileReader::open(TRY(ScanScheduler(store).open(path.child(name))));
}

}  // namespace tamber
