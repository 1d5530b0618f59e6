/*
 * Pairs each stored form of the database with functions that make valid samples of it, and with a
 * reader that is given such files, whole or damaged. A sample is a map from relative paths to
 * bytes; those of whole tables are made by writing a real table into memory and listing its store.
 * The readers mostly take a refusal as a good outcome and return, but what is accepted has to pass
 * the checks. Tables are put back into a new in-memory store by open_table, and then queried,
 * cleaned up or changed. formats() joins the parts into one list, where entries for samples of
 * several files also have a path prefix.
 */
#include "fuzz/formats.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <set>

#include "fuzz/pages.h"
#include "platform/arrow/ipc.h"
#include "platform/arrow/list.h"
#include "platform/arrow/text.h"
#include "tamber-core/row_id_index.h"
#include "tamber-core/row_ids.pb.h"
#include "tamber-table/reuse.h"
#include "tamber-table/transaction.h"
#include "tamber/commit/cleanup.h"
#include "tamber/read/scanner.h"
#include "tamber/read/take.h"
#include "tamber/write/columns.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/update.h"

namespace tamber::fuzz {
namespace {

// Every table here has this address, so each insert or open comes with a new Session, whose stores
// resolve it.
constexpr const char* kPlace = "memory:///t";

// -- Arrow's own formats ---------------------------------------------------------------------------------------------

const ArrowSchemaPtr& all_layouts() {
  static const auto columns = [] {
    auto nested = struct_type({field("a", list(item_field(utf8()))), field("b", boolean())});
    return schema({field("number", int64()), field("text", utf8()), field("flag", boolean()),
                   field("word", dictionary(int8(), utf8())), field("numbers", large_list(item_field(int16()))),
                   field("pair", fixed_size_list(item_field(float32()), 2)), field("nested", nested),
                   field("bytes", large_binary()), field("nothing", null_type())});
  }();
  return columns;
}
// The nulls differ in place: a whole row, a struct, a list inside a struct, an item of a list, and
// an item of a fixed-size list. Keys that a row leaves out are nulls too, so the last row is null
// in every column. Empty text and an empty list stand beside them, since they must not turn into
// nulls.
RecordBatch few_rows() {
  return parse_batch(all_layouts(), R"([
      {"number": 1, "text": "one", "flag": true, "word": "a", "numbers": [1, null], "pair": [1, 2],
       "nested": {"a": ["x", null], "b": true}, "bytes": "abc"},
      {"number": null, "text": "", "numbers": [], "word": "b", "nested": {"a": null}},
      {"number": 3, "text": "three", "flag": false, "word": "a", "numbers": [3], "pair": [null, 4], "nested": null},
      {}])")
      .value();
}

// For what a reader has accepted: damaged bytes may be refused, but a batch that is returned must
// be consistent. These are expectations and not assertions, so the remaining columns are still
// checked after a failure.
void expect_sound(const RecordBatch& batch) {
  for (const ArrayPtr& column : batch.columns) {
    EXPECT_EQ(column->length, batch.num_rows);
    auto sound = check(*column, false);
    EXPECT_TRUE(sound) << sound.error().display();
  }
}

// The copy makes the buffer independent of the string, which matters for read_arrow_stream, where
// the string is a temporary.
Buffer buffer_of(const std::string& bytes) {
  MutableBuffer copy;
  copy.append(bytes.data(), bytes.size());
  return std::move(copy).freeze();
}

// Each file holds its batch twice, so that read_arrow_file can compare the places of two batches.
// The last two files have row counts with no bytes of values behind them: a batch without columns
// that claims 1,000,000 rows, and a column of nulls only, for which Arrow stores no buffers.
std::vector<Files> ipc_files() {
  auto nulls = schema({field("nothing", null_type())});
  auto bytes_of = [](const RecordBatch& rows, bool packed) {
    return std::string(write_ipc_file(rows.schema, {{rows, rows}}, {packed})->text());
  };
  return {{{"plain.arrow", bytes_of(few_rows(), false)}},
          {{"packed.arrow", bytes_of(few_rows(), true)}},
          {{"bare.arrow", bytes_of({schema({}), 1'000'000, {}}, false)}},
          {{"nulls.arrow", bytes_of(parse_batch(nulls, "[{}, {}, {}]").value(), false)}}};
}
// Rows are inserted as received, so a small file must not claim millions of them.
void read_arrow_file(const Files& files) {
  // The samples have one file each, and its name matters below. The limit on unpacked bytes is 64
  // MiB for files of up to 671,088 bytes, and 100 times the size for larger ones.
  const auto& [name, bytes] = *files.begin();
  // With the limit that files from JavaScript have.
  auto file = read_ipc_file(buffer_of(bytes), {.max_unpacked = std::max<uint64_t>(64 << 20, 100 * bytes.size())});
  if (!file) return;
  for (const RecordBatch& batch : file->batches) expect_sound(batch);
  auto table =
      insert(kPlace, *stream_of(file->schema, file->batches), {.open = {.session = std::make_shared<Session>()}});
  // Neither check below fits compressed buffers: they may hold far more rows than their size
  // suggests, and their values are unpacked into memory outside the file.
  if (!table || name == "packed.arrow") return;
  // One byte can hold eight rows of a column of bits, hence the factor; 1,048,576 rows are allowed
  // on top of that. If counting fails, the 0 passes.
  EXPECT_LE(table->count_rows().value_or(0), (1 << 20) + 8 * bytes.size());
  // Values are not copied: each batch refers to its own bytes of the file.
  std::set<const uint8_t*> places;
  // Only the first columns are compared. Empty values are left out, since two empty buffers may
  // have the same address without sharing any bytes.
  for (const RecordBatch& batch : file->batches) {
    if (batch.num_rows == 0 || batch.columns[0]->values.size() == 0) continue;
    EXPECT_TRUE(places.insert(batch.columns[0]->values.data()).second) << "two batches share their bytes";
  }
}

// The parts must be joined in the order in which the writer returns them, with the one from
// finish() last. The only file has an empty name, under which read_arrow_stream looks it up.
std::vector<Files> ipc_streams() {
  IpcStreamWriter writer(all_layouts());
  std::string bytes(writer.write(few_rows())->text());
  bytes += writer.write(few_rows())->text();
  bytes += writer.finish()->text();
  return {{{"", bytes}}};
}
void read_arrow_stream(const Files& files) {
  std::string_view rest = files.at("");
  // Gives at most what is left: if 64 bytes are asked for and 10 remain, it returns 10, and an
  // empty buffer from then on. Removing the size of `next`, not `size`, keeps remove_prefix within
  // the text. The function refers to `rest`, which therefore has to outlive the stream.
  auto stream = read_ipc_stream([&](size_t size) -> Result<Buffer> {
    auto next = rest.substr(0, size);
    rest.remove_prefix(next.size());
    return buffer_of(std::string(next));
  });
  if (!stream) return;
  // An error ends the loop by its condition, and the regular end of the stream by the empty
  // optional.
  while (auto batch = (*stream)->next()) {
    if (!*batch) break;
    expect_sound(**batch);
  }
}

// -- Tables ----------------------------------------------------------------------------------------------------------

// Enough rows for every page encoding and index type. Words repeat, so that dictionary encoding is used.
RecordBatch many_rows(const ArrowSchemaPtr& columns, int first) {
  // Builds JSON with all keys, whatever `columns` has, so one text serves every schema here. Row
  // 13, for example, has the text "the tree of 13 and 13", few "w3", labels [6,1], a null flag and
  // small 13. Every ninth row has a null in small, and every fiftieth has 300 letters in long
  // instead of 3. The items of vector lie between -5 and 5.
  std::string rows;
  for (int i = first; i < first + 300; ++i) {
    std::string vector, wide;
    for (int item = 0; item < 8; ++item) vector += fmt::format("{}{}", item ? "," : "", (i * 7 + item * 3) % 11 - 5);
    for (int item = 0; item < 40; ++item) wide += fmt::format("{}{}", item ? "," : "", i + item);
    rows += fmt::format(
        R"({}{{"id":{},"text":"the {} of {} and {}","few":"w{}","labels":[{},{}],"vector":[{}],"wide":[{}],"same":7,)"
        R"("flag":{},"small":{},"deep":[{{"a":["x{}",null]}},null],"long":"{}","packed":{{"a":{},"b":{},"c":"{}.5"}}}})",
        rows.empty() ? "[" : ",", i, i % 13 ? "house" : "tree", i % 17, i, i % 5, i % 7, i % 3, vector, wide,
        i % 2 ? "true" : "null", i % 9 ? std::to_string(i % 100) : "null", i, std::string(i % 50 ? 3 : 300, 'y'), i, -i,
        i);
  }
  return parse_batch(columns, rows + "]").value();
}

// These fields are shared objects, and index_format compares them by pointer, so a second field
// made with the same name would not count as kId. The 8 items of kVector must agree with the query
// in use_index and be divisible by the sub_vectors in formats().
const auto kId = field("id", int32()), kText = field("text", utf8()),
           kLabels = field("labels", list(item_field(int32()))),
           kVector = field("vector", fixed_size_list(item_field(float32()), 8));

// Has a decimal, since mutations easily turn one decimal type into another.
const auto kPacked =
    field("packed", struct_type({field("a", int32()), field("b", int64()), field("c", decimal128(9, 1))}), true,
          {{"packed", "true"}});

// In "deep", a list holds structs that hold lists; many_rows puts a null into both the inner and
// the outer list, so nulls have to be told apart by depth.
const ArrowSchemaPtr& wide_table() {
  auto deep = list(item_field(struct_type({field("a", list(item_field(utf8())))})));
  static const auto columns =
      schema({kId, kText, kLabels, kVector, field("few", utf8()), field("same", int64()), field("flag", boolean()),
              field("wide", fixed_size_list(item_field(float32()), 40)), field("small", int16()), field("deep", deep),
              field("long", large_binary(), true, {{"tamber-encoding:blob", ""}}), kPacked});
  return columns;
}

// The numbers have to agree: 300 rows of fragment 1 and rows 7 to 106 of fragment 2 make the 400
// rows of fragment 9.
std::vector<Files> compactions_to_follow() {
  RowIdTreeMap kept;
  kept.insert_range(row_address(1, 0), row_address(1, 300));
  kept.insert_range(row_address(2, 7), row_address(2, 107));
  Fragment made{.id = 9, .physical_rows = 400};
  PendingCompactions pending;
  *pending.add_versions()->add_groups() = pending_group(kept, {{.id = 1}, {.id = 2}}, {made});
  return {{{"", pending.SerializeAsString()}}};
}
void follow_compactions(const Files& files) {
  PendingCompactions pending;
  if (!pending.ParseFromString(files.at(""))) return;
  auto found = compactions(pending);
  if (!found) return;
  auto live = std::make_shared<RowIdTreeMap>();
  live->insert_fragment(9);
  RowMoves moves(*std::move(found), live);
  // In the undamaged sample, (1, 5) is the sixth of the kept rows and (2, 8) the 302nd, while (2,
  // 500) is not among them. The answers are ignored, since damage may change them.
  for (uint64_t row : {row_address(1, 5), row_address(2, 8), row_address(2, 500)}) (void)moves.now(row);
  (void)moves.before(nullptr);
}

// -- Sets of rows ----------------------------------------------------------------------------------------------------

// Deletion files, bitmap indexes and manifests have such sets. As part of a table, each form would need thousands of
// rows.
std::vector<Files> row_sets() {
  // Roaring bitmaps split numbers into chunks of 65,536, and a chunk of more than 4,096 values is
  // no longer stored as a plain array. So 3 and UINT32_MAX are alone in sparse chunks, while the
  // range fills two dense ones, as it crosses 131,072.
  RoaringBitmap rows = {3, 70'000, UINT32_MAX};
  rows.insert_range(100'000, 140'000);
  RowIdTreeMap tree;
  tree.insert(4, {rows, false});
  // Fragment 7 is entered as a whole, without a set of its rows, unlike fragment 4.
  tree.insert_fragment(7);
  MutableBuffer set, map;
  rows.serialize(set);
  tree.serialize(map);
  // One run: 11 to 1,011.
  std::string runs("\x3B\x30\0\0\1\0\0\xE8\3\1\0\x0B\0\xE8\3", 15);
  return {{{"set", std::string(std::move(set).freeze().text())}},
          {{"set", runs}},
          {{"map", std::string(std::move(map).freeze().text())}}};
}
void read_row_set(const Files& files) {
  const auto& [form, bytes] = *files.begin();
  std::span stored(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  if (form == "map") {
    auto map = RowIdTreeMap::deserialize(stored);
    if (!map) return;
    MutableBuffer again;
    map->serialize(again);
    // The size is computed apart from the writing, so the two have to agree. What was just written
    // must also be readable and equal to the first map, hence value() without a check.
    EXPECT_EQ(again.size(), map->serialized_size());
    EXPECT_EQ(RowIdTreeMap::deserialize(std::move(again).freeze().bytes()).value(), *map);
    return;
  }
  auto set = RoaringBitmap::deserialize(stored);
  if (!set) return;
  uint64_t count = 0, last = 0;
  // The end is 2^32 as a 64-bit number, since it is exclusive and UINT32_MAX is a valid row. The
  // rows must come in ascending order without duplicates; `count == 0` lets the first one be 0.
  set->for_each(0, uint64_t(1) << 32, [&](uint32_t row) {
    EXPECT_TRUE(count == 0 || row > last);
    last = row;
    ++count;
  });
  EXPECT_EQ(count, set->size());
}

// One segment for each form of storing ids: a plain range, a range with holes, a range with a
// bitmap, a sorted array and an unsorted one. The bitmap covers 20 ids, so it takes three bytes,
// of which the last uses four bits.
std::vector<Files> row_id_sequences() {
  ids::RowIdSequence all;
  all.add_segments()->mutable_range()->set_end(300);
  auto& holes = *all.add_segments()->mutable_range_with_holes();
  holes.set_start(1000);
  holes.set_end(1100);
  holes.mutable_holes()->mutable_u16_array()->set_base(1000);
  // The length is given because the literal has zero bytes, at the first of which the string would
  // otherwise end.
  holes.mutable_holes()->mutable_u16_array()->set_offsets(std::string("\5\0\x20\0", 4));
  auto& bits = *all.add_segments()->mutable_range_with_bitmap();
  bits.set_start(2000);
  bits.set_end(2020);
  bits.set_bitmap("\x55\xFF\x0F");
  all.add_segments()->mutable_sorted_array()->mutable_u64_array()->set_values(std::string("\1\0\0\0\1\0\0\0", 8));
  auto& mixed = *all.add_segments()->mutable_array()->mutable_u32_array();
  mixed.set_base(5000);
  mixed.set_offsets(std::string("\7\0\0\0\2\0\0\0\5\0\0\0", 12));
  return {{{"row_ids", all.SerializeAsString()}}};
}
void read_row_id_sequence(const Files& files) {
  auto read = read_row_ids(files.begin()->second);
  // A range of a few bytes can claim a huge number of ids, and the loop below visits each one.
  if (!read || read->size() > 1 << 20) return;
  // This has to come before the next line, which moves the sequence out of `read`.
  EXPECT_EQ(read_row_ids(write_row_ids(*read)).value().size(), read->size());
  auto ids = std::make_shared<const RowIdSequence>(*std::move(read));
  auto index = RowIdIndex::make({{3, ids}});
  if (!index) return;
  for (uint64_t row = 0; row < ids->size(); ++row) {
    uint64_t address = row_address(3, static_cast<uint32_t>(row));
    // From address to id and back must lead to the same row. Two rows with the same id could not
    // both pass, so make() has to refuse duplicates.
    ASSERT_EQ(index->address_of(index->id_of(address)), address);
  }
}

// Paths are kept relative to the table, so that open_table can put the files under the address in
// another store.
Files files_of(const Dataset& table) {
  Files files;
  (void)table.store()->list(table.base(), [&](const ObjectInfo& object) {
    files[std::string(object.path.relative_to(table.base()))] = table.store()->read(object.path)->text();
    return true;
  });
  return files;
}

// Writes a table, builds indexes, deletes some rows, and returns the files.
Files files_of(const ArrowSchemaPtr& columns, FileVersion version, const std::vector<IndexRequest>& indexes = {},
               bool stable_row_ids = false, bool compact = false) {
  // The 300 rows exceed max_rows, so they do not fit into one fragment. Indexes are built before
  // rows are deleted, so they still contain 30 rows that a search must leave out.
  OpenOptions open{.session = std::make_shared<Session>()};
  auto rows = many_rows(columns, 0);
  InsertOptions options{
      .limits = {.max_rows = 200}, .version = version, .stable_row_ids = stable_row_ids, .open = open};
  Dataset table = insert(kPlace, *stream_of(columns, {rows}), options).value();
  for (const IndexRequest& index : indexes) {
    auto with_index = create_index(table, index);
    // Throws the message itself, so that a failure to build a sample shows its reason.
    if (!with_index) throw std::runtime_error(with_index.error().display());
    table = *with_index;
  }
  table = delete_rows(table, "id % 10 = 3").value();
  // The index is not brought up to date with the compaction here, so its readers must follow the
  // rows to their new places.
  if (compact) table = compact_files(table, {.defer_index_remap = true})->dataset;
  Files files = files_of(table);
  // Only the newest version is read.
  std::string manifest(table.location().path.relative_to(table.base())), made = "_transactions/";
  // Leaves the newest manifest, and below its transaction, so that damage does not go into files
  // that use_table would not open. tables_with_history needs the older ones and calls the other
  // overload.
  std::erase_if(files,
                [&](const auto& file) { return file.first.starts_with("_versions/") && file.first != manifest; });
  std::erase_if(files, [&](const auto& file) {
    return file.first.starts_with(made) && file.first != made + *table.manifest()->transaction_file;
  });
  return files;
}

// Reads the first batches only: with constant encoding, a small table may validly claim any number of rows.
void read_some(const Scanner& scanner) {
  auto stream = scanner.stream();
  if (!stream) return;
  for (int i = 0; i < 20; ++i) {
    auto batch = (*stream)->next();
    if (!batch || !*batch) return;
    expect_sound(**batch);
  }
}

// Every query runs for every kind of index. Where the table lacks the column, as "text" in a table
// of ids, the query gives an error and read_some returns.
void use_index(const Dataset& table, const IndexMetadata& record) {
  auto index = open_index(table, record.name);
  if (!index) return;
  std::vector<std::string> filters = {"id = 5 OR id > 290", "id IS NULL", "contains(text, 'tree')",
                                      "array_has(labels, 2)"};
  for (const std::string& filter : filters) read_some({.dataset = table, .columns = {{"id"}}, .filter = filter});
  NearestQuery nearest{.column = "vector", .vector = make_fixed(float32(), std::vector<float>(8, 0.5f))};
  for (uint64_t count : {1, 10}) {  // a search for one row uses the HNSW graph, one for many compares all vectors
    nearest.count = count;
    read_some({.dataset = table, .columns = {{"id"}}, .nearest = nearest});
  }
  // "hause" is one letter away from "house", so it is found only through the fuzziness. The phrase
  // matches row 20, among others: "the house of 3 and 20".
  MatchQuery words{.column = "text", .terms = "tree hause", .fuzziness = 1};
  PhraseQuery phrase{.column = "text", .terms = "house of 3"};
  for (const FtsQuery& query : {FtsQuery{words}, FtsQuery{phrase}})
    read_some({.dataset = table, .columns = {{"id"}}, .text = query});
  // The rewritten index goes into a memory store of its own, so the table stays as it was. A kind
  // may have no function for rewriting, hence the check.
  IndexFolder into{ObjectStore::memory(), StorePath().child("index"), Cache(1 << 20)};
  for (const IndexPart& part : index->parts) (void)part.index->statistics();
  if (index->kind->rewrite) (void)index->kind->rewrite(index->parts, nullptr, into, {});
}

// The files must go into the store of the same session that opens the table; with another session,
// the address would not lead to them.
Result<Dataset> open_table(const Files& files) {
  auto session = std::make_shared<Session>();
  auto place = session->stores->resolve(kPlace).value();
  for (const auto& [path, bytes] : files)
    (void)place.store->put(StorePath::parse(place.path.text() + "/" + path).value(), buffer_of(bytes));
  return Dataset::open(kPlace, {.session = session});
}

void use_table(const Files& files) {
  auto table = open_table(files);
  if (!table) return;
  (void)table->transaction();
  (void)table->versions();
  (void)table->count_rows();
  read_some({.dataset = *table, .with_row_id = true});
  read_some({.dataset = *table, .filter = "id > 250"});
  for (const IndexMetadata& index : *table->indices()) use_index(*table, index);
  if (!table->manifest()->blob_dataset_version) return;
  // The ids are out of order, and 3 belongs to a deleted row.
  if (auto rows = take_rows_by_id(*table, std::vector<uint64_t>{7, 299, 3, 201}, *table->schema())) expect_sound(*rows);
}

// Cleanup reads all tags and all versions, since it must keep their files.
void clean_up(const Files& files) {
  // An age of zero makes even files that were just written old enough to remove. The result is
  // ignored, since cleanup may refuse a damaged table, but the manifest that is open must exist
  // afterwards in either case.
  auto table = open_table(files);
  if (!table) return;
  (void)cleanup_old_versions(*table, {.older_than = std::chrono::seconds(0), .delete_unverified = true});
  EXPECT_TRUE(table->store()->exists(table->location().path).value());
}

// A table of 300 rows, of which the tagged version 2 has 270, and the newest version 240.
std::vector<Files> tables_with_history() {
  // Compaction follows the second deletion, so older versions refer to data files that the newest
  // no longer uses. Cleanup can tell that version 2 still needs its files only from the tag, which
  // is added straight to the files.
  std::vector<Files> tables;
  auto columns = schema({kId});
  for (bool stable_row_ids : {false, true}) {
    InsertOptions options{.limits = {.max_rows = 100},
                          .stable_row_ids = stable_row_ids,
                          .open = {.session = std::make_shared<Session>()}};
    Dataset table = insert(kPlace, *stream_of(columns, {many_rows(columns, 0)}), options).value();
    table = delete_rows(table, "id % 10 = 3").value();
    table = compact_files(delete_rows(table, "id % 10 = 4").value())->dataset;
    tables.push_back(files_of(table));
    tables.back()["_refs/tags/good.json"] = R"({"version": 2, "manifestSize": 1234})";
  }
  return tables;
}
// Whatever is damaged, cleanup keeps the files of versions that are whole.
void clean_up_history(const Files& files) {
  // Here opening must succeed, unlike in the other readers: the prefixes in formats() select only
  // the manifest of version 1 or the transactions.
  auto table = open_table(files);
  ASSERT_TRUE(table);
  (void)cleanup_old_versions(
      *table,
      {.older_than = std::chrono::seconds(0), .delete_unverified = true, .error_if_tagged_old_versions = false});
  // The rows are read and not just counted from the manifest, so a data file that was wrongly
  // removed shows up as an error.
  for (auto [version, rows] : {std::pair(table->version(), 240), {uint64_t(2), 270}}) {
    auto kept = table->checkout(version);
    ASSERT_TRUE(kept) << kept.error().display();
    auto stream = Scanner{.dataset = *kept}.stream();
    auto batches = stream ? collect(**stream) : std::unexpected(stream.error());
    ASSERT_TRUE(batches) << batches.error().display();
    int count = 0;
    for (const RecordBatch& batch : *batches) count += static_cast<int>(batch.num_rows);
    EXPECT_EQ(count, rows);
  }
}

// Each write reads the table in its own way. They follow each other, so later ones also read what earlier ones made.
void change_table(const Files& files) {
  auto table = open_table(files);
  // A damaged table may claim any number of rows, and the writes below would process them all. A
  // failed count becomes UINT64_MAX, and so stops here too.
  if (!table || table->count_rows().value_or(UINT64_MAX) > 10'000) return;
  // A failed write leaves `table` at the last version that worked, and the next write goes on from
  // there. Some writes return the dataset inside a larger result, others return it directly; the
  // `requires` tells them apart.
  auto change = [&](auto result) {
    if (!result) return;
    if constexpr (requires { result->dataset; })
      table = result->dataset;
    else
      table = *result;
  };
  std::pair<std::string, std::string> values[] = {{"id", "id + 1000"}}, sum[] = {{"sum", "id + 1"}};
  change(delete_rows(*table, "id % 10 = 4"));
  change(update_rows(*table, "id < 20", values));
  // In an undamaged table, the first round updates id 50 and inserts 5000; the second finds both
  // and updates them. The update before has moved ids 0 to 19 to 1000 and above.
  for (const auto& columns : {schema({kId}), table->schema()->to_arrow()})  // some columns, and whole rows
    if (auto rows = parse_batch(columns, R"([{"id": 50}, {"id": 5000}])"))
      change(merge_insert(*table, std::vector{*rows}, {.on = {"id"}, .update = true}));
  change(add_columns(*table, sum));
  change(compact_files(*table, {.materialize_deletions_threshold = 0}));
  change(optimize_indices(*table));
  // Needs the column "sum" from add_columns above, as does the last filter.
  change(create_index(*table, {.column = "sum"}));
  read_some({.dataset = *table, .with_row_id = true});
  read_some({.dataset = *table, .filter = "sum > 250"});
}

// Inserting made version 1 and deleting version 2, so the tag names the one manifest that files_of
// keeps. The other tag is valid JSON, but an array instead of an object.
std::vector<Files> tagged_tables() {
  Files files = files_of(schema({kId}), FileVersion::V2_0);
  files["_refs/tags/good.json"] = "{\n  \"version\": 2,\n  \"manifestSize\": 1234\n}";
  files["_refs/tags/also.json"] = R"([1, 2])";
  return {files};
}
std::vector<Files> plain_tables() {
  auto columns = schema({kId, kText});
  return {files_of(columns, FileVersion::V2_0), files_of(columns, FileVersion::V2_0, {{.column = "id"}}, true)};
}
std::vector<Files> tables_to_change() {
  auto columns = schema({kId, kText}), packed = schema({kId, kPacked});
  std::vector<IndexRequest> index = {{.column = "id"}};
  return {files_of(packed, FileVersion::V2_0, index), files_of(packed, FileVersion::V2_1, index),
          files_of(columns, FileVersion::Legacy, index), files_of(columns, FileVersion::V2_0, index, true),
          files_of(columns, FileVersion::V2_0, index, false, true)};
}
std::vector<Files> tables_with_blobs() {
  auto apart = field("long", large_binary(), true, {{std::string(kStorageClassKey), "blob"}});
  return {files_of(schema({kId, apart}), FileVersion::V2_0)};
}
std::vector<Files> tables_with_packed_structs() {
  auto columns = schema({kId, kPacked});
  return {files_of(columns, FileVersion::V2_0), files_of(columns, FileVersion::V2_1)};
}
// The version is a template argument so that each instance is a function without parameters, as
// the list in formats() needs.
template <FileVersion version>
std::vector<Files> wide_tables() {
  return {files_of(wide_table(), version)};
}

std::vector<Files> old_tables() {
  // Nulls are supported for texts only.
  auto columns = schema({kId, kText, kLabels, kVector, field("few", dictionary(int8(), utf8())), field("same", int64()),
                         field("long", large_binary())});
  return {files_of(columns, FileVersion::Legacy)};
}

// The samples are made when `seeds` is called, after this function has returned, so the lambda
// holds copies of its arguments. Each request gives one table, and is copied to set its column. An
// index on kId gets a schema with that field alone, since it would otherwise be there twice.
Format index_format(std::string_view name, const ArrowFieldPtr& column, std::vector<IndexRequest> each) {
  auto seeds = [=] {
    std::vector<Files> tables;
    for (IndexRequest index : each) {
      index.column = column->name;
      auto columns = column == kId ? schema({kId}) : schema({kId, column});
      tables.push_back(files_of(columns, FileVersion::V2_0, {index}));
    }
    return tables;
  };
  return {name, seeds, use_table, "_indices/"};
}

}  // namespace

const std::vector<Format>& formats() {
  using Codes = VectorParams::Codes;
  // With 4 sub-vectors, each covers 2 of the 8 items. Codes of 4 bits tell 16 values apart and
  // codes of 8 bits 256, which is still fewer than the 300 rows.
  auto vectors = [](Codes codes, std::optional<GraphParams> graph = {}) {
    VectorParams params{.codes = codes, .graph = graph, .partitions = 3, .sub_vectors = 4, .bits = graph ? 8u : 4u};
    return IndexRequest{.kind = "Vector", .params = params};
  };
  auto older = [=](std::optional<GraphParams> graph = {}) {
    IndexRequest request = vectors(Codes::Product, graph);
    std::get<VectorParams>(request.params).older_files = true;
    return request;
  };
  TextParams phrases{.with_position = true};
  // Built at the first call and kept. Tables are not written yet at that point, since entries hold
  // functions that make the samples. The prefix "_versions/1." ends in a dot so that it fits
  // version 1 but not 10. Full text is indexed with and without positions, so the phrase query
  // meets both.
  static const std::vector<Format> all = {
      {"arrow_file", ipc_files, read_arrow_file},
      {"arrow_stream", ipc_streams, read_arrow_stream},
      {"pages", [] { return pages_of(many_rows(wide_table(), 0)); }, read_pages, "0/"},
      {"old_pages", old_pages, read_pages, "0/"},
      {"manifest", plain_tables, use_table, "_versions/"},
      {"manifest_of_packed_structs", tables_with_packed_structs, use_table, "_versions/"},
      {"tag", tagged_tables, clean_up, "_refs/"},
      {"manifest_in_cleanup", plain_tables, clean_up, "_versions/"},
      {"old_manifest", tables_with_history, clean_up_history, "_versions/1."},
      {"old_transaction", tables_with_history, clean_up_history, "_transactions/"},
      {"manifest_in_writes", tables_to_change, change_table, "_versions/"},
      {"data_file_in_writes", tables_to_change, change_table, "data/"},
      {"index_in_writes", tables_to_change, change_table, "_indices/"},
      {"transaction", plain_tables, use_table, "_transactions/"},
      {"row_set", row_sets, read_row_set},
      {"row_ids", row_id_sequences, read_row_id_sequence},
      {"compactions_to_follow", compactions_to_follow, follow_compactions},
      {"deletion_file", plain_tables, use_table, "_deletions/"},
      {"data_file_0_1", old_tables, use_table, "data/"},
      {"data_file_2_0", wide_tables<FileVersion::V2_0>, use_table, "data/"},
      {"data_file_2_1", wide_tables<FileVersion::V2_1>, use_table, "data/"},
      {"blobs", tables_with_blobs, use_table, "_blobs/"},
      index_format("btree", kId, {{.kind = "BTree"}}),
      index_format("bitmap", kId, {{.kind = "Bitmap"}}),
      index_format("label_list", kLabels, {{.kind = "LabelList"}}),
      index_format("ngram", kText, {{.kind = "NGram"}}),
      index_format("full_text", kText, {{.kind = "Inverted"}, {.kind = "Inverted", .params = phrases}}),
      index_format("vector", kVector, {vectors(Codes::Flat), vectors(Codes::Product)}),
      index_format("older_vector", kVector, {older(), older(GraphParams())}),
      index_format("graph", kVector, {vectors(Codes::Product, GraphParams()), vectors(Codes::Scalar, GraphParams())}),
  };
  return all;
}

}  // namespace tamber::fuzz
