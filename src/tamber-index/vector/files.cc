/*
 * Stores a partitioned vector index as a pair of files and restores it from them. One file holds
 * row ids and codes, sorted by partition; the other holds the centroids and, for graph indexes,
 * the rows of the graphs. On writing, partitions must come in order, empty ones included, because
 * a partition is known just by its place in the lists of lengths; these lists go out at the end,
 * with the descriptions that reading starts from. Reading rebuilds the model in steps that depend
 * on each other: parameters, centroids, quantizer, then the row ranges. What remains is a function
 * that loads one partition at a time. Two layouts exist, and they differ in how messages are
 * addressed, in the metadata keys and in whether codes may be transposed.
 */
#include "tamber-index/vector/files.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "tamber-core/projection.h"
#include "tamber-core/protobuf.h"
#include "tamber-index/vector/flat.h"
#include "tamber-index/vector/product.h"
#include "tamber-index/vector/record.h"
#include "tamber-index/vector/scalar.h"
#include "tamber-index/vector/single_file.h"
#include "tamber-index/vector/tensor.h"
#include "tamber-io/messages.h"
#include "tamber-io/scheduler.h"

namespace tamber {
namespace {

using CodeKind = VectorParams::Codes;

// The index file has the centroids and graphs, the codes file the row ids and codes.
constexpr std::string_view kIndexFile = "index.idx", kCodesFile = "auxiliary.idx";
constexpr auto kIndexKey = "tamber:index", kIvfKey = "tamber:ivf", kFlatKey = "tamber:flat", kGraphKey = "tamber:hnsw";
constexpr auto kStorageKey = "storage_metadata", kDistanceKey = "distance_type";
// Legacy files describe each graph by a JSON object, even for empty partitions.
constexpr auto kOlderGraphKey = "tamber:ivf:partition";
// The writer puts this text in place of a missing graph. Graphs::open drops it again, going by the
// partition's length of 0 and not by the text.
constexpr std::string_view kNoGraph =
    R"({"entry_point":0,"params":{"max_level":7,"m":20,"ef_construction":150,"prefetch_distance":2},)"
    R"("level_offsets":[0,0,0,0,0,0,0]})";

// -- Transposed codes -------------------------------------------------------------------------------------------------

// Transposes a matrix, in blocks that fit into the cache.
Buffer transpose(const Buffer& matrix, size_t rows, size_t columns) {
  // Within a block, each column writes up to 64 neighbouring bytes and reads from the same 64
  // rows, so their cache lines are used again for the next column.
  constexpr size_t kBlock = 64;
  MutableBuffer turned(matrix.size());
  const uint8_t* from = matrix.data();
  uint8_t* to = turned.data();
  // With 2 rows of 3 columns, the byte of row 1 and column 0 moves from 1 * 3 + 0 = 3 to 0 * 2 + 1
  // = 1, so "abcdef" becomes "adbecf". A second call with rows and columns swapped restores the
  // input.
  for (size_t row = 0; row < rows; row += kBlock)
    for (size_t column = 0; column < columns; ++column)
      for (size_t i = row; i < std::min(rows, row + kBlock); ++i) to[column * rows + i] = from[i * columns + column];
  return std::move(turned).freeze();
}

// -- JSON metadata ----------------------------------------------------------------------------------------------------

Result<std::string> find_text(const FileReader& file, const char* key) {
  const Metadata& metadata = file.metadata()->schema.metadata;
  auto found = metadata.find(key);
  if (found == metadata.end()) return fail(kIndexError, fmt::format("{} not found", key));
  return found->second;
}

// -- Protobuf messages ------------------------------------------------------------------------------------------------

// An index file and the protobuf messages in it. Messages are global buffers with numbers; legacy files store them by
// file position.
class IndexFile {
 public:
  static Result<IndexFile> open(const IndexFolder& folder, std::string_view name) {
    // The raw reader is kept beside the parsed file because messages of legacy files are read by
    // position, past the file's own structure.
    auto file = TRY(folder.open_file(name));
    auto rows = TRY(FileReader::open(file));
    return IndexFile{file.reader(), std::move(rows)};
  }
  bool is_older() const { return rows.metadata()->version == FileVersion::Legacy; }

  // Reads the message that add_message() stored, where "at" is what that function returned: a file
  // position in legacy files, a buffer number in others.
  template <class Message>
  Result<Message> message(uint64_t at) const {
    if (is_older()) return read_message<Message>(*reader, at);
    // Without this check the cast would wrap, and 2^32 would quietly read buffer 0.
    if (at > UINT32_MAX) return fail(kIndexError, fmt::format("a file has no buffer {}", at));
    return decode<Message>(TRY(rows.global_buffer(static_cast<uint32_t>(at))).bytes());
  }
  // Finds the message with the lengths of the partitions through the metadata. Legacy files have
  // an object such as {"pb_position":4096}, others a bare number such as 1; add_ivf() writes the
  // same two forms.
  Result<index::Ivf> ivf() const {
    std::string text = TRY(find_text(rows, kIvfKey));
    auto json = TRY(parse_json(text));
    if (is_older()) return message<index::Ivf>(TRY(get<uint64_t>(json, "pb_position")));
    if (!json.is_number_unsigned()) return fail(kIndexError, "Failed to decode IVF metadata: " + text);
    return message<index::Ivf>(json.get<uint64_t>());
  }

  ReaderPtr reader;
  FileReader rows;
};

// Returns the number of the message, or its position in legacy files.
Result<uint64_t> add_message(FileWriter& file, const google::protobuf::MessageLite& message, bool older) {
  MutableBuffer bytes;
  // Taken before anything is added, so that it is the position of the length prefix and not of the
  // message behind it.
  uint64_t position = file.position();
  // Legacy messages begin with their size in four bytes, since a reader that has just a position
  // can't know where they end. Global buffers need no prefix.
  if (older) bytes.append_value(static_cast<uint32_t>(message.ByteSizeLong()));
  TRY(encode(message, bytes));
  uint64_t number = TRY(file.add_global_buffer(std::move(bytes).freeze()));
  return older ? position : number;
}

// Must come after the last change to the message, as it is encoded here.
Result<> add_ivf(FileWriter& file, const index::Ivf& ivf, bool older) {
  uint64_t at = TRY(add_message(file, ivf, older));
  file.add_schema_metadata(kIvfKey, older ? Json{{"pb_position", at}}.dump() : std::to_string(at));
  return {};
}

// -- Quantizer descriptions -------------------------------------------------------------------------------------------

// The metadata key of a quantizer's description in legacy files.
std::string older_key(std::string_view quantizer) { return quantizer == "PQ" ? "tamber:pq" : "tamber:sq"; }

// Finds the JSON description of the quantizer in the codes file. Legacy files have it directly
// under a key for the kind of quantizer; others have a list of strings, each of which is JSON
// again, hence the two rounds of parsing.
Result<Json> read_description(const IndexFile& file, const VectorParams& params) {
  bool is_product = params.codes == CodeKind::Product;
  std::string text;
  if (file.is_older()) {
    text = TRY(find_text(file.rows, older_key(is_product ? "PQ" : "SQ").c_str()));
  } else {
    auto list = TRY(parse_json(TRY(find_text(file.rows, kStorageKey))));
    // The last entry counts. The writer here makes a list with a single one.
    if (!list.is_array() || list.empty() || !list.back().is_string()) return fail(kIndexError, "metadata is empty");
    text = list.back().get<std::string>();
  }
  auto json = TRY(parse_json(text));
  if (!is_product) return as_record(std::move(json), {"dim", "num_bits", "bounds"});
  return as_record(std::move(json),
                   {"codebook_position", "nbits", "num_sub_vectors", "dimension", "codebook_tensor", "transposed"});
}

// The codebook: a message in the file, or embedded in the description.
Result<index::Tensor> read_codebook(const IndexFile& file, const Json& description) {
  auto position = TRY(get<uint64_t>(description, "codebook_position"));
  // In the newer layout, position 0 means that the codebook is embedded in the description. In
  // legacy files 0 is a position like others, so it can't have that meaning there.
  if (position > 0 || file.is_older()) return file.message<index::Tensor>(position);
  std::vector<uint8_t> bytes;
  for (const Json& byte : description.value("codebook_tensor", Json()))
    bytes.push_back(byte.is_number_unsigned() ? static_cast<uint8_t>(byte.get<uint64_t>()) : 0);
  return decode<index::Tensor>(bytes);
}

// Restores the quantizer from its stored description.
Result<QuantizerPtr> read_quantizer(const IndexFile& file, const Json& json, VectorModel& model) {
  // The model must already have its parameters and centroids: the dimension and the partitions
  // come from them. For product codes the parameters are also completed here, as the name of the
  // index type doesn't tell the number of sub-vectors and bits.
  VectorParams& params = model.params;
  size_t dimension = model.dimension();
  if (params.codes == CodeKind::Flat) return flat_quantizer(params.distance, model.item(), dimension);
  if (params.codes == CodeKind::Scalar) {
    Json bounds = json.is_object() ? as_record(json.value("bounds", Json()), {"start", "end"}) : Json();
    return scalar_quantizer(params.distance, model.item(), dimension,
                            {TRY(get<double>(bounds, "start")), TRY(get<double>(bounds, "end"))});
  }
  params.sub_vectors = TRY(get<uint32_t>(json, "num_sub_vectors"));
  params.bits = TRY(get<uint32_t>(json, "nbits"));
  // The model's dimension comes from the index file and this one from the codes file, so a
  // mismatch shows that the two don't belong together.
  if (TRY(get<uint64_t>(json, "dimension")) != dimension) return fail(kIndexError, "codes of another dimension");
  auto codebook = TRY(from_tensor(TRY(read_codebook(file, json))));
  return product_quantizer(params.distance, model.item(), dimension, {params.sub_vectors, params.bits},
                           std::move(codebook), model.partitions);
}

}  // namespace

// Gives the name that is stored in the index file and that read_params() compares with, so
// changing a name makes existing indexes unreadable. The columns follow the values of the Codes
// enum, Flat, Product, Scalar; a graph with product codes is kNames[1][1], "IVF_HNSW_PQ".
std::string_view type_name(const VectorParams& params) {
  constexpr std::string_view kNames[][3] = {{"IVF_FLAT", "IVF_PQ", "IVF_SQ"},
                                            {"IVF_HNSW_FLAT", "IVF_HNSW_PQ", "IVF_HNSW_SQ"}};
  return kNames[params.graph.has_value()][static_cast<size_t>(params.codes)];
}

// Leaves the quantizer unset; the caller has to add it before the model is used for writing or
// reading codes.
Result<VectorModel> VectorModel::make(const VectorParams& params, ArrayPtr centroids) {
  VectorModel model{params, std::move(centroids)};
  const Array& items = *model.centroids->children[0];
  Buffer floats = to_float32(items);
  // Also guards the division by the number of centroids below.
  if (model.centroids->length == 0 || model.centroids->length > INT32_MAX)
    return fail(kIndexError, "an index needs partitions");
  // Bytes go with the Hamming distance and nothing else does: both bytes with another distance and
  // floats with Hamming are refused.
  if ((items.type->id == TypeId::UInt8) != (params.distance == DistanceType::Hamming))
    return fail(kIndexError, fmt::format("Unsupported data type {} with distance type {}", items.type->display(),
                                         to_text(params.distance)));
  // The dimension follows from the sizes: 256 centroids in 131072 bytes are 32768 floats, or 128
  // for each centroid.
  model.partitions =
      std::make_shared<const Centroids>(floats.as<float>(), floats.size() / sizeof(float) / model.centroids->length);
  // The number of centroids overrides the number of partitions that the caller asked for.
  model.params.partitions = static_cast<uint32_t>(model.centroids->length);
  return model;
}

// -- Writing ----------------------------------------------------------------------------------------------------------

namespace {

// Writes the two files side by side. Rows go out as partitions arrive, while lengths and graph
// descriptions are collected in memory until finish().
class FileWriters final : public VectorWriter {
 public:
  static Result<std::unique_ptr<VectorWriter>> create(const IndexFolder& folder, const VectorModel& model) {
    ArrowSchema codes{{row_id_field(), model.quantizer->stored.column->with_nullable(false)}};
    // Without graphs the index file gets no rows, just metadata and messages, but it still needs a
    // schema.
    ArrowSchema marker{{field("__flat_marker", uint64(), false)}};
    FileWriterOptions options{.version = model.params.older_files ? FileVersion::Legacy : FileVersion::V2_0};
    auto codes_file = TRY(folder.create(kCodesFile, codes, options));
    auto index_file = TRY(folder.create(kIndexFile, model.params.graph ? *graph_schema() : marker, options));
    auto writers = std::make_unique<FileWriters>(folder, model, std::move(codes_file), std::move(index_file));
    if (model.params.older_files) TRY(writers->add_codebook());  // legacy files begin with the codebook
    return writers;
  }
  FileWriters(const IndexFolder& folder, VectorModel model, FileWriter codes, FileWriter index)
      : VectorWriter(std::move(model)), folder_(folder), codes_(std::move(codes)), index_(std::move(index)) {}

  Result<> write(const StoredPartition& partition) override {
    size_t count = partition.size();
    // All three lists grow before the early return, so that an empty partition keeps its place.
    // Otherwise later partitions would move to wrong numbers, and reading would fail on the count.
    lengths_.push_back(static_cast<uint32_t>(count));
    graph_lengths_.push_back(0);
    graphs_.emplace_back();
    if (count == 0) return {};
    if (partition.graph) {
      // Graph rows are counted apart from the vectors, because they lie in another file with
      // offsets of their own.
      graph_lengths_.back() = static_cast<uint32_t>(partition.graph->rows.num_rows);
      graphs_.back() = partition.graph->description;
      TRY(index_.write(partition.graph->rows));
    }
    const StoredQuantizer& stored = model_.quantizer->stored;
    const TypePtr& type = stored.column->type;
    // Legacy files keep the codes row by row, even if the quantizer prefers them by byte.
    bool by_byte = stored.by_byte && !model_.params.older_files;
    Buffer codes = by_byte ? transpose(partition.codes, count, model_.quantizer->code_bytes()) : partition.codes;
    // The list column is one flat array of items: 1000 codes with 16 items each give 16000 items.
    auto items = make_fixed(type->item()->type, count * type->size, std::move(codes));
    auto columns = schema({row_id_field(), stored.column->with_nullable(false)});
    return codes_.write(
        {columns,
         count,
         {make_fixed(uint64(), count, partition.row_ids), make_fixed_list(type, count, std::move(items))}});
  }

  Result<> finish(std::optional<double> loss) override {
    // This is also true if no partition was added at all.
    if (model_.params.older_files && std::ranges::all_of(lengths_, [](uint32_t length) { return length == 0; })) {
      // Legacy files can't be empty, so an empty index is written in the new layout.
      VectorModel model = model_;
      model.params.older_files = false;
      auto writer = TRY(create(folder_, model));
      // The empty partitions are repeated, so that their number still matches the centroids. The
      // new writer can't get here again, as its older_files is false.
      for (size_t i = 0; i < lengths_.size(); ++i) TRY(writer->add({}));
      return writer->finish(loss);
    }
    const StoredQuantizer& stored = model_.quantizer->stored;
    std::string distance(to_text(model_.params.distance));
    index::Ivf codes, index;
    // Offsets are running sums of the lengths: 3, 0, 5 gives the offsets 0, 3, 3. They have 64
    // bits because the sum may exceed the 32 bits of a single length.
    for (auto [ivf, lengths] : {std::pair(&codes, &lengths_), {&index, &graph_lengths_}})
      for (uint64_t offset = 0; uint32_t length : *lengths) {
        ivf->add_offsets(offset);
        ivf->add_lengths(length);
        offset += length;
      }
    bool older = model_.params.older_files;
    auto description = TRY(parse_json(stored.description));
    // Goes before the codebook in the newer layout. The codebook thus isn't the first buffer,
    // whose number could be 0, which read_codebook() takes for an embedded codebook.
    TRY(add_ivf(codes_, codes, older));
    if (!older) TRY(add_codebook());
    if (stored.codebook) {
      // Needs add_codebook() to have run: in create() for legacy files, just above for others.
      description["codebook_position"] = codebook_at_;
      // VectorFiles::open() goes by this flag when it decides whether to turn product codes back.
      description["transposed"] = !older;
    }
    if (older) {
      codes_.add_schema_metadata(kIndexKey, Json{{"type", stored.name}, {"distance_type", distance}}.dump());
      codes_.add_schema_metadata(older_key(stored.name), description.dump());
    } else {
      codes_.add_schema_metadata(kDistanceKey, distance);
      // The description becomes a string inside a JSON list, the form that read_description()
      // unpacks.
      codes_.add_schema_metadata(kStorageKey, Json{description.dump()}.dump());
    }

    // Just the message of the index file carries the centroids and the loss; the one in the codes
    // file has only offsets and lengths. Both must be set before add_ivf() encodes the message.
    to_tensor(*model_.centroids, *index.mutable_centroids_tensor());
    if (loss) index.set_loss(*loss);
    index_.add_schema_metadata(kIndexKey, Json{{"type", type_name(model_.params)}, {"distance_type", distance}}.dump());
    TRY(add_ivf(index_, index, older));
    if (older) {
      // Legacy files list the descriptions as objects, with the dummy for missing graphs. The
      // newer layout lists them as strings, with an empty string instead.
      auto graphs = Json::array();
      for (const std::string& text : graphs_) graphs.push_back(TRY(parse_json(text.empty() ? kNoGraph : text)));
      index_.add_schema_metadata(kOlderGraphKey, graphs.dump());
    } else {
      index_.add_schema_metadata(model_.params.graph ? kGraphKey : kFlatKey, Json(graphs_).dump());
    }
    // If this fails, the index file is left unfinished too.
    TRY(codes_.finish());
    TRY(index_.finish());
    return {};
  }

 private:
  // Does nothing for quantizers without a codebook.
  Result<> add_codebook() {
    const ArrayPtr& codebook = model_.quantizer->stored.codebook;
    if (!codebook) return {};
    index::Tensor words;
    to_tensor(*codebook, words);
    codebook_at_ = TRY(add_message(codes_, words, model_.params.older_files));
    return {};
  }

  // Kept for finish(), which may have to start over with new files.
  const IndexFolder folder_;
  FileWriter codes_, index_;
  // A file position in legacy files, otherwise a buffer number.
  uint64_t codebook_at_ = 0;
  std::vector<uint32_t> lengths_, graph_lengths_;
  std::vector<std::string> graphs_;  // description of each partition's graph
};

}  // namespace

// Legacy indexes without graphs take another path into a single file, so FileWriters meets the
// legacy layout only together with graphs.
Result<std::unique_ptr<VectorWriter>> VectorWriter::create(const IndexFolder& folder, const VectorModel& model) {
  if (model.params.older_files && !model.params.graph) return write_single_file(folder, model);
  return FileWriters::create(folder, model);
}

// Takes the partitions in order, since their number is just a counter. A graph is built here if
// the index wants one and the partition has none; a graph that comes with the partition is kept as
// it is.
Result<> VectorWriter::add(StoredPartition partition) {
  size_t count = partition.size();
  // Lengths are stored in 32 bits.
  if (count > UINT32_MAX) return fail(kIndexError, "a partition has more than 2^32 vectors");
  const auto& params = model_.params.graph;
  if (params && count > 0 && !partition.graph) {
    // Keeps 2 * m * count within a signed 32-bit integer, and divides so that the check itself
    // can't overflow. With m = 20 the limit is 53687091 vectors.
    if (count > INT32_MAX / 2 / params->m) return fail(kIndexError, "a partition is too large for a graph");
    log(LogLevel::Info, log_target::kHnsw,
        "Building HNSW graph: num={}, max_levels={}, m={}, ef_construction={}, distance_type:{}", count,
        params->max_level, params->m, params->ef_construction, to_text(model_.params.distance));
    // Uses the number of this partition, so the counter may advance only afterwards.
    auto codes = model_.quantizer->open(partitions_, static_cast<uint32_t>(count), partition.codes);
    partition.graph = TRY(build_graph(*model_.quantizer, codes, *params));
  }
  ++partitions_;
  return write(partition);
}

// -- Reading ----------------------------------------------------------------------------------------------------------

namespace {

// A data file that is read partition by partition.
struct Rows {
  FileReader file;
  FileProjection columns;
  // Partition i is the rows from offsets[i] up to, but not including, offsets[i] + lengths[i].
  // open() checks these ranges, so read() relies on them and needs a partition number below the
  // count.
  std::vector<uint64_t> offsets;
  std::vector<uint32_t> lengths;

  static Result<Rows> open(const IndexFile& file, size_t partitions);
  Result<RecordBatch> read(size_t partition) const {
    return file.read_all(RowSelection::range(offsets[partition], offsets[partition] + lengths[partition]), columns);
  }
};

Result<Rows> Rows::open(const IndexFile& file, size_t partitions) {
  auto ivf = TRY(file.ivf());
  Rows rows{file.rows,
            FileProjection::whole(*file.rows.metadata()),
            {ivf.offsets().begin(), ivf.offsets().end()},
            {ivf.lengths().begin(), ivf.lengths().end()}};
  // Files may leave out the offsets if the partitions follow each other without gaps. Lengths of
  // 4, 2, 3 then give 0, 4, 6.
  if (rows.offsets.empty()) {
    uint64_t end = 0;
    for (uint32_t length : rows.lengths) {
      rows.offsets.push_back(end);
      end += length;
    }
  }
  if (rows.lengths.size() != partitions || rows.offsets.size() != partitions)
    return fail(kIndexError, fmt::format("{} partitions in a file of {}", rows.lengths.size(), partitions));
  uint64_t all = rows.file.num_rows();
  // Compares by subtraction, because a corrupt offset plus a length could wrap around and pass.
  // With 10 rows, offset 8 and length 3 fail, as 3 > 10 - 8.
  for (size_t i = 0; i < partitions; ++i)
    if (rows.offsets[i] > all || rows.lengths[i] > all - rows.offsets[i])
      return fail(kIndexError, fmt::format("partition {} lies outside of its file", i));
  return rows;
}

// The HNSW graphs of all partitions: their rows, and a JSON description for each partition, empty if it has no graph.
struct Graphs {
  Rows rows;
  std::vector<std::string> descriptions;

  static Result<Graphs> open(const IndexFile& file, size_t partitions);
  // Returns an empty string if no partition has a graph.
  std::string first() const {
    auto found = std::ranges::find_if(descriptions, [](auto& text) { return !text.empty(); });
    return found == descriptions.end() ? "" : *found;
  }
};

Result<Graphs> Graphs::open(const IndexFile& file, size_t partitions) {
  auto texts = TRY(parse_json(TRY(find_text(file.rows, file.is_older() ? kOlderGraphKey : kGraphKey))));
  if (!texts.is_array() || texts.size() != partitions) return fail(kIndexError, "a graph is missing");
  Graphs graphs{TRY(Rows::open(file, partitions)), {}};
  // Brings both layouts to the same form: strings are taken as they are, objects of legacy files
  // are turned back into text.
  for (const Json& text : texts)
    graphs.descriptions.push_back(text.is_string() ? text.get<std::string>() : text.dump());
  // Legacy files have a dummy description for empty partitions.
  for (size_t i = 0; i < partitions; ++i)
    if (graphs.rows.lengths[i] == 0) graphs.descriptions[i].clear();
  return graphs;
}

// The distance type and the kind of the index. The other parameters are stored elsewhere.
Result<VectorParams> read_params(const IndexFile& file) {
  auto text = find_text(file.rows, kIndexKey);
  if (!text) return fail(kIndexError, "Index Metadata not found");
  auto json = TRY(parse_json(*text));
  if (!json.is_object() || !json.value("type", Json()).is_string() || !json.value("distance_type", Json()).is_string())
    return fail(kIndexError, "Failed to parse index metadata: " + json.dump());
  VectorParams params{.distance = TRY(parse_distance_type(json["distance_type"].get<std::string>())),
                      .older_files = file.is_older()};
  auto name = json["type"].get<std::string>();
  // Tries all six combinations against type_name(), so that the table there stays the single list
  // of names.
  for (CodeKind codes : {CodeKind::Flat, CodeKind::Product, CodeKind::Scalar})
    for (bool graph : {false, true}) {
      params.codes = codes;
      // These are default parameters that just mark the presence of graphs. VectorFiles::open()
      // replaces them if it finds a graph.
      params.graph = graph ? std::optional(GraphParams()) : std::nullopt;
      if (type_name(params) == name) return params;
    }
  return fail(kIndexError, "Unsupported index type: " + name);
}

// Checks that the file with the codes has the columns that the quantizer expects.
Result<> check_columns(const Schema& schema, const StoredQuantizer& stored) {
  // The function that reads partitions uses both columns without looking again whether they exist,
  // so a misfit must be caught here.
  auto ids = schema.field(kRowId), column = schema.field(stored.column->name);
  if (!ids || ids->type_id() != TypeId::UInt64) return fail(kIndexError, "column _rowid not found");
  // The type id is tested before size and item, which have a meaning only for a list.
  if (!column || column->type_id() != TypeId::FixedSizeList || column->type()->size != stored.column->type->size ||
      column->type()->item()->type->id != stored.column->type->item()->type->id)
    return fail(kIndexError, fmt::format("column {} does not fit the index", stored.column->name));
  return {};
}

}  // namespace

Result<VectorFiles> VectorFiles::open(const IndexFolder& folder) {
  // Shared by both cases: run as a job for remote stores, or called further below for local ones,
  // when the index file has already been read.
  auto open_codes = [&] { return IndexFile::open(folder, kCodesFile); };
  std::optional<Task<IndexFile>> opening;  // over a network, both at once
  if (folder.store->traits().remote) opening.emplace(jobs(), open_codes);
  auto opened = IndexFile::open(folder, kIndexFile);
  if (!opened) {
    // A folder without a readable index file may hold the single-file form. If it doesn't, the
    // caller gets the first error.
    if (auto single = TRY(open_single_file(folder))) return *std::move(single);
    return std::unexpected(std::move(opened).error());
  }
  VectorParams params = TRY(read_params(*opened));
  auto ivf = TRY(opened->ivf());
  // Comes before the quantizer, which needs the centroids and the dimension.
  VectorFiles files{TRY(VectorModel::make(params, TRY(read_centroids(ivf))))};
  VectorModel& model = files.model;
  if (ivf.has_loss()) files.loss = ivf.loss();

  auto code_file = TRY(opening ? opening->wait() : open_codes());
  auto description = TRY(read_description(code_file, params));
  model.quantizer = TRY(read_quantizer(code_file, description, model));
  TRY(check_columns(code_file.rows.metadata()->schema, model.quantizer->stored));
  // Other kinds of codes are taken as stored, without asking for the flag.
  bool by_byte = params.codes == CodeKind::Product && TRY(get<bool>(description, "transposed"));
  auto codes = TRY(Rows::open(code_file, model.centroids->length));
  // Copied now, because the ranges move into the function below.
  files.lengths = codes.lengths;

  std::optional<Graphs> graphs;
  if (params.graph) {
    graphs = TRY(Graphs::open(*opened, model.centroids->length));
    // The first graph speaks for all partitions. If all of them are empty, the default parameters
    // stay.
    files.graph = graphs->first();
    // Keep the parameters, to rebuild the graphs with the same ones.
    if (!files.graph.empty()) model.params.graph = TRY(parse_graph_description(files.graph)).params;
  }
  // The function owns all it needs and doesn't refer to the model or the result, so it stays valid
  // when the result is moved or destroyed.
  files.read = [quantizer = model.quantizer, codes = std::move(codes), graphs = std::move(graphs),
                by_byte](size_t partition) -> Result<StoredPartition> {
    uint32_t count = codes.lengths[partition];
    // Saves a read, and leaves the graph unset even in an index with graphs.
    if (count == 0) return StoredPartition{};
    auto batch = TRY(codes.read(partition));
    StoredPartition read{batch.find(kRowId)->values, batch.find(quantizer->stored.column->name)->children[0]->values};
    // The arguments are swapped compared with write(): 3 codes of 2 bytes are stored as 2 rows of
    // 3 bytes, and this turns them back into 3 rows of 2.
    if (by_byte) read.codes = transpose(read.codes, quantizer->code_bytes(), count);
    if (graphs) read.graph = StoredGraph{TRY(graphs->rows.read(partition)), graphs->descriptions[partition]};
    return read;
  };
  return files;
}

}  // namespace tamber
