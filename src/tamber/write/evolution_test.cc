// Tables whose columns keep changing.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <nlohmann/json.hpp>
#include <random>

#include "platform/arrow/text.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/delete.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

using Json = nlohmann::json;

bool is_list(const DataType& type) { return type.id == TypeId::List || type.id == TypeId::LargeList; }

// A value with everything that its type asks for. A struct of nulls is as good as none.
Json filled(const DataType& type, const Json& value) {
  if (type.id == TypeId::Struct) {
    Json result = Json::object();
    for (const auto& member : type.fields)
      result[member->name] =
          filled(*member->type, value.is_object() && value.contains(member->name) ? value[member->name] : Json());
    return result;
  }
  if (!is_list(type) || value.is_null()) return value;
  Json result = Json::array();
  for (const Json& item : value) result.push_back(filled(*type.item()->type, item));
  return result;
}

class Evolution {
 public:
  explicit Evolution(uint32_t seed) : random_(seed) {}

  void run(int steps) {
    auto start = schema({field("id", int32(), false), field("a", random_type(2)), field("b", random_type(2))});
    auto stream = stream_of(start, {make_empty(start)});
    table_ = insert("memory:///evolution", *stream, {}).value();
    for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
      int kind = below(10);
      std::string what;
      if (kind < 3) what = append();
      if (kind == 3) what = drop();
      if (kind == 4) what = rename();
      if (kind == 5) what = add_column();
      if (kind == 6) what = remove();
      if (kind == 7) what = change();
      if (kind == 8) what = add_type();
      if (kind == 9) what = widen();
      log_ += fmt::format("{}: {}\n", step, what);
      compare();
    }
  }

 private:
  int below(int n) { return static_cast<int>(random_() % n); }
  std::string new_name() { return fmt::format("n{}", names_++); }

  TypePtr random_type(int depth) {
    int kind = below(depth ? 6 : 2);
    if (kind == 0) return int32();
    if (kind == 1) return utf8();
    std::vector<ArrowFieldPtr> members;
    for (int i = 1 + below(3); i; --i) members.push_back(field(new_name(), random_type(depth - 1)));
    TypePtr type = struct_type(std::move(members));
    if (kind < 4) return type;
    return kind == 4 ? list(item_field(type)) : large_list(item_field(type));
  }

  Json random_value(const DataType& type) {
    if (is_integer(type.id)) return below(4) ? Json(below(100)) : Json();
    if (is_text(type.id)) return below(4) ? Json(std::string(below(3), 'x')) : Json();
    if (type.id == TypeId::Struct) {
      if (!below(6)) return Json();
      Json result = Json::object();
      for (const auto& member : type.fields) result[member->name] = random_value(*member->type);
      return result;
    }
    if (!below(5)) return Json();
    Json result = Json::array();
    for (int i = below(4); i; --i) result.push_back(random_value(*type.item()->type));
    return result;
  }

  // Without some members, in another order.
  std::vector<ArrowFieldPtr> some_of(const std::vector<ArrowFieldPtr>& fields, bool empty_ok) {
    std::vector<ArrowFieldPtr> result;
    for (const auto& each : fields)
      if (!each->nullable || below(4)) result.push_back(each->with_type(less(each->type)));
    if (result.empty() && !empty_ok) result.push_back(fields[below(static_cast<int>(fields.size()))]);
    std::ranges::shuffle(result, random_);
    return result;
  }
  TypePtr less(const TypePtr& type) {
    if (type->id == TypeId::Struct) return struct_type(some_of(type->fields, false));
    if (!is_list(*type)) return type;
    auto item = type->item()->with_type(less(type->item()->type));
    return type->id == TypeId::List ? list(item) : large_list(item);
  }

  std::string append() {
    auto columns = schema(some_of(table_->schema()->to_arrow()->fields, false));
    Json rows = Json::array();
    for (int i = 1 + below(4); i; --i) {
      Json row = Json::object();
      for (const auto& each : columns->fields)
        row[each->name] = each->name == "id" ? Json(next_id_++) : random_value(*each->type);
      rows.push_back(row);
    }
    auto stream = stream_of(columns, {parse_batch(columns, rows.dump()).value()});
    take(insert(*table_, *stream, {.mode = WriteMode::Append}));
    for (auto& row : rows) rows_.push_back(row);
    return "append " + columns->display() + " " + rows.dump();
  }

  // A column, or a member below structs only.
  std::string random_path() {
    auto arrow = table_->schema()->to_arrow();
    const auto* fields = &arrow->fields;
    std::string path;
    for (bool top = true;; top = false) {
      if (top && fields->size() < 2) return "";
      auto& chosen =
          (*fields)[top ? 1 + below(static_cast<int>(fields->size()) - 1) : below(static_cast<int>(fields->size()))];
      path += (path.empty() ? "" : ".") + chosen->name;
      if (chosen->type->id != TypeId::Struct || below(2)) return path;
      fields = &chosen->type->fields;
    }
  }
  static std::pair<Json*, std::string> place(Json& row, const std::string& path) {
    Json* at = &row;
    std::string rest = path;
    for (size_t dot; (dot = rest.find('.')) != rest.npos; rest = rest.substr(dot + 1)) {
      std::string name = rest.substr(0, dot);
      if (!at->is_object() || !at->contains(name)) return {nullptr, ""};
      at = &(*at)[name];
    }
    if (!at->is_object() || !at->contains(rest)) return {nullptr, ""};
    return {at, rest};
  }

  std::string drop() {
    std::string path = random_path();
    if (path.empty()) return "";
    take(drop_columns(*table_, std::vector<std::string>{path}));
    for (auto& row : rows_)
      if (auto [at, name] = place(row, path); at) at->erase(name);
    return "drop " + path;
  }
  std::string rename() {
    std::string path = random_path(), name = new_name();
    if (path.empty()) return "";
    std::vector<ColumnChange> changes = {{.path = path, .new_name = name}};
    take(alter_columns(*table_, changes));
    for (auto& row : rows_)
      if (auto [at, old] = place(row, path); at) {
        Json value = (*at)[old];
        at->erase(old);
        (*at)[name] = value;
      }
    return "rename " + path + " to " + name;
  }
  std::string widen() {
    std::string path = random_path();
    const Field* column = path.empty() ? nullptr : table_->schema()->field(path);
    if (!column || is_nested(column->type_id())) return "";
    TypePtr type = is_text(column->type_id()) ? large_utf8() : int64();
    std::vector<ColumnChange> changes = {{.path = path, .type = type}};
    take(alter_columns(*table_, changes));
    return "widen " + path;
  }
  std::string add_column() {
    std::string name = new_name();
    bool nulls = below(2);
    std::vector<std::pair<std::string, std::string>> columns = {{name, nulls ? "CAST(NULL AS INT)" : "id * 2"}};
    take(add_columns(*table_, columns));
    if (!nulls)
      for (auto& row : rows_) row[name] = row["id"].get<int>() * 2;
    // Later rows may lack it.
    if (!nulls) {
      std::vector<ColumnChange> changes = {{.path = name, .nullable = true}};
      take(alter_columns(*table_, changes));
    }
    return "add " + name;
  }
  // The table begins again, with what it had and more.
  std::string add_type() {
    if (below(4)) return "";
    auto fields = table_->schema()->to_arrow()->fields;
    fields.push_back(field(new_name(), random_type(2)));
    auto columns = schema(fields);
    Json rows = Json::array();
    for (auto& row : rows_) {
      Json whole = filled(*struct_type(fields), row);
      rows.push_back(whole);
    }
    auto stream = stream_of(columns, {parse_batch(columns, rows.dump()).value()});
    take(insert(*table_, *stream, {.mode = WriteMode::Overwrite}));
    return "overwrite with " + columns->display();
  }
  std::string remove() {
    int rest = below(5);
    take(delete_rows(*table_, fmt::format("id % 5 = {}", rest)));
    std::erase_if(rows_, [&](const Json& row) { return row["id"].get<int>() % 5 == rest; });
    return fmt::format("delete {}", rest);
  }
  std::string change() {
    int rest = below(5);
    std::string name;
    auto arrow = table_->schema()->to_arrow();
    for (auto& each : arrow->fields)
      if (each->type->id == TypeId::Int32 && each->name != "id") name = each->name;
    if (name.empty()) return "";
    std::vector<std::pair<std::string, std::string>> values = {{name, "id + 1000"}};
    auto updated = update_rows(*table_, fmt::format("id % 5 = {}", rest), values);
    take(updated ? Result<Dataset>(updated->dataset) : std::unexpected(updated.error()));
    std::vector<Json> kept, moved;
    for (auto& row : rows_) {
      bool hit = row["id"].get<int>() % 5 == rest;
      if (hit) row[name] = row["id"].get<int>() + 1000;
      (hit ? moved : kept).push_back(row);
    }
    kept.insert(kept.end(), moved.begin(), moved.end());
    rows_ = std::move(kept);
    return fmt::format("update {} where {}", name, rest);
  }

  void take(const Result<Dataset>& next) {
    ASSERT_TRUE(next) << next.error().display() << "\n" << log_ << table_->schema()->display();
    table_ = *next;
  }

  void compare() {
    if (testing::Test::HasFailure()) return;
    auto arrow = table_->schema()->to_arrow();
    std::vector<std::optional<std::vector<std::string>>> reads = {std::nullopt};
    if (std::string path = random_path(); !path.empty()) reads.push_back({{"id", path}});
    for (auto& columns : reads) {
      auto stream = Scanner{.dataset = *table_, .columns = columns}.stream();
      ASSERT_TRUE(stream) << stream.error().display() << "\n" << log_;
      auto batches = collect(**stream);
      ASSERT_TRUE(batches) << batches.error().display() << "\n" << log_ << table_->schema()->display();
      auto type = struct_type((*stream)->schema()->fields);
      Json found = Json::parse(to_json(concat((*stream)->schema(), *batches).value()));
      Json wanted = Json::array(), got = Json::array();
      for (auto& row : rows_) {
        Json flat = row;  // members come as columns of their own
        if (columns)
          if (auto [at, name] = place(row, (*columns)[1]); at) flat[(*columns)[1]] = Json((*at)[name]);
        wanted.push_back(filled(*type, flat));
      }
      for (auto& row : found) got.push_back(filled(*type, row));
      ASSERT_EQ(got.dump(), wanted.dump()) << log_ << (columns ? (*columns)[1] : "");
    }
  }

  std::mt19937 random_;
  std::optional<Dataset> table_;
  std::vector<Json> rows_;
  std::string log_;
  int names_ = 0;
  int next_id_ = 0;
};

TEST(Tables, KeepTheirRowsThroughChangesOfColumns) {
  for (uint32_t seed = 0; seed < 12 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Evolution(seed).run(25);
  }
}

// Deleted rows get copies of the new values of a neighbour: together they may be longer than a list column can be.
TEST(Tables, TakeNewColumnsAfterAllButOneRowOfAFileWereDeleted) {
  constexpr int32_t kRows = 2200, kItems = 1'000'000;
  std::vector<int32_t> offsets(kRows + 1, kItems);
  offsets[0] = 0;
  BitmapBuilder flags;
  flags.append(kItems, true);
  auto type = list(item_field(boolean()));
  auto columns = schema({field("flags", type)});
  RecordBatch rows{
      columns,
      kRows,
      {make_list(type, kRows, Buffer::adopt(std::move(offsets)), make_boolean(std::move(flags).finish()))}};
  Dataset table = insert("memory:///table", *stream_of(columns, {rows}), {}).value();
  table = delete_rows(table, "array_length(flags) IS NULL OR array_length(flags) = 0").value();
  std::pair<std::string, std::string> copy{"copy", "flags"};
  auto changed = add_columns(table, {&copy, 1});
  ASSERT_TRUE(changed) << changed.error().display();
  EXPECT_LT(changed->manifest()->fragments->front().files.back().size.get().value(), 16 << 20);
}

}  // namespace
}  // namespace tamber
