#include "tamber-index/scalar/bitmap.h"

#include <fmt/format.h>

#include "platform/arrow/builder.h"
#include "platform/arrow/list.h"
#include "platform/engine/sort.h"
#include "tamber-index/scalar/order.h"

namespace tamber {
namespace {

// One row per value, unsorted: the value, and its rows as a serialized RowIdTreeMap.
constexpr std::string_view kFile = "bitmap_page_lookup.tamber";
constexpr size_t kBatchBytes = 16 << 20;

class BitmapIndex final : public Index {
 public:
  // `order`: row numbers in the file, sorted by value; `keys`: the search keys in that order.
  BitmapIndex(std::string_view type, IndexFolder folder, FileReader file, ArrayPtr keys, std::vector<uint32_t> order)
      : Index({.type = type, .memory = sliced_size(*keys) + 4 * order.size() + 1024}),
        folder_(std::move(folder)),
        file_(std::move(file)),
        projection_(FileProjection::whole(*file_.metadata())),
        keys_(std::move(keys)),
        nulls_(keys_->null_count()),
        order_(std::move(order)) {}

  Result<std::string> statistics() const override {
    return fmt::format(R"({{"num_bitmaps":{}}})", keys_->length - nulls_);
  }

  TypePtr type() const { return projection_.arrow->fields[0]->type; }

  Result<std::optional<RowIdTreeMap>> find(const IndexQuery& query, uint64_t max_rows,
                                           const TaskContext& context) const override {
    using Kind = IndexQuery::Kind;
    if (query.kind == Kind::IsNull) {
      count(context.counters, "index_comparisons", 1);
      return union_of({order_.begin(), order_.begin() + nulls_}, max_rows);
    }
    if (query.kind == Kind::HasAny) return find({.kind = Kind::In, .values = query.values}, max_rows, context);
    if (query.kind == Kind::HasAll) {
      std::optional<RowIdTreeMap> all;
      for (size_t i = 0; i < query.values->length; ++i) {
        auto rows = TRY(find({.kind = Kind::In, .values = query.values->slice(i, 1)}, UINT64_MAX, context));
        if (all) *rows &= *all;
        all = std::move(rows);
      }
      return all;
    }
    KeyRanges keys = TRY(key_ranges(query, type()));
    auto search = TRY(KeySearch::make(*keys_, nulls_, *keys.bounds));
    std::vector<uint32_t> rows;
    for (const KeyRanges::Range& range : keys.ranges) {
      auto [begin, end] = search.find(range);
      size_t before = rows.size();
      while (begin < end) rows.push_back(order_[begin++]);
      count(context.counters, "index_comparisons", std::max<size_t>(rows.size() - before, 1));
    }
    return union_of(std::move(rows), max_rows);
  }

  // All live rows, sorted by value: sort keys and present addresses.
  Result<BatchStreamPtr> remapped_rows(ArrowSchemaPtr schema, RowMovesPtr moves) const {
    return std::make_unique<RemappedRows>(*this, TRY(read(order_)), std::move(schema), std::move(moves));
  }

 private:
  // Gives one value and one fragment at a time, so that no batch is larger than a fragment.
  class RemappedRows final : public BatchStream {
   public:
    RemappedRows(const BitmapIndex& index, FileRead file, ArrowSchemaPtr schema, RowMovesPtr moves)
        : index_(index), file_(std::move(file)), schema_(std::move(schema)), moves_(std::move(moves)) {}
    const ArrowSchemaPtr& schema() const override { return schema_; }

    Result<std::optional<RecordBatch>> next() override {
      while (left_.empty()) {
        if (at_ == values_.num_rows) {
          auto batch = file_.next();
          if (!batch) return std::nullopt;
          values_ = TRY(batch->read());
          values_.columns[0] = sort_keys(values_.columns[0]);
          at_ = 0;
        }
        left_ = moves_->now(TRY(set_of(values_, at_)));
        key_ = values_.columns[0]->slice(at_++, 1);
      }
      uint32_t fragment = left_.fragments().begin()->first;
      RowIdTreeMap rows;
      rows.insert(fragment, left_.fragments().begin()->second);
      left_.remove_fragment(fragment);
      auto addresses = rows.addresses();
      if (!addresses)
        return fail(kIndexError, fmt::format("the index in {} has whole fragments", index_.folder_.path.text()));
      size_t count = addresses->size();
      ArrayPtr keys = TRY(Datum::value(key_).expand(count));
      return RecordBatch{schema_, count, {std::move(keys), make_fixed(uint64(), *std::move(addresses))}};
    }

   private:
    const BitmapIndex& index_;
    FileRead file_;
    ArrowSchemaPtr schema_;
    RowMovesPtr moves_;
    RecordBatch values_;  // of the file, from row at_ on
    size_t at_ = 0;
    ArrayPtr key_;
    RowIdTreeMap left_;
  };

  // All rows that have one of these values, which are given as rows of the file.
  Result<std::optional<RowIdTreeMap>> union_of(std::vector<uint32_t> values, uint64_t max_rows) const {
    RowIdTreeMap matching_rows;
    std::erase_if(values, [&](uint32_t value) {
      auto cached = folder_.cache.get<RowIdTreeMap>(std::to_string(value));
      if (cached) matching_rows |= *cached;
      return cached != nullptr;
    });
    FileRead file = TRY(read(values));
    for (size_t at = 0; matching_rows.size().value_or(0) <= max_rows;) {
      auto batch = file.next();
      if (!batch) return matching_rows;
      RecordBatch sets = TRY(batch->read());
      for (size_t i = 0; i < sets.num_rows; ++i, ++at) {
        auto set = std::make_shared<const RowIdTreeMap>(TRY(set_of(sets, i)));
        folder_.cache.put<RowIdTreeMap>(std::to_string(values[at]), set);
        matching_rows |= *set;
      }
    }
    return std::nullopt;
  }

  // Reads values and their sets in batches: in a bucket each request takes long.
  Result<FileRead> read(std::vector<uint32_t> rows) const {
    uint64_t batch = kBatchBytes / std::max<uint64_t>(file_.row_bytes(projection_), 1);
    return file_.read(RowSelection::offsets(std::move(rows)), std::clamp<uint64_t>(batch, 1, 65'536), projection_);
  }

  static Result<RowIdTreeMap> set_of(const RecordBatch& values, size_t row) {
    std::string_view bytes = values.columns[1]->text(row);
    return RowIdTreeMap::deserialize({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
  }

  IndexFolder folder_;
  FileReader file_;
  FileProjection projection_;
  ArrayPtr keys_;
  size_t nulls_;
  std::vector<uint32_t> order_;
};

// `rows`: sorted, with sort keys in place of values. With `always_null`, null gets a bitmap even if it has no rows.
Result<> write_bitmaps(BatchStream& rows, const TypePtr& type, const IndexFolder& into, bool always_null = false) {
  ArrowSchemaPtr columns = schema({field("keys", type), field("bitmaps", binary())});
  FileWriter file = TRY(into.create(kFile, *columns));
  std::vector<ArrayPtr> keys;
  BytesBuilder<int32_t> sets(binary());
  auto write = [&]() -> Result<> {
    if (keys.empty()) return {};
    ArrayPtr values = from_sort_keys(TRY(concat(keys)), type);
    ArrayPtr bitmaps = std::exchange(sets, BytesBuilder<int32_t>(binary())).finish();
    keys.clear();
    return file.write({columns, values->length, {values, bitmaps}});
  };

  ArrayPtr key = always_null ? make_nulls(rows.schema()->fields[0]->type, 1) : nullptr;
  RowIdTreeMap set;
  auto finish_value = [&]() -> Result<> {
    if (!key) return {};
    keys.push_back(key);
    set.serialize(sets.bytes());
    TRY(sets.close(true));
    set = {};
    if (sets.bytes().size() < kBatchBytes && keys.size() < 65'536) return {};
    return write();
  };
  while (auto batch = TRY(rows.next())) {
    const Array& values = *batch->columns[0];
    auto ids = batch->column<uint64_t>(1);
    for (size_t begin = 0, end; begin < batch->num_rows; begin = end) {
      for (end = begin + 1; end < batch->num_rows && equal_rows(values, begin, values, end);) ++end;
      if (!key || !equal_rows(*key, 0, values, begin)) {
        TRY(finish_value());
        key = deep_copy(*values.slice(begin, 1));
      }
      set |= RowIdTreeMap(ids.subspan(begin, end - begin));
    }
  }
  TRY(finish_value());
  TRY(write());
  TRY(file.finish());
  return {};
}

Result<IndexPtr> open_as(std::string_view type, const IndexFolder& folder) {
  FileReader file = TRY(folder.open(kFile));
  auto& fields = file.metadata()->schema.fields;
  if (fields.size() != 2 || fields[1].type()->id != TypeId::Binary)
    return fail(kIndexError, fmt::format("the index in {} has other columns than a bitmap index", folder.path.text()));
  Schema keys_only{{fields[0]}, {}};
  std::array ids = {fields[0].id, fields[1].id};
  RecordBatch rows = TRY(file.read_all({}, FileProjection::of(keys_only, ids, std::array{0, 1})));
  ArrayPtr values = std::exchange(rows.columns[0], sort_keys(rows.columns[0]));
  rows.schema = schema({field("", rows.columns[0]->type)});
  // If a value occurs twice, the later row counts.
  std::vector<uint32_t> order;
  Buffer sorted = TRY(sort_rows(rows, std::array{SortKey{0}}));
  for (uint32_t row : sorted.as<uint32_t>()) {
    if (!order.empty() && equal_rows(*rows.columns[0], order.back(), *rows.columns[0], row)) order.pop_back();
    order.push_back(row);
  }
  ArrayPtr keys = search_keys(TRY(take(*values, order)));
  return std::make_shared<const BitmapIndex>(type, folder, std::move(file), std::move(keys), std::move(order));
}

// Unnests a list column: one row per item, with the _rowid of its list.
class ItemsNode final : public MapNode {
 public:
  explicit ItemsNode(PlanNodePtr input) : MapNode(std::move(input)) {
    auto& fields = input_->schema()->fields;
    schema_ = platform::schema({fields[0]->with_type(fields[0]->type->item()->type), fields[1]});
  }
  std::string describe() const override { return "Items: " + schema_->fields[0]->name; }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [schema = schema_](RecordBatch batch) -> Result<RecordBatch> {
      ArrayPtr lists = trimmed(*TRY(without_hidden_items(*batch.columns[0])));
      const ArrayPtr& items = lists->children[0];
      std::vector<uint64_t> rows;
      rows.reserve(items->length);
      auto ids = batch.column<uint64_t>(1);
      auto repeat = [&](auto offsets) {
        for (size_t i = 0; i < ids.size(); ++i) rows.insert(rows.end(), offsets[i + 1] - offsets[i], ids[i]);
      };
      if (layout_of(*lists->type) == Layout::List32)
        repeat(lists->offsets<int32_t>());
      else
        repeat(lists->offsets<int64_t>());
      return RecordBatch{schema, rows.size(), {items, make_fixed(uint64(), std::move(rows))}};
    };
  }

 private:
  ArrowSchemaPtr schema_;
};

IndexedRows items_of(const IndexedRows& lists) {
  return {lists.num_rows, std::make_shared<const ItemsNode>(lists.rows), nullptr};
}

}  // namespace

Result<> build_bitmap(const IndexedRows& rows, const IndexParams&, const IndexFolder& into,
                      const TaskContext& context) {
  TypePtr type = indexed_type(rows.rows->schema()->fields[0]->type);
  if (!is_sortable(type)) return fail(kInvalidInput, "A scalar index can only be created on a non-nested field.");
  auto sorted = TRY(sort_for_index(rows.rows)->execute(context));
  return write_bitmaps(*sorted, type, into);
}

Result<IndexPtr> open_bitmap(const IndexFolder& folder) { return open_as("Bitmap", folder); }

Result<bool> rewrite_bitmap(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                            const TaskContext& context) {
  TypePtr type = static_cast<const BitmapIndex&>(*parts[0].index).type();
  ArrowSchemaPtr columns = schema({field("keys", sort_keys(make_nulls(type, 0))->type), field("row_ids", uint64())});
  std::vector<BatchStreamPtr> sorted;
  for (const IndexPart& part : parts)
    sorted.push_back(TRY(static_cast<const BitmapIndex&>(*part.index).remapped_rows(columns, part.moves)));
  if (added) sorted.push_back(TRY(sort_for_index(added->rows)->execute(context)));
  // Rewritten files always have a bitmap for null, even an empty one.
  TRY(write_bitmaps(*merge_sorted(columns, std::move(sorted), {SortKey{0}}), type, into, true));
  return true;
}

std::optional<IndexQuery> label_query(const Expression& condition, const DataType& column) {
  if (condition.kind != Expression::Kind::Call || condition.args.size() != 2) return std::nullopt;
  if (column.id != TypeId::List && column.id != TypeId::LargeList) return std::nullopt;
  if (condition.args[1]->kind != Expression::Kind::Literal || condition.args[1]->value->is_null(0)) return std::nullopt;
  ArrayPtr labels = condition.args[1]->value;
  IndexQuery query{.kind = IndexQuery::Kind::HasAny};
  if (condition.name == "array_has_all")
    query.kind = IndexQuery::Kind::HasAll;
  else if (condition.name != "array_has_any" && condition.name != "array_has")
    return std::nullopt;
  if (condition.name != "array_has") {
    if (labels->type->id != TypeId::List && labels->type->id != TypeId::LargeList) return std::nullopt;
    labels = trimmed(*labels)->children[0];
  }
  if (labels->length == 0 || labels->null_count() > 0 || *labels->type != *column.item()->type) return std::nullopt;
  query.values = std::move(labels);
  return query;
}

Result<> build_label_list(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                          const TaskContext& context) {
  const ArrowField& column = *rows.rows->schema()->fields[0];
  if (column.type->id != TypeId::List && column.type->id != TypeId::LargeList)
    return fail(kInvalidInput, fmt::format("LabelList index can only be created on List or LargeList type columns. "
                                           "Column '{}' has type {}",
                                           column.name, column.type->display()));
  return build_bitmap(items_of(rows), params, into, context);
}

Result<IndexPtr> open_label_list(const IndexFolder& folder) { return open_as("LabelList", folder); }

Result<bool> rewrite_label_list(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                                const TaskContext& context) {
  if (!added) return rewrite_bitmap(parts, nullptr, into, context);
  IndexedRows items = items_of(*added);
  return rewrite_bitmap(parts, &items, into, context);
}

}  // namespace tamber
