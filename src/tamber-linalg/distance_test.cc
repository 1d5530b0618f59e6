/*
 * Checks distances and scaling against results worked out independently. For QueryVector, scalar
 * loops repeat the additions in the same order, and since float addition isn't associative, the
 * results must match to the last bit; bit counts are compared with a plain popcount. ColumnQuery,
 * vector_type and the normalizing functions are tested on small types and arrays, many of them
 * parsed from JSON text, with nulls, empty lists and refused types among them. Random input has
 * fixed seeds, so a failure repeats.
 */
#include "tamber-linalg/distance.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "platform/arrow/float16.h"
#include "platform/arrow/text.h"
#include "tamber-linalg/column_query.h"
#include "tamber-linalg/normalize.h"
#include "tamber-linalg/vector_column.h"

namespace tamber {
namespace {

// -- Distances again, one addition after the other --------------------------------------------------------------------

// Reference order of additions: term i goes to lane i % width; lanes are added from left to right, and the terms of an
// incomplete row separately.
template <class Number>
Number add_lanes(size_t count, size_t width, const auto& term) {
  // For 17 terms and width 8, whole is 16: each lane gets two terms, and term 16 goes to rest.
  // With fewer terms than lanes, whole is 0 and rest alone holds the sum.
  std::vector<Number> lanes(width);
  size_t whole = count / width * width;
  for (size_t i = 0; i < whole; ++i) lanes[i % width] += term(i);
  Number total = 0, rest = 0;
  for (Number lane : lanes) total += lane;
  for (size_t i = whole; i < count; ++i) rest += term(i);
  return rest + total;
}

// The parentheses are part of the result: lanes are added four apart, then two apart, then
// neighbours. Another grouping may round differently.
float add_eight(const std::array<float, 8>& v) {
  return ((v[0] + v[4]) + (v[2] + v[6])) + ((v[1] + v[5]) + (v[3] + v[7]));
}

// Blocks of 64 items are taken as eight groups of eight, and even and odd groups have their own
// lanes. Whole groups after the last block go to middle, and single items to rest. 100 items make
// one block, four groups and four single items.
float plain_dot(const std::vector<float>& x, const std::vector<float>& y) {
  std::array<float, 8> even = {}, odd = {}, middle = {};
  size_t i = 0;
  for (; i + 64 <= x.size(); i += 64)
    for (size_t lane = 0; lane < 8; ++lane) {
      auto p = [&](size_t group) { return x[i + group * 8 + lane] * y[i + group * 8 + lane]; };
      even[lane] += (p(0) + p(2)) + (p(4) + p(6));
      odd[lane] += (p(1) + p(3)) + (p(5) + p(7));
    }
  for (; i + 8 <= x.size(); i += 8)
    for (size_t lane = 0; lane < 8; ++lane) middle[lane] += x[i + lane] * y[i + lane];
  float rest = 0;
  for (; i < x.size(); ++i) rest += x[i] * y[i];
  for (size_t lane = 0; lane < 8; ++lane) even[lane] += odd[lane];
  return rest + (add_eight(even) + add_eight(middle));
}

float plain_cosine(const std::vector<float>& x, float norm, const std::vector<float>& y) {
  std::array<float, 8> xy[3] = {}, yy[3] = {};
  // Groups of eight alternate between accumulators 0 and 1 while they come in pairs; a group
  // without a partner goes to 2. For 31 items, blocks is 2 and end is 24: groups 0 and 1 are
  // paired, group 2 stands alone, and seven items are left.
  size_t blocks = x.size() / 16 * 2, end = x.size() / 8 * 8;
  for (size_t i = 0; i < end; ++i) {
    size_t to = i / 8 < blocks ? i / 8 % 2 : 2;
    // fma rounds once for product and sum together, so a separate multiplication and addition
    // could give another result.
    xy[to][i % 8] = std::fma(x[i], y[i], xy[to][i % 8]);
    yy[to][i % 8] = std::fma(y[i], y[i], yy[to][i % 8]);
  }
  float rest_xy = 0, rest_yy = 0;
  for (size_t i = end; i < x.size(); ++i) {
    rest_xy += x[i] * y[i];
    rest_yy += y[i] * y[i];
  }
  for (size_t lane = 0; lane < 8; ++lane) {
    xy[0][lane] += xy[1][lane];
    yy[0][lane] += yy[1][lane];
  }
  // The root is squared again below. In float that needn't give back the same number, so leaving
  // out both steps could change the last bit.
  rest_yy = std::sqrt(rest_yy);
  float length = rest_yy * rest_yy + (add_eight(yy[0]) + add_eight(yy[2]));
  // norm is the length of x. Dividing twice rounds twice, which can differ from one division by
  // the product.
  return 1 - (rest_xy + (add_eight(xy[0]) + add_eight(xy[2]))) / norm / std::sqrt(length);
}

// The shorter order for 8 and 16 items.
float plain_short(const std::vector<float>& x, const auto& term) {
  // Holds for 8 or 16 items only. With 16, items i and i + 8 are added before the lanes are
  // reduced, whereas add_lanes with width 16 adds them from left to right.
  std::array<float, 8> lanes;
  for (size_t i = 0; i < 8; ++i) lanes[i] = x.size() == 8 ? term(i) : term(i) + term(i + 8);
  return add_eight(lanes);
}

// Number is the type that is computed with, and element the stored one: int8 and float16 both
// arrive here as float, and only element tells that products of float16 use 32 lanes. Sums in
// double are narrowed to float before the final division.
template <class Number>
float plain_distance(DistanceType type, TypeId element, SummationOrder sums, const std::vector<Number>& x,
                     const std::vector<Number>& y) {
  size_t n = x.size();
  auto squared = [&](size_t i) { return (x[i] - y[i]) * (x[i] - y[i]); };
  auto xy = [&](size_t i) { return x[i] * y[i]; };
  auto xx = [&](size_t i) { return x[i] * x[i]; };
  auto yy = [&](size_t i) { return y[i] * y[i]; };
  if constexpr (std::is_same_v<Number, double>) {
    if (type == DistanceType::L2) return static_cast<float>(add_lanes<double>(n, 8, squared));
    auto dot = static_cast<float>(add_lanes<double>(n, 8, xy));
    if (type == DistanceType::Dot) return 1 - dot;
    auto norm = static_cast<float>(std::sqrt(add_lanes<double>(n, 8, xx)));
    return 1 - dot / (std::sqrt(static_cast<float>(add_lanes<double>(n, 8, yy))) * norm);
  } else {
    // The short order needs three things: an element other than float16, SummationOrder::Rows, and
    // 8 or 16 items. Dot doesn't use it even then.
    bool half = element == TypeId::Float16, is_short = !half && sums == SummationOrder::Rows && (n == 8 || n == 16);
    float norm = std::sqrt(add_lanes<float>(n, half ? 32 : 16, xx));
    switch (type) {
      case DistanceType::L2: return is_short ? plain_short(x, squared) : add_lanes<float>(n, 16, squared);
      case DistanceType::Dot: return 1 - (half ? add_lanes<float>(n, 32, xy) : plain_dot(x, y));
      default:
        if (half) return 1 - add_lanes<float>(n, 32, xy) / (norm * std::sqrt(add_lanes<float>(n, 32, yy)));
        if (is_short) return 1 - plain_short(x, xy) / norm / std::sqrt(plain_short(x, yy));
        return plain_cosine(x, norm, y);
    }
  }
}

// Random items as the type stores them, and as they are computed with.
template <class Element, class Number>
void compare_all(TypePtr type) {
  std::mt19937 random(7);
  auto next = [&] {
    if constexpr (std::is_same_v<Element, int8_t>)
      return static_cast<int8_t>(random());
    else
      return static_cast<Element>(std::normal_distribution<float>()(random));
  };
  constexpr size_t kRows = 11;
  // Sizes lie on and beside multiples of 8, 16, 32 and 64, so that several kinds of remainder
  // occur: 70 leaves six items after a block of 64, and 72 a whole group of eight.
  for (size_t dimension : {1, 5, 7, 8, 9, 15, 16, 17, 24, 31, 32, 33, 63, 64, 70, 72, 100, 128, 200}) {
    std::vector<Element> items(dimension * (kRows + 1));
    for (auto& item : items) item = next();
    auto vector = [&](size_t i) {
      return std::vector<Number>(items.begin() + i * dimension, items.begin() + (i + 1) * dimension);
    };
    auto column = make_fixed(type, items);
    for (auto distance : {DistanceType::L2, DistanceType::Cosine, DistanceType::Dot})
      for (auto sums : {SummationOrder::Rows, SummationOrder::Pairs}) {
        auto query = QueryVector::make(distance, *column->slice(0, dimension), sums).value();
        float distances[kRows];
        query.distances(items.data() + dimension, kRows, distances);
        for (size_t i = 0; i < kRows; ++i)
          ASSERT_EQ(distances[i], plain_distance(distance, type->id, sums, vector(0), vector(i + 1)))
              << to_text(distance) << " of " << dimension << " " << type->display() << ", row " << i;
      }
  }
}

TEST(Distance, AddsInTheOrderThatIsPromised) {
  compare_all<float, float>(float32());
  compare_all<double, double>(float64());
  compare_all<Float16, float>(float16());
  compare_all<int8_t, float>(int8());
}

TEST(Distance, CountsBits) {
  std::vector<uint8_t> items(67 * 4);
  std::mt19937 random(1);
  for (auto& item : items) item = static_cast<uint8_t>(random());
  for (size_t size : {1, 8, 16, 65, 67}) {
    auto query = QueryVector::make(DistanceType::Hamming, *make_fixed(uint8(), items)->slice(0, size)).value();
    float distances[3];
    query.distances(items.data() + size, 3, distances);
    for (size_t row = 0; row < 3; ++row) {
      int bits = 0;
      // The cast is needed: ^ yields an int, and std::popcount takes unsigned types only.
      for (size_t i = 0; i < size; ++i) bits += std::popcount(uint8_t(items[i] ^ items[(row + 1) * size + i]));
      EXPECT_EQ(distances[row], bits);
    }
  }
}

TEST(Distance, KnowsItsNames) {
  for (auto [text, type] : {std::pair("L2", DistanceType::L2),
                            {"Euclidean", DistanceType::L2},
                            {"cosine", DistanceType::Cosine},
                            {"DOT", DistanceType::Dot},
                            {"hamming", DistanceType::Hamming}})
    EXPECT_EQ(parse_distance_type(text).value(), type);
  for (std::string text : {"", " l2", "Manhattan"})
    EXPECT_EQ(parse_distance_type(text).error().display(),
              "Invalid argument error: Metric type '" + text + "' is not supported");
}

TEST(Distance, RefusesWhatItCannotCompare) {
  struct Case {
    DistanceType type;
    TypePtr item;
    const char* error;
  };
  // The kind of error and its wording depend on the distance type: L2 gives a compute error, and
  // the message for Cosine has no colon before the item type.
  for (const auto& [type, item, error] :
       {Case{DistanceType::L2, uint8(), "Compute error: Unsupported data type: UInt8"},
        {DistanceType::Dot, uint8(), "Invalid argument error: Unsupported data type: UInt8"},
        {DistanceType::Cosine, uint8(), "Invalid argument error: Unsupported data type UInt8"},
        {DistanceType::Hamming, float32(), "Invalid argument error: Unsupported data type: Float32"},
        {DistanceType::L2, utf8(), "Compute error: Unsupported data type: Utf8"}})
    EXPECT_EQ(QueryVector::make(type, *make_nulls(item, 4)).error().display(), error);
  EXPECT_FALSE(QueryVector::make(DistanceType::L2, *make_nulls(float32(), 0)));
}

// -- Columns ----------------------------------------------------------------------------------------------------------

TypePtr vectors(TypePtr item, int32_t dimension) { return fixed_size_list(item_field(std::move(item)), dimension); }

// The key is parsed as a flat array of the column's item type, even if it holds several vectors.
// query.distances() fills result and returns which rows have a distance; both must be complete
// before they are moved into the array that is printed.
std::string distances(DistanceType type, const TypePtr& column, std::string_view rows, std::string_view key) {
  auto item = vector_type(column).value().item;
  auto query = ColumnQuery::make(type, column, *parse_array(item, key).value()).value();
  auto array = parse_array(column, rows).value();
  std::vector<float> result(array->length);
  Bitmap valid = query.distances(*array, result.data());
  return to_json(*make_fixed(float32(), std::move(result), std::move(valid)));
}

TEST(ColumnQuery, GivesEachRowADistance) {
  EXPECT_EQ(distances(DistanceType::L2, vectors(float32(), 2), "[[1, 2], null, [4, 6]]", "[1, 2]"), "[0.0,null,25.0]");
  EXPECT_EQ(distances(DistanceType::Hamming, vectors(uint8(), 2), "[[0, 255], null, [7, 0]]", "[0, 0]"),
            "[8.0,null,3.0]");
  // Each query vector matches its nearest one in the list (MaxSim). Empty lists have no distance.
  auto lists = [](TypePtr item) { return list(item_field(vectors(std::move(item), 2))); };
  // The distance is 1 minus the sum of the best products. In the last row, [3, 1] gives 3 for each
  // of the two query vectors, so 1 - 6 = -5.
  EXPECT_EQ(distances(DistanceType::Dot, lists(float32()), "[[[1, 0]], null, [], [[0, 0], [3, 1]]]", "[1, 0, 1, 0]"),
            "[-1.0,null,null,-5.0]");
  EXPECT_EQ(distances(DistanceType::Dot, lists(float32()), "[[null, [-1, 0]], [null]]", "[1, 0]"), "[2.0,null]");
  EXPECT_EQ(distances(DistanceType::L2, lists(float64()), "[[[1, 1], [5, 5]]]", "[1, 1, 5, 4]"), "[0.0]");
  EXPECT_EQ(distances(DistanceType::Cosine, lists(float32()), "[[[0, 0], [2, 0]]]", "[1, 0]"), "[0.0]");
  // Hamming adds the bits: each query vector differs from its nearest one by 1 bit, so 1 + 1 = 2.
  EXPECT_EQ(distances(DistanceType::Hamming, lists(uint8()), "[[[0, 1], [255, 0]]]", "[0, 0, 255, 1]"), "[2.0]");
}

TEST(ColumnQuery, RefusesQueriesThatDoNotFit) {
  auto refuses = [](const TypePtr& column, const TypePtr& item, std::string_view key) {
    return !ColumnQuery::make(DistanceType::L2, column, *parse_array(item, key).value());
  };
  // For a plain column the key must be exactly one vector of the column's item type; two vectors
  // of two items are refused.
  EXPECT_TRUE(refuses(vectors(float32(), 2), float32(), "[1]"));
  EXPECT_TRUE(refuses(vectors(float32(), 2), float32(), "[1, 2, 3, 4]"));
  EXPECT_TRUE(refuses(vectors(float32(), 2), float64(), "[1, 2]"));
  // For lists it may be several vectors, but whole ones, and at least one.
  EXPECT_TRUE(refuses(list(item_field(vectors(float32(), 2))), float32(), "[1, 2, 3]"));
  EXPECT_TRUE(refuses(list(item_field(vectors(float32(), 2))), float32(), "[]"));
}

TEST(VectorColumn, IsToldByItsType) {
  auto inner = vectors(float16(), 64);
  auto table =
      Schema::from_arrow(ArrowSchema{{field("plain", vectors(float32(), 128)), field("many", list(item_field(inner))),
                                      field("meta", struct_type({field("v", vectors(int8(), 16))})),
                                      field("numbers", vectors(int32(), 8)), field("list", list(item_field(float32()))),
                                      field("text", utf8())}})
          .value();
  EXPECT_EQ(vector_type(table, "plain").value().dimension, 128);
  EXPECT_EQ(vector_type(table, "meta.v").value().item->id, TypeId::Int8);
  auto many = vector_type(table, "many").value();
  EXPECT_TRUE(many.in_lists && *many.item == *float16() && many.dimension == 64);
  EXPECT_EQ(vector_dimension(*vectors(int32(), 8)), 8);
  for (auto [column, error] :
       {std::pair("numbers", "vector element is not expected type (Float16/Float32/Float64 or UInt8): Int32"),
        {"list", "Data type is not a vector (FixedSizeListArray or List<FixedSizeListArray>), but Float32"},
        {"text", "Data type is not a vector (FixedSizeListArray or List<FixedSizeListArray>), but Utf8"}})
    EXPECT_EQ(vector_type(table, column).error().message(), error);
  // A missing column, a missing child and a child of something that isn't a struct give the same
  // message.
  for (const char* column : {"none", "meta.none", "plain.v"})
    EXPECT_EQ(vector_type(table, column).error().message(),
              std::string("column ") + column + " does not exist in schema " + table.display());
  EXPECT_FALSE(vector_type(vectors(float32(), 0)));
}

// -- Scaling ----------------------------------------------------------------------------------------------------------

TEST(Normalize, ScalesToLengthOne) {
  // Ten vectors: some are summed side by side, the rest one by one.
  for (const auto& item : {float32(), float64(), float16()}) {
    std::string rows = "[[3, 4], null, [0, 0], [0, -2]";
    for (int i = 0; i < 6; ++i) rows += ", [0, 5]";
    auto scaled = normalize_vectors(*parse_array(vectors(item, 2), rows + "]").value()).value();
    EXPECT_EQ(*scaled->type, *vectors(item, 2));
    // The null row comes out without a validity bitmap. What it and the zero row contain is not
    // compared: the checks below look at row 0 and at rows 3 to 9.
    EXPECT_FALSE(scaled->validity.present());
    auto expected = parse_array(item, "[0.6, 0.8]").value();
    EXPECT_TRUE(equal(*scaled->children[0]->slice(0, 2), *expected)) << to_json(*scaled);
    EXPECT_EQ(to_json(*scaled->slice(3, 7)),
              "[[0.0,-1.0],[0.0,1.0],[0.0,1.0],[0.0,1.0],[0.0,1.0],[0.0,1.0],[0.0,1.0]]");
  }
  EXPECT_EQ(normalize_vector(*make_nulls(int8(), 2)).error().display(),
            "Schema error: Normalize only supports float array, got: Int8");
  EXPECT_EQ(normalize_vector(*make_nulls(float32(), 0)).value()->length, 0);
}

TEST(Normalize, KeepsTheDirectionOfLongAndShortHalfVectors) {
  // The squares of 3000 and 4000 add up to 25,000,000, beyond the float16 maximum of 65504, and
  // those of the small pair vanish below its smallest step, 2^-24. So the length can't be computed
  // in float16 itself.
  for (std::string text : {"[3000, 4000]", "[0.00003, 0.00004]"}) {
    auto scaled = normalize_vector(*parse_array(float16(), text).value()).value();
    EXPECT_NEAR(static_cast<float>(scaled->as<Float16>()[0]), 0.6, 0.002);
    EXPECT_NEAR(static_cast<float>(scaled->as<Float16>()[1]), 0.8, 0.002);
  }
}

}  // namespace
}  // namespace tamber
