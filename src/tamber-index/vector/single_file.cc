/*
 * Writes and reads an IVF_PQ index as a single file. The writer appends partitions one after
 * another, collects their offsets and lengths in ivf_, and ends with a message and a footer that
 * points to it. Reading goes backwards: the last block gives the version and the message's
 * position, the message gives the stages, and these give the model. Codes and row ids are loaded
 * later, one partition at a time, through files.read.
 */
#include "tamber-index/vector/single_file.h"

#include <fmt/format.h>

#include "tamber-index/vector/ivf.pb.h"
#include "tamber-index/vector/product.h"
#include "tamber-index/vector/tensor.h"
#include "tamber-io/messages.h"
#include "tamber-io/scheduler.h"

namespace tamber {
namespace {

constexpr std::string_view kFile = "index.idx";

// Partitions have no number in the file: the i-th call of write stores partition i. Call finish
// once, after all of them, since it moves ivf_ away.
class SingleFileWriter final : public VectorWriter {
 public:
  SingleFileWriter(const IndexFolder& folder, VectorModel model)
      : VectorWriter(std::move(model)), object_(folder.store->create(folder.path.child(kFile))) {}

  Result<> write(const StoredPartition& partition) override {
    // Taken before the append, so it is where the codes start. With 16-byte codes, 100 rows take
    // 1600 + 800 bytes, and the next partition starts 2400 bytes later. Empty partitions get an
    // entry too, which keeps later ones in place.
    ivf_.add_offsets(object_.position());
    ivf_.add_lengths(static_cast<uint32_t>(partition.size()));
    TRY(object_.append(partition.codes));
    return object_.append(partition.row_ids);
  }

  Result<> finish(std::optional<double> loss) override {
    index::Index message;
    // The label is a serialized Index message without its vector index, as open_single_file leaves
    // it. Starting from it keeps its other fields.
    message.ParseFromString(model_.label);
    index::VectorIndex& index = *message.mutable_vector_index();
    index.set_spec_version(1);
    index.set_dimension(static_cast<uint32_t>(model_.dimension()));
    index.set_metric_type(static_cast<int32_t>(model_.params.distance));
    to_tensor(*model_.centroids, *ivf_.mutable_centroids_tensor());
    if (loss) ivf_.set_loss(*loss);
    *index.add_stages()->mutable_ivf() = std::move(ivf_);
    // Must be added after the IVF stage: find_stages refuses the reverse order.
    index::Pq& words = *index.add_stages()->mutable_pq();
    words.set_num_bits(model_.params.bits);
    words.set_num_sub_vectors(model_.params.sub_vectors);
    words.set_dimension(index.dimension());
    to_tensor(*model_.quantizer->stored.codebook, *words.mutable_codebook_tensor());
    // The footer records where the message starts, which is also where the rows end. 0 and 1 are a
    // version that open_single_file accepts.
    TRY(write_footer(object_, TRY(write_message(object_, message)), 0, 1));
    TRY(object_.finish());
    return {};
  }

 private:
  ObjectWriter object_;
  index::Ivf ivf_;
};

// The steps of the index: IVF, then PQ. Other transformations before them are not supported.
struct Stages {
  // Both point into the message and are valid only as long as it is unchanged.
  const index::Ivf* ivf = nullptr;
  const index::Pq* words = nullptr;
};
Result<Stages> find_stages(const index::VectorIndex& index) {
  Stages stages;
  // Walks from the last stage to the first, so PQ has to turn up before IVF. For PQ followed by
  // IVF, the first stage visited is IVF without words, and the error names 2 of 2. Repeated stages
  // fail as well.
  for (int i = index.stages_size(); i-- > 0;) {
    const index::VectorIndexStage& stage = index.stages(i);
    if (stage.has_disk_ann()) return fail(kIndexError, "DiskANN support is removed from Tamber.");
    bool misplaced = stage.has_transform() && !stages.words;
    if (stage.has_ivf()) misplaced = !stages.words || stages.ivf;
    if (stage.has_pq()) misplaced = stages.words != nullptr;
    if (misplaced)
      return fail(kIndexError, fmt::format("Invalid vector index stages: {} of {}", i + 1, index.stages_size()));
    if (stage.has_ivf()) stages.ivf = &stage.ivf();
    if (stage.has_pq()) stages.words = &stage.pq();
  }
  // An IVF stage is only accepted once PQ is found, so this check covers both pointers.
  if (!stages.ivf)
    return fail(kIndexError, fmt::format("Invalid index stages: {} without partitions", index.stages_size()));
  return stages;
}

Result<VectorModel> read_model(const index::VectorIndex& index, const Stages& stages) {
  // Checked before the cast below, which would accept any number.
  if (index.metric_type() < 0 || index.metric_type() > 3)
    return fail(kIo, fmt::format("unknown enumeration value {}", index.metric_type()));
  VectorParams params{.distance = static_cast<DistanceType>(index.metric_type()),
                      .sub_vectors = stages.words->num_sub_vectors(),
                      .bits = stages.words->num_bits(),
                      .older_files = true};
  auto model = TRY(VectorModel::make(params, TRY(read_centroids(*stages.ivf))));
  const index::Pq& stored = *stages.words;
  // The codebook is either a tensor or a plain list of floats, whose dimension is stored beside
  // it.
  auto words = stored.has_codebook_tensor() ? TRY(from_tensor(stored.codebook_tensor()))
                                            : TRY(from_items(stored.codebook(), stored.dimension()));
  if (stored.dimension() != model.dimension()) return fail(kIndexError, "codes of another dimension");
  model.quantizer = TRY(product_quantizer(params.distance, model.item(), model.dimension(),
                                          {params.sub_vectors, params.bits}, std::move(words), model.partitions));
  return model;
}

}  // namespace

Result<std::unique_ptr<VectorWriter>> write_single_file(const IndexFolder& folder, const VectorModel& model) {
  return std::make_unique<SingleFileWriter>(folder, model);
}

Result<std::optional<VectorFiles>> open_single_file(const IndexFolder& folder) {
  auto file = TRY(ScanScheduler(folder.store).open(folder.path.child(kFile)));
  Buffer end = TRY(read_last_block(*file.reader()));
  // The first number starts as 65535, so a file too short for a version counts as another layout.
  uint16_t version[2] = {UINT16_MAX};
  // The version is two 16-bit numbers at the start of the last 8 bytes.
  if (end.size() >= 8) std::memcpy(version, end.data() + end.size() - 8, sizeof version);
  if (version[0] != 0 || version[1] > 1) return std::nullopt;
  uint64_t rows_end = TRY(read_metadata_offset(end.bytes()));
  auto message = TRY(read_message<index::Index>(*file.reader(), rows_end));
  if (!message.has_vector_index()) return fail(kInternal, "Index proto was missing implementation field");
  Stages stages = TRY(find_stages(message.vector_index()));
  VectorFiles files{.model = TRY(read_model(message.vector_index(), stages))};
  const index::Ivf& ivf = *stages.ivf;
  if (ivf.has_loss()) files.loss = ivf.loss();
  files.lengths.assign(ivf.lengths().begin(), ivf.lengths().end());
  std::vector<uint64_t> offsets(ivf.offsets().begin(), ivf.offsets().end());
  // What is left becomes the label. stages and ivf must not be used from here on, so loss, lengths
  // and offsets were copied before.
  message.clear_vector_index();
  files.model.label = message.SerializeAsString();
  size_t partitions = files.model.centroids->length, width = files.model.quantizer->code_bytes();
  if (offsets.size() != partitions || files.lengths.size() != partitions)
    return fail(kIndexError, fmt::format("{} partitions in a file of {}", files.lengths.size(), partitions));
  // The offset is checked first so that the subtraction cannot wrap. With rows_end at 2400, an
  // offset of 1200 and 16-byte codes, up to 50 rows of 24 bytes fit.
  for (size_t i = 0; i < partitions; ++i)
    if (offsets[i] > rows_end || files.lengths[i] * (width + sizeof(uint64_t)) > rows_end - offsets[i])
      return fail(kIndexError, fmt::format("partition {} lies outside of its file", i));
  // Owns copies of all it needs, so it works after this function returns and if files is moved.
  files.read = [file, offsets = std::move(offsets), lengths = files.lengths,
                width](size_t partition) -> Result<StoredPartition> {
    uint64_t codes = lengths[partition] * width, ids = lengths[partition] * sizeof(uint64_t);
    if (ids == 0) return StoredPartition{};
    Buffer bytes = TRY(file.read({offsets[partition], offsets[partition] + codes + ids}));
    // Row ids follow the codes and may start unaligned: 3 codes of 6 bytes put them at byte 18.
    return StoredPartition{bytes.slice(codes).aligned_to(sizeof(uint64_t)), bytes.slice(0, codes)};
  };
  return files;
}

}  // namespace tamber
