/*
 * Resolves SQL functions by name and holds the helpers that their implementations share.
 * choose_function() merges the tables of all families into one map, and the entry it finds checks
 * the arguments and returns a Function to run. text_condition() and text_search() build the run
 * part for predicates on text.
 */
#include "platform/engine/function.h"

#include <fmt/format.h>

#include "platform/engine/plan.h"
#include "platform/engine/text_search.h"
#include "platform/runtime/stop_poll.h"

namespace tamber::platform {

Result<Function> choose_function(std::string_view name, std::span<const Argument> arguments) {
  // Built once, at the first call, and never freed. Keys and values point into the tables, so
  // these must have static storage. If two tables had the same name, emplace() would keep the
  // first.
  static const auto* functions = [] {
    auto* all = new std::unordered_map<std::string_view, const FunctionEntry*>;
    for (auto table :
         {text_functions(), number_functions(), datetime_functions(), list_functions(), conditional_functions()})
      for (const FunctionEntry& entry : table) all->emplace(entry.name, &entry);
    return all;
  }();
  auto found = functions->find(name);
  if (found == functions->end()) return fail(kPlanError, fmt::format("Invalid function '{}'", name));
  return found->second->choose(name, arguments);
}

Result<> check_count(std::string_view name, std::span<const Argument> arguments, size_t least, size_t most) {
  if (arguments.size() >= least && arguments.size() <= most) return {};
  auto wanted = least == most ? std::to_string(least) : fmt::format("{} to {}", least, most);
  // Callers without a real upper limit pass a huge `most`, which would only confuse in the
  // message.
  if (most > 1000) wanted = fmt::format("at least {}", least);
  return fail(kPlanError, fmt::format("Function '{}' takes {} arguments, not {}", name, wanted, arguments.size()));
}

std::unexpected<Error> unfit_argument(std::string_view name, const Argument& argument) {
  return fail(kPlanError, fmt::format("Function '{}' does not take {}", name, argument.type->display()));
}

Result<TypePtr> text_type(std::string_view name, const Argument& argument) {
  if (is_text(argument.type->id)) return argument.type;
  // An untyped NULL is cast to utf8, so that implementations see only text types.
  if (argument.type->id == TypeId::Null) return utf8();
  return unfit_argument(name, argument);
}

Bitmap all_valid(std::span<const Datum> arguments) {
  Bitmap valid;
  for (const Datum& argument : arguments)
    if (!argument.repeated) valid = bitmap_and(valid, argument.array->validity);
  return valid;
}

constexpr size_t kPreparing = 4096;

Result<Function::Run> text_condition(const Argument& pattern, PrepareTest prepare) {
  TextTest prepared;
  // A malformed literal pattern fails here, before any rows are read. For other patterns
  // `prepared` stays empty, which selects compilation per row below.
  if (pattern.literal && pattern.literal->is_valid(0)) prepared = TRY(prepare(pattern.literal->text(0)));
  return [prepared, prepare](std::span<const Datum> arguments, size_t rows) -> Result<ArrayPtr> {
    TextRows texts(arguments[0]), patterns(arguments[1]);
    Bitmap valid = all_valid(arguments);
    BitmapBuilder answers(rows);
    StopPoll stop;
    // Answers are collected 64 at a time, with row i + j in bit j: 130 rows give words of 64, 64
    // and 2 bits.
    for (size_t i = 0; i < rows; i += 64) {
      size_t count = std::min<size_t>(64, rows - i);
      uint64_t word = 0;
      for (size_t j = 0; j < count; ++j) {
        // Leaves the bit 0 and also avoids compiling the pattern of a null row.
        if (valid.present() && !valid[i + j]) continue;
        // Compiling a pattern takes as long as scanning a long text.
        TRY(stop.after(texts[i + j].size() + (prepared ? 0 : kPreparing + patterns[i + j].size())));
        bool answer = prepared ? prepared(texts[i + j]) : TRY(prepare(patterns[i + j]))(texts[i + j]);
        word |= uint64_t(answer) << j;
      }
      answers.append_word(word, count);
    }
    TRY(Stop::current().check());  // after cancellation, results are arbitrary
    return make_boolean(std::move(answers).finish(), std::move(valid));
  };
}

Function::Run text_search(std::string wanted) {
  return [wanted = std::move(wanted)](std::span<const Datum> arguments, size_t) -> Result<ArrayPtr> {
    // The wanted text was fixed earlier, so the pattern argument is not read, and the texts alone
    // decide which results are null.
    const Array& texts = *arguments[0].array;
    return make_boolean(rows_containing(texts, wanted), texts.validity);
  };
}

}  // namespace tamber::platform
