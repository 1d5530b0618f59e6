// Versions of the data file format: each encodes columns as pages, and decodes pages.
//
// Selecting rows and reading bytes is the same for all versions: see tamber-file/reader.h.
#pragma once

#include <functional>
#include <map>

#include "tamber-core/file_version.h"
#include "tamber-core/schema.h"
#include "tamber-encoding/page_bytes.h"
#include "tamber-io/row_selection.h"

namespace tamber {

// Field id to column number in a file. Nested fields may have several columns.
using FieldColumns = std::map<int32_t, uint32_t>;

using BufferList = std::shared_ptr<const std::vector<ByteRange>>;

// The metadata of a page.
struct PageRecord {
  uint64_t num_rows = 0;
  std::vector<ByteRange> buffers;                     // positions in the file
  std::string description;                            // the encoding, a protobuf message of type FileFormat::page_type
  BufferList column_buffers = {}, file_buffers = {};  // shared by all pages of the column or the file
};

struct ColumnRecord {
  std::vector<PageRecord> pages;
  bool has_blobs = false;  // pages hold the position and size of each value, not the value
};

struct PageSize {
  uint64_t num_rows = 0;
  uint64_t unpacked = 0;  // estimated size of the decoded values in bytes
};

// Decoder of an open file's columns. Immutable; any thread may use it.
class ColumnReader {
 public:
  virtual ~ColumnReader() = default;

  // Decodes rows of a field as an array of `type`. `rows` must be ascending. Returns null if bytes are missing: `bytes`
  // has noted which; call its fetch() and then read() again. kCorruptFile errors have no path: the caller adds it.
  virtual Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows,
                                const FieldColumns& columns, PageBytes& bytes) const = 0;

  // Estimated size of all decoded values of a column in bytes; 0: the size of its pages.
  virtual uint64_t unpacked_size(uint32_t /*column*/) const { return 0; }
  // The same for each page; empty if not known.
  virtual std::vector<PageSize> page_sizes(uint32_t /*column*/) const { return {}; }

  // Estimated size in bytes of what reads will cache in this object.
  virtual size_t memory() const { return 0; }
};

// An encoded page. Each buffer is a list of pieces to write one after the other: fixed-width values are written from
// the memory of the column, without copying them together.
struct EncodedPage {
  std::string description;
  std::vector<std::vector<Buffer>> buffers;
  uint64_t num_rows = 0;
  uint64_t first_row = 0;  // recorded in the file; always 0 in version 2.0
};

// Adds the next rows of a column, usually one page. `encode` may run on a compute thread; pages are written in the
// order in which they were added.
using EncodePages = std::move_only_function<Result<std::vector<EncodedPage>>()>;
using AddPages = std::function<Result<>(uint32_t column, EncodePages encode)>;

// Writes bytes outside of pages, and returns their position in the file.
using AddBytes = std::function<Result<uint64_t>(const Buffer& bytes)>;

// Encoder of one file's columns: collects rows until a column has enough for a page. Used by one thread at a time; must
// outlive the encoding of the pages that it adds.
class ColumnWriter {
 public:
  virtual ~ColumnWriter() = default;

  // `fields`: an array for each field of the schema, all of the same length. Rows that wait for their page are copied.
  virtual Result<> write(std::span<const ArrayPtr> fields, const AddPages& add) = 0;
  // Items of the list column `field`, ahead of the lists that they belong to: these come without children.
  virtual Result<> write_items(size_t /*field*/, const ArrayPtr& /*items*/, const AddPages& /*add*/) {
    return fail(kNotSupported, "only files of version 2.0 take the items of a list in parts");
  }
  virtual Result<> finish(const AddPages& add) = 0;

  // The bytes that wait for their pages.
  virtual uint64_t buffered_bytes() const = 0;
  // Ends the page of the column that has most of them.
  virtual Result<> flush_largest(const AddPages& add) = 0;
};

struct PageLimits {
  uint64_t column_cache_bytes;  // a page ends when its column has buffered more than this
  uint64_t max_page_bytes;      // a single array larger than this is split into several pages
};

// One version of the format: its functions, and what tables must know about it. Use this instead of comparing versions.
struct FileFormat {
  std::string_view page_type;                           // the messages that describe pages; empty: there are none
  Result<> (*check_storable)(const Schema&);            // refuses types that could not be read back
  std::vector<const Field*> (*columns)(const Schema&);  // the fields that have a column, in the columns' order
  bool (*is_packed)(const Field&);                      // a struct whose members have no columns of their own
  bool (*has_blobs)(const Field&);                      // see ColumnRecord
  Result<std::unique_ptr<ColumnReader>> (*read)(const Schema&, std::vector<ColumnRecord> columns);
  std::unique_ptr<ColumnWriter> (*write)(const Schema&, const PageLimits&, AddBytes);  // of a schema that is storable

  bool (*can_hold_nulls)(const Field&) = [](const Field&) { return true; };

  // Limits of version 0.x.
  bool can_omit_columns = true;      // if all values of a column are null, a fragment needs no file for it
  bool records_columns = true;       // manifests record the column numbers of a file: DataFile::column_indices
  bool has_batches = false;          // rows are stored in batches, the same in all files of a fragment, with zone maps
  bool shares_dictionaries = false;  // a dictionary column has one dictionary for the whole table, in its manifest

  // Differences between later versions.
  bool has_null_structs = false;  // a null struct is not the same as a struct whose members are null
  bool separates_blobs = false;   // blob columns can be read as positions and sizes
};

Result<const FileFormat*> find_format(FileVersion version);

// For formats that share dictionaries: adds the dictionary values of these rows to the schema, so that several files
// can be written from them in parallel.
Result<Schema> with_dictionaries(Schema schema, std::span<const RecordBatch> rows);

// Refuses types that neither version 2.0 nor 2.1 can store.
Result<> check_types(const Schema& schema);

// The number of rows in all ranges.
uint64_t count_rows(std::span<const RowRange> rows);

}  // namespace tamber
