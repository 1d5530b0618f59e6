// A small library of documents, which is searched by words, by meaning, and by both. Then its catalogue is changed, and
// an earlier version of it brought back.
//
//   cmake -S examples -B build/example -DCMAKE_BUILD_TYPE=Release
//   cmake --build build/example && build/example/documents
#include <cstdio>
#include <filesystem>

#include "tamberdb/tamber.h"

using namespace tamber::db;

// Stands in for a language model: says how much a text is about the kitchen, the sea and the sky. Texts about the same
// things get vectors that lie near each other.
class Topics final : public EmbeddingFunction {
 public:
  Result<TypePtr> output_data_type() const override { return fixed_size_list(item_field(float32()), 3); }

  Result<ArrayPtr> compute_embeddings(const ArrayPtr& texts) const override {
    std::vector<float> items;
    for (size_t row = 0; row < texts->length; ++row)
      for (const auto& words : {std::vector{"soup", "bread", "oven", "dinner"},
                                {"boat", "harbour", "fish", "waves"},
                                {"stars", "moon", "telescope", "night"}}) {
        float count = 0;
        for (std::string_view word : words) count += texts->text(row).contains(word) ? 1.f : 0.f;
        items.push_back(count);
      }
    return make_fixed_list(TRY(output_data_type()), texts->length, make_fixed(float32(), std::move(items)));
  }
};

Result<> show(const char* title, Table& table, SearchRequest request) {
  request.columns = {{"title"}};
  auto found = TRY(table.find(request));
  std::printf("%s:", title);
  const char* separator = " ";
  for (const RecordBatch& batch : found.batches)
    for (size_t row = 0; row < batch.num_rows; ++row, separator = ", ")
      std::printf("%s%s", separator, std::string(batch.columns[0]->text(row)).c_str());
  std::printf("\n");
  return {};
}

Result<> run(const std::string& folder) {
  auto database = TRY(Database::connect(folder));
  database->embedding_functions().add("topics", std::make_shared<Topics>());

  // The vectors are computed as rows come in, in a column "text_embedding".
  auto columns = schema({field("id", int32()), field("title", utf8()), field("text", utf8())});
  auto rows = TRY(parse_batch(columns, R"([
    {"id": 1, "title": "Onion soup",      "text": "Slice the onions, and serve the soup with bread from the oven."},
    {"id": 2, "title": "Small boats",     "text": "Leave the harbour before noon, while the waves are low."},
    {"id": 3, "title": "Evening sky",     "text": "On a clear night the moon hides most stars."},
    {"id": 4, "title": "The fisherman",   "text": "He sold fish at the harbour, and made soup of the rest. Good soup!"},
    {"id": 5, "title": "First telescope", "text": "A telescope of this size shows mountains on the moon."}
  ])"));
  auto documents = TRY(
      database->create_table("documents", std::move(rows), {.embeddings = {{.source = "text", .function = "topics"}}}));
  TRY(documents->create_index({.column = "text", .index = FtsIndex{}}));

  FtsQuery soup{MatchQuery{.terms = "soup"}};
  TRY(show("About soup", *documents, {.text_query = soup}));
  TRY(show("Like a night of moon and stars", *documents, {.limit = 2, .text_to_embed = "a night of moon and stars"}));
  TRY(show("About soup, and like a day at the harbour", *documents,
           {.limit = 2, .text_to_embed = "a day at the harbour", .text_query = soup}));

  // Every change makes a version. A tag gives one a name, and keeps it when old ones are removed.
  TRY(TRY(documents->tags()).create("complete", TRY(documents->version())));
  TRY(documents->update("id = 4", {{"title", "upper(title)"}}));
  auto deleted = TRY(documents->delete_rows("text LIKE '%moon%'"));
  std::printf("Version %d has lost %d documents\n", static_cast<int>(deleted.version),
              static_cast<int>(deleted.deleted_rows));
  TRY(show("All", *documents, {}));

  TRY(documents->checkout("complete"));
  TRY(documents->restore());
  TRY(documents->optimize());
  TRY(show("All again", *documents, {}));
  return {};
}

int main() {
  // Only for this run: it is removed before and after, with all that is in it.
  auto folder = std::filesystem::temp_directory_path() / "tamber-documents";
  std::filesystem::remove_all(folder);
  auto done = run(folder);
  std::filesystem::remove_all(folder);
  if (!done) std::fprintf(stderr, "%s\n", done.error().display().c_str());
  return done ? 0 : 1;
}
