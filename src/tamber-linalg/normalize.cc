#include "tamber-linalg/normalize.h"

#include <algorithm>
#include <cmath>

#include "platform/arrow/float16.h"
#include "platform/arrow/list.h"

namespace tamber {
namespace {

template <class T>
T square(T x) {
  return x * x;
}
// Rounds to Float16, like everything that is stored of such vectors.
float square(Float16 x) {
  auto wide = static_cast<float>(x);
  return static_cast<float>(Float16(wide * wide));
}

template <class T>
void scale(const T* vector, size_t dimension, T sum, T* to) {
  T length = std::sqrt(sum);
  for (size_t i = 0; i < dimension; ++i) to[i] = vector[i] / length;
}

void scale(const Float16* vector, size_t dimension, float sum, Float16* to) {
  auto length = static_cast<float>(Float16(std::sqrt(static_cast<float>(Float16(sum)))));
  if (length == 0 || !std::isfinite(length)) {
    // Float16 can't hold the squares of items from 256 on, nor of tiny ones: use float32.
    sum = 0;
    for (size_t i = 0; i < dimension; ++i) sum += static_cast<float>(vector[i]) * static_cast<float>(vector[i]);
    length = std::sqrt(sum);
  }
  for (size_t i = 0; i < dimension; ++i) to[i] = Float16(static_cast<float>(vector[i]) / length);
}

// Squares must be added in the order of the items. Summing several vectors side by side hides the latency of the
// additions.
template <class T>
ArrayPtr normalize(const Array& items, size_t dimension) {
  constexpr size_t kSide = 8;
  const T* from = items.as<T>().data();
  MutableBuffer scaled(items.length * sizeof(T));
  T* to = scaled.as<T>();
  size_t count = items.length / dimension;
  for (size_t row = 0; row < count; row += kSide) {
    decltype(square(T())) sums[kSide] = {};
    size_t side = std::min(kSide, count - row);
    const T* vectors = from + row * dimension;
    if (side == kSide) {
      for (size_t i = 0; i < dimension; ++i)
#pragma GCC unroll 8
        for (size_t j = 0; j < kSide; ++j) sums[j] += square(vectors[j * dimension + i]);
    } else {
      for (size_t j = 0; j < side; ++j)
        for (size_t i = 0; i < dimension; ++i) sums[j] += square(vectors[j * dimension + i]);
    }
    for (size_t j = 0; j < side; ++j) scale(vectors + j * dimension, dimension, sums[j], to + (row + j) * dimension);
  }
  return make_fixed(items.type, items.length, std::move(scaled).freeze());
}

Result<ArrayPtr> normalize(const Array& items, size_t dimension) {
  if (items.length == 0) return make_fixed(items.type, 0, Buffer());
  switch (items.type->id) {
    case TypeId::Float16: return normalize<Float16>(items, dimension);
    case TypeId::Float32: return normalize<float>(items, dimension);
    case TypeId::Float64: return normalize<double>(items, dimension);
    default: return fail(kArrowSchema, "Normalize only supports float array, got: " + items.type->display());
  }
}

}  // namespace

Result<ArrayPtr> normalize_vectors(const Array& vectors) {
  const Array& items = *vectors.children[0];
  return make_vectors(TRY(normalize(items, vectors.type->size)), vectors.type->size);
}

Result<ArrayPtr> normalize_vector(const Array& items) { return normalize(items, items.length); }

}  // namespace tamber
