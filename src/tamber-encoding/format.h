// Versions of the data file format: how columns become pages, and pages columns again.
//
// Everything else of a file, from its footer to how rows are selected and bytes fetched, is the same for all versions.
#pragma once

#include <functional>
#include <map>

#include "tamber-core/file_version.h"
#include "tamber-core/schema.h"
#include "tamber-encoding/page_bytes.h"
#include "tamber-io/row_selection.h"

namespace tamber {

// Which column of a file holds a field, by field id.
using FieldColumns = std::map<int32_t, uint32_t>;

using BufferList = std::shared_ptr<const std::vector<ByteRange>>;

// A page of a column as the file's metadata tells it: its rows, where its buffers lie, and the message that describes
// how they are to be read.
struct PageRecord {
  uint64_t num_rows = 0;
  std::vector<ByteRange> buffers;
  std::string description;
  BufferList column_buffers = {}, file_buffers = {};  // that it may share with others
};

struct ColumnRecord {
  std::vector<PageRecord> pages;
  bool has_blobs = false;  // the pages tell where in the file the values lie
};

struct PageSize {
  uint64_t num_rows = 0;
  uint64_t unpacked = 0;  // the bytes of its values once they are read, roughly
};

// The columns of an open file. Immutable; any thread may read.
class ColumnReader {
 public:
  virtual ~ColumnReader() = default;

  // Rows of a field, which ascend, as an array of that type. Null when `bytes` must fetch first; all that is known to
  // be needed has been asked for by then. Errors of kind kCorruptFile leave their subject, the file, to the caller.
  virtual Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows,
                                const FieldColumns& columns, PageBytes& bytes) const = 0;

  // What all values of a column take once they are read, roughly. 0: what its pages take.
  virtual uint64_t unpacked_size(uint32_t /*column*/) const { return 0; }
  // The same for each page. Nothing where that isn't known.
  virtual std::vector<PageSize> page_sizes(uint32_t /*column*/) const { return {}; }

  // What reads will add to this and keep, roughly.
  virtual size_t memory() const { return 0; }
};

// A page ready to be written. A buffer may come in pieces that follow each other: those of fixed width are the columns'
// own memory, not copies of it.
struct EncodedPage {
  std::string description;
  std::vector<std::vector<Buffer>> buffers;
  uint64_t num_rows = 0;
  uint64_t first_row = 0;  // as the file records it; always 0 in version 2.0
};

// Takes the next rows of a column, mostly one page of them. They are encoded on any thread, and written in the order of
// these calls.
using EncodePages = std::move_only_function<Result<std::vector<EncodedPage>>()>;
using AddPages = std::function<Result<>(uint32_t column, EncodePages encode)>;

// Writes bytes that belong to no page, and gives their place in the file.
using AddBytes = std::function<Result<uint64_t>(const Buffer& bytes)>;

// Rows of one file on their way into pages. One thread at a time; must outlive the pages that it adds.
class ColumnWriter {
 public:
  virtual ~ColumnWriter() = default;

  // An array for each field of the schema, all of one length. What waits for its page does not keep them alive.
  virtual Result<> write(std::span<const ArrayPtr> fields, const AddPages& add) = 0;
  // Items of the list column `field`, ahead of the lists that they belong to: these come without children.
  virtual Result<> write_items(size_t /*field*/, const ArrayPtr& /*items*/, const AddPages& /*add*/) {
    return fail(kNotSupported, "only files of version 2.0 take the items of a list in parts");
  }
  virtual Result<> finish(const AddPages& add) = 0;

  // The bytes that wait for their pages, and a page of what waits in the column that has most.
  virtual uint64_t held_bytes() const = 0;
  virtual Result<> add_largest(const AddPages& add) = 0;
};

struct PageLimits {
  uint64_t column_cache_bytes;  // a page begins when a column has gathered more than this
  uint64_t max_page_bytes;      // and a single array larger than this becomes several
};

// One version of the format. Writers refuse a schema that is not storable before they ask for a ColumnWriter.
struct FileFormat {
  std::string_view page_type;                           // of the messages that describe pages
  Result<> (*check_storable)(const Schema&);            // refuses types that could not be read back
  std::vector<const Field*> (*columns)(const Schema&);  // the fields that have a column, in the columns' order
  bool (*is_packed)(const Field&);                      // a struct whose members have no columns of their own
  bool (*has_blobs)(const Field&);                      // see ColumnRecord
  Result<std::unique_ptr<ColumnReader>> (*read)(const Schema&, std::vector<ColumnRecord> columns);
  std::unique_ptr<ColumnWriter> (*write)(const Schema&, const PageLimits&, AddBytes);
};

Result<const FileFormat*> find_format(FileVersion version);

// The part of check_storable() in which versions 2.0 and 2.1 agree.
Result<> check_types(const Schema& schema);

// The sum of the ranges' rows.
uint64_t count_rows(std::span<const RowRange> rows);

}  // namespace tamber
