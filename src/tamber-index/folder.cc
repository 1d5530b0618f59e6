#include "tamber-index/folder.h"

#include "tamber-io/open_files.h"

namespace tamber {

Result<FileWriter> IndexFolder::create(std::string_view name, const ArrowSchema& columns,
                                       FileWriterOptions options) const {
  return FileWriter::create(store->create(path.child(name)), TRY(Schema::from_arrow(columns)), options);
}

Result<FileReader> IndexFolder::open(std::string_view name) const { return FileReader::open(TRY(open_file(name))); }

Result<FileScheduler> IndexFolder::open_file(std::string_view name) const {
  return ScanScheduler(store).schedule(TRY(open_for_long(store, path.child(name))));
}

Result<RecordBatch> read_columns(const FileReader& file, std::initializer_list<std::string> names,
                                 const RowSelection& rows) {
  auto columns = FileProjection::whole(*file.metadata());
  auto projected = TRY(file.metadata()->schema.project(names));
  columns.arrow = projected.to_arrow();
  columns.schema = std::make_shared<const Schema>(std::move(projected));
  return file.read_all(rows, columns);
}

}  // namespace tamber
