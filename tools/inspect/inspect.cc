/*
 * Walks a stored table from its versions down to its column data, and builds a text in which each
 * fault is a counted line. The versions come first, because that step both picks the table to
 * describe and collects the file names that the search for unnamed files needs at the end.
 * Fragments and index folders share one routine that opens a file and reads its columns. Damage in
 * a part is usually noted and the walk goes on, while a failed listing of versions or files ends
 * the run with an error. A table with large values leads to a second, nested run.
 */
#include "tools/inspect/inspect.h"

#include <fmt/chrono.h>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <google/protobuf/text_format.h>

#include <algorithm>
#include <set>

#include "tamber-core/protobuf.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"
#include "tamber-index/text/partition.h"
#include "tamber-index/vector/files.h"
#include "tamber-table/deletion_file.h"
#include "tamber-table/paths.h"
#include "tamber-table/transaction.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/index.h"

namespace tamber {
namespace {

// Distribution of sizes: "12 of 1 to 9, half of them 3 to 5".
std::string sizes_text(std::vector<uint64_t> sizes) {
  // The quartile positions below need at least one element, since size() - 1 would wrap around at
  // zero.
  if (sizes.empty()) return "none";
  std::ranges::sort(sizes);
  // Picks the value a number of quarters along the sorted list, rounded down. For 1 3 4 5 9, at(1)
  // is index 1 * 4 / 4 = 1 and at(3) is index 3, which gives "5 of 1 to 9, half of them 3 to 5".
  auto at = [&](size_t part) { return sizes[part * (sizes.size() - 1) / 4]; };
  return fmt::format("{} of {} to {}, half of them {} to {}", sizes.size(), at(0), at(4), at(1), at(3));
}

// The encoding of a page on one line.
std::string encoding_text(const std::string& wrapped) {
  // Parsed in two steps: the wrapper names the type of its content, and only then can the content
  // be parsed as that type.
  file::TypedMessage typed;
  if (!typed.ParseFromString(wrapped)) return "not readable";
  encodings::ArrayEncoding array;
  encodings::PageLayout layout;
  bool is_layout = typed.type_url().ends_with("PageLayout");
  // The cast gives both branches the common base type, so that one reference serves either
  // message.
  google::protobuf::Message& message = is_layout ? static_cast<google::protobuf::Message&>(layout) : array;
  if (!message.ParseFromString(typed.value())) return "not readable";
  google::protobuf::TextFormat::Printer printer;
  printer.SetSingleLineMode(true);
  // Binary fields would otherwise make the line very long.
  printer.SetTruncateStringFieldLongerThan(16);
  std::string text;
  printer.PrintToString(message, &text);
  return text;
}

// Good for a single run: run() moves found_ out, and named_ only grows.
class Inspector {
 public:
  Inspector(std::shared_ptr<const Dataset::Place> place, const InspectOptions& options)
      : place_(std::move(place)), options_(options) {}

  Result<Inspection> run() {
    std::optional<Dataset> table = TRY(versions());
    // A fault and not an error, so that the text about the versions that failed to load still
    // reaches the caller.
    if (!table) {
      fault("no version can be read");
      return std::move(found_);
    }
    line("\nVersion {}", table->version());
    for (const Field* field : table->schema()->all_fields())
      line("  field {} {}: {}{}", field->id, field->name, field->logical_type(), field->nullable ? "" : ", never null");
    for (const auto& [name, value] : table->manifest()->config) line("  setting {} = {}", name, value);
    for (const FileFragment& fragment : table->fragments()) this->fragment(fragment);
    for (const IndexMetadata& record : *table->indices()) index(*table, record);
    // Must come after versions(), which fills named_. Before that, the table's own data files
    // would count as unnamed.
    TRY(unnamed_files());
    if (auto version = table->manifest()->blob_dataset_version) {
      // A copy, so that the nested run keeps the other options but looks at exactly the version
      // that this manifest refers to. It outlives the nested Inspector, which holds only a
      // reference to it.
      InspectOptions options = options_;
      options.open.version = version;
      Inspection blobs = TRY(Inspector(place_->blobs(), options).run());
      line("\nThe table of its large values\n{}", blobs.text);
      // The nested text already contains its "!" lines, so its count is added to keep the total
      // equal to the lines shown.
      found_.faults += blobs.faults;
    }
    return std::move(found_);
  }

 private:
  template <class... Args>
  void line(fmt::format_string<Args...> format, Args&&... args) {
    found_.text += fmt::format(format, std::forward<Args>(args)...) + "\n";
  }
  template <class... Args>
  void fault(fmt::format_string<Args...> format, Args&&... args) {
    // The mark and the counter change together here, which is what lets a caller rely on the
    // count.
    found_.text += "! " + fmt::format(format, std::forward<Args>(args)...) + "\n";
    ++found_.faults;
  }

  // Describes all versions, and returns the one to inspect.
  Result<std::optional<Dataset>> versions() {
    std::optional<Dataset> wanted;
    auto list = TRY(place_->versions.list());
    if (list.empty()) return fail(kDatasetNotFound, place_->uri, "there is no version");
    for (const ManifestLocation& location : list) {
      auto version = Dataset::load(place_, location);
      if (!version) {
        fault("version {}: {}", location.version, version.error().display());
        // One damaged version doesn't hide the others. It can't become the wanted one, and adds no
        // names to named_.
        continue;
      }
      const Manifest& manifest = *version->manifest();
      auto made_by = version->transaction();
      auto rows = version->count_rows();
      // The timestamp counts nanoseconds. The time is cut to whole seconds when it is printed.
      auto time = std::chrono::sys_time<std::chrono::nanoseconds>(std::chrono::nanoseconds(manifest.timestamp));
      line("version {} of {:%FT%TZ}: {}, {} rows in {} fragments, {} indexes", location.version,
           std::chrono::floor<std::chrono::seconds>(time), made_by ? name_of((*made_by)->operation) : "made by nobody",
           rows ? std::to_string(*rows) : "?", manifest.fragments->size(), version->indices()->size());
      if (!made_by) fault("its transaction: {}", made_by.error().display());
      // Done for each version that loads, not just the wanted one, since a file that an older
      // version refers to is still in use.
      add_files(manifest, *version->indices(), named_);
      // Without a requested version the comparison holds for each location, so the last one that
      // loads wins: if 4 of versions 1 to 4 is damaged, 3 remains. The move comes last because the
      // lines above still read the version.
      if (options_.open.version.value_or(location.version) == location.version) wanted = *std::move(version);
    }
    return wanted;
  }

  void fragment(const FileFragment& fragment) {
    const Fragment& record = fragment.record();
    auto rows = fragment.physical_rows();
    line("\nfragment {}: {} rows", record.id, rows ? std::to_string(*rows) : "?");
    auto deletions = fragment.deletions();
    // Three cases: the deletions can't be read, there are none (null), or there are some to
    // compare with the record and the row count.
    if (!deletions) {
      fault("deleted rows: {}", deletions.error().display());
    } else if (*deletions) {
      size_t count = (*deletions)->size();
      line("  {} deleted", count);
      // A record without a count is accepted, as value_or then compares the count with itself.
      if (record.deletion_file->num_deleted_rows.value_or(count) != count)
        fault("{} deleted rows are recorded", *record.deletion_file->num_deleted_rows);
      // Row offsets start at 0, so with 3 rows the offset 2 is valid and 3 is a fault. The test
      // for empty must precede back().
      if (rows && !(*deletions)->rows().empty() && (*deletions)->rows().to_vector().back() >= *rows)
        fault("rows are deleted that the fragment does not have");
    }
    for (const DataFile& file : record.files) {
      line("  file {}: fields {}", file.path, fmt::join(file.fields, " "));
      auto found = data_file(fragment.path_of(file), file.size.get());
      // If the file didn't open, data_file has already noted it, and there is nothing to compare.
      if (found && rows && found->num_rows() != *rows) fault("the file has {} rows", found->num_rows());
    }
  }

  // Reads every page. Returns nullopt if the file can't be opened.
  std::optional<FileReader> data_file(const StorePath& path, std::optional<uint64_t> recorded_size) {
    // A lambda, so that TRY can leave early with an error while the method itself returns an
    // optional.
    auto open = [&]() -> Result<FileReader> {
      uint64_t size = TRY(place_->store->size(path));
      // A different size is noted, but the file is still opened with its real size. Without a
      // recorded size the comparison is equal, so the empty optional is not dereferenced.
      if (size != recorded_size.value_or(size)) fault("{}: {} bytes instead of {}", path.text(), size, *recorded_size);
      return FileReader::open(TRY(ScanScheduler(place_->store).open(path, 0, size)));
    };
    auto file = open();
    if (!file) {
      fault("{}", file.error().display());
      return std::nullopt;
    }
    const FileMetadata& metadata = *file->metadata();
    line("    version {}, {} rows, {} columns, {} bytes of pages", to_text(metadata.version), metadata.num_rows,
         metadata.column_sizes.size(),
         std::accumulate(metadata.column_sizes.begin(), metadata.column_sizes.end(), uint64_t(0)));
    // Pages of version 0.x have no description.
    if (options_.with_pages && !metadata.format->page_type.empty())
      if (auto listed = pages(path); !listed) fault("{}", listed.error().display());
    FileProjection whole = FileProjection::whole(metadata);
    // One column at a time, so that a fault carries the name of its column and the columns after
    // it are still read.
    for (const Field& field : metadata.schema.fields) {
      Schema one{{field}};
      FileProjection column{std::make_shared<const Schema>(one), one.to_arrow(), whole.columns};
      if (auto read = read_all(*file, column); !read) fault("column {}: {}", field.name, read.error().display());
    }
    return *std::move(file);
  }

  // Stops at the first batch that fails, so a column adds at most one fault. The projection holds
  // a single field, hence columns[0].
  static Result<> read_all(const FileReader& file, const FileProjection& column) {
    auto read = TRY(file.read({}, 8192, column));
    while (auto batch = read.next()) TRY(check(*TRY(batch->read()).columns[0], true));
    return {};
  }

  // Goes from the footer at the end of the file to the column table, and from there to the
  // metadata of each column. Called only after the file has been opened by FileReader.
  Result<> pages(const StorePath& path) {
    Buffer bytes = TRY(place_->store->read(path));
    auto part = [&](uint64_t position, uint64_t size) { return bytes.slice(position, size); };
    Footer footer;
    std::memcpy(&footer, bytes.data() + bytes.size() - kFooterSize, kFooterSize);
    for (uint32_t i = 0; i < footer.num_columns; ++i) {
      // An entry is two 64-bit numbers, position and size, thus 16 bytes: the entry of column 2
      // starts 32 bytes into the table.
      auto entry = part(footer.column_table_start + 16 * i, 16).as<uint64_t>();
      auto column = TRY(decode<file::ColumnMetadata>(part(entry[0], entry[1]).bytes()));
      for (const file::Page& page : column.pages())
        line("    column {}: {} rows, buffers of {} bytes, {}", i, page.length(), fmt::join(page.buffer_sizes(), " "),
             encoding_text(page.encoding().direct().encoding()));
    }
    return {};
  }

  void index(const Dataset& table, const IndexMetadata& record) {
    const IndexKind* kind = kind_of(table, record);
    std::vector<std::string> columns;
    for (int32_t id : record.fields) {
      const Field* field = table.schema()->field(id);
      // An index record keeps field ids, and the schema of this version may no longer have the
      // field.
      columns.push_back(field ? field->name : fmt::format("field {}, which is gone", id));
    }
    line("\nindex {} on {}: {} {}, made of version {}", record.name, fmt::join(columns, ", "),
         kind ? kind->name : "of no known kind", to_text(record.uuid), record.dataset_version);
    // An index of unknown kind is described but is no fault, and its files are not read.
    if (!kind) return;
    std::vector<uint32_t> gone;
    for (uint32_t id : record.fragment_bitmap.value_or(RoaringBitmap()).to_vector())
      if (!table.fragment(id)) gone.push_back(id);
    if (record.fragment_bitmap) line("  covers fragments {}", fmt::join(record.fragment_bitmap->to_vector(), " "));
    // This is normal after compactions and deletions.
    if (!gone.empty()) line("  of which {} are no longer there", fmt::join(gone, " "));

    IndexFolder folder = index_folder(table, record.uuid);
    auto files = place_->store->read_directory(folder.path);
    // A folder that can't be listed and an empty one are treated alike.
    if (!files || files->empty()) return fault("its files are missing");
    for (const std::string& name : *files) {
      line("  file {}", name);
      // No size is passed, so none is compared. The result can be dropped because faults are noted
      // inside.
      data_file(folder.path.child(name), {});
    }
    auto opened = kind->name == "Vector"     ? vectors(folder)
                  : kind->name == "Inverted" ? texts(folder, *files)
                                             : Result<>();
    // Opens the index as a whole only if the check for its kind succeeded, so these two steps add
    // at most one fault together.
    if (opened)
      if (auto whole = open_index(table, record.name); !whole) opened = std::unexpected(whole.error());
    if (!opened) fault("{}", opened.error().display());
  }

  Result<> vectors(const IndexFolder& folder) {
    auto index = TRY(VectorFiles::open(folder));
    // Reads each partition only to see whether it can be read. The first failure ends the check
    // before the summary line.
    for (size_t i = 0; i < index.lengths.size(); ++i) TRY(index.read(i));
    line("  {}, partitions: {}", type_name(index.model.params),
         sizes_text({index.lengths.begin(), index.lengths.end()}));
    return {};
  }

  Result<> texts(const IndexFolder& folder, const std::vector<std::string>& files) {
    for (const std::string& name : files) {
      uint64_t id = 0;
      // Picks the token files and takes the partition from the name: "part_3_tokens.tamber" gives
      // 3. Other names are skipped.
      if (!name.ends_with("_tokens.tamber") || std::sscanf(name.c_str(), "part_%lu_", &id) != 1) continue;
      auto partition = TRY(TextPartition::open(folder, id));
      std::vector<uint64_t> lists;
      for (size_t i = 0; i < partition->tokens().size(); ++i) {
        // count() takes the id of a token, while read_lists() below takes its position.
        lists.push_back(partition->count(partition->tokens().id(i)));
        TRY(partition->read_lists(i, i + 1));
      }
      line("  partition {}: {} documents, posting lists: {}", id, partition->rows().size(), sizes_text(lists));
    }
    return {};
  }

  // Left by failed writes and by removed versions.
  Result<> unnamed_files() {
    const StorePath& base = place_->base;
    const StorePath others[] = {versions_folder(base), transactions_folder(base), tags_folder(base),
                                blobs_folder(base)};
    uint64_t count = 0, bytes = 0;
    TRY(place_->store->list(base, [&](const ObjectInfo& object) {
      // These folders are left out before the lookup, so their files are never counted as unnamed.
      // The table of large values gets its own search in the nested run.
      if (std::ranges::any_of(others, [&](auto& folder) { return object.path.is_below(folder); })) return true;
      if (named_.contains(referenced_name(base, object.path))) return true;
      ++count;
      bytes += object.size;
      return true;
    }));
    // Information, not a fault: such files don't damage a version.
    if (count) line("\n{} files of {} bytes are named by no version", count, bytes);
    return {};
  }

  std::shared_ptr<const Dataset::Place> place_;
  // Not a copy: the options must outlive the Inspector.
  const InspectOptions& options_;
  Inspection found_;
  FileNames named_;  // files that some version refers to
};

}  // namespace

Result<Inspection> inspect(const std::string& uri, const InspectOptions& options) {
  return Inspector(TRY(Dataset::Place::find(uri, options.open)), options).run();
}

}  // namespace tamber
