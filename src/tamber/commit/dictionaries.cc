#include "tamber/commit/dictionaries.h"

#include <fmt/format.h>

#include <unordered_set>

#include "tamber-file/reader.h"
#include "tamber-io/dictionaries.h"
#include "tamber-table/paths.h"

namespace tamber {

Result<> adopt_dictionaries(const Dataset::Place& place, const Manifest* before, Manifest& next) {
  const FileFormat& format = *TRY(find_format(TRY(next.data_format.file_version())));
  if (!format.shares_dictionaries || !has_dictionaries(*next.schema)) return {};
  std::unordered_set<std::string_view> old_paths;
  if (before)
    for (const Fragment& fragment : *before->fragments)
      for (const DataFile& file : fragment.files) old_paths.insert(file.path);
  Schema schema = *next.schema;
  ScanScheduler files(place.store);
  for (const Fragment& fragment : *next.fragments)
    for (const DataFile& file : fragment.files) {
      if (old_paths.contains(file.path)) continue;
      auto path = data_file_path(place.base, file.path);
      auto opened = TRY(files.open(path, 0, file.size.get()));
      // Empty in the oldest files, which have no values that the table lacks.
      Schema stored = TRY(FileReader::open(opened, file.original_fields())).metadata()->schema;
      TRY(load_dictionaries(stored, *opened.reader()));
      for (const Field* theirs : stored.all_fields()) {
        Field* ours = schema.field(theirs->id);
        if (!ours || theirs->type_id() != TypeId::Dictionary) continue;
        if (!ours->dictionary || !ours->dictionary->values) ours->dictionary = theirs->dictionary;
        ArrayPtr longer = ours->dictionary->values, shorter = theirs->dictionary->values;
        if (longer->length < shorter->length) std::swap(longer, shorter);
        if (!equal(*longer->slice(0, shorter->length), *shorter))
          return fail(kRetryableCommitConflict, std::to_string(next.version),
                      fmt::format("Other new values were added to the column {} meanwhile. Please retry.", ours->name));
        ours->dictionary->values = longer;
      }
    }
  next.schema = std::make_shared<const Schema>(std::move(schema));
  return {};
}

void take_dictionaries(Schema& schema, const Schema& newer) {
  for (const Field* field : newer.all_fields()) {
    if (!field->dictionary) continue;
    if (Field* ours = schema.field(field->id)) ours->dictionary = field->dictionary;
  }
}

}  // namespace tamber
