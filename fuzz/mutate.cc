/*
 * Damages one stored object per call, often in a way that lets a reader get deep into it. mutate()
 * chooses by a coin flip and by the path: raw byte changes, or a parse of the protobuf message
 * inside, a walk by reflection to one field, and a new serialization. Helpers for manifests and
 * data files rebuild the framing around the changed message; those for Arrow files overwrite
 * numbers in place. The input may carry damage from an earlier call, so the helpers check sizes
 * and leave alone what they can't interpret.
 */
#include "fuzz/mutate.h"

#include <google/protobuf/message.h>

#include <cstring>

#include "platform/arrow/ipc_generated.h"
#include "tamber-core/row_ids.pb.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"
#include "tamber-table/reuse.pb.h"
#include "tamber-table/table.pb.h"
#include "tamber-table/transaction.pb.h"

namespace tamber::fuzz {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;

// Edges of integer types and of size arithmetic: 2^61 times 8, for example, wraps to 0 in 64 bits.
// Narrower targets keep only the low bits.
constexpr uint64_t kNumbers[] = {0,          1,          2,          8,         63,           64,          255,
                                 65'535,     1 << 20,    INT32_MAX,  1u << 31,  UINT32_MAX,   1ull << 32,  1ull << 40,
                                 1ull << 61, 1ull << 62, 1ull << 63, INT64_MAX, uint64_t(-2), uint64_t(-1)};

size_t below(size_t bound, Random& random) { return bound ? random() % bound : 0; }

// Adding and subtracting one take a quarter of the draws each, and wrap around: 0 becomes 2^64 -
// 1.
uint64_t other_number(uint64_t number, Random& random) {
  switch (random() % 4) {
    case 0: return number + 1;
    case 1: return number - 1;
    default: return kNumbers[random() % std::size(kNumbers)];
  }
}

void change_bytes(std::string& bytes, const std::string& other, Random& random) {
  if (bytes.empty()) return;
  // `length` is less than both the rest of the bytes and a power of two up to 2048, so the range
  // stays inside. With 100 bytes and at = 90, it is 0 to 9.
  size_t at = below(bytes.size(), random),
         length = below(std::min<size_t>(bytes.size() - at, 1 << random() % 12), random);
  switch (random() % 8) {
    case 0: bytes[at] ^= static_cast<char>(1 << random() % 8); break;
    case 1: bytes[at] = static_cast<char>(random()); break;
    case 2: bytes.resize(random() % 2 ? at : bytes.size() - length); break;
    case 3: bytes.erase(at, length); break;
    case 4: bytes.insert(at, bytes.substr(below(bytes.size(), random), length)); break;
    // Goes on with `other` from the same offset. substr() throws for a start beyond the end, hence
    // the minimum; a shorter `other` only cuts the bytes at `at`.
    case 5: bytes = bytes.substr(0, at) + other.substr(std::min(at, other.size())); break;
    default: {  // numbers are usually aligned
      size_t width = size_t(1) << random() % 4;
      at -= at % width;
      if (at + width > bytes.size()) return;
      // Must start as zero, because only `width` bytes are read. Only as many are written back, so
      // 255 + 1 in one byte is stored as 0.
      uint64_t number = 0;
      std::memcpy(&number, bytes.data() + at, width);
      number = other_number(number, random);
      std::memcpy(bytes.data() + at, &number, width);
    }
  }
}

// Replaces a number by arrays nested deeper than recursion can follow.
void deepen_json(std::string& text, Random& random) {
  // The search starts anywhere, so it can hit a number in its middle: from the 2 of 123, only 23
  // is replaced.
  size_t at = text.find_first_of("0123456789", below(text.size(), random));
  if (at == text.npos) return;
  constexpr size_t kLevels = 100'000;
  size_t end = text.find_first_not_of("0123456789", at);
  text.replace(at, std::min(end, text.size()) - at, std::string(kLevels, '[') + std::string(kLevels, ']'));
}

void change_message(Message& message, Random& random);

template <class T>
std::string changed(std::string_view bytes, Random& random) {
  // Bytes that don't parse as a T come back unchanged, so callers may try a type that doesn't fit.
  T message;
  if (!message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) return std::string(bytes);
  change_message(message, random);
  return message.SerializeAsString();
}

// The description of a page is a protobuf message inside another one: its bytes, and the name of its type.
std::string changed_typed(const std::string& bytes, Random& random) {
  file::TypedMessage typed;
  if (!typed.ParseFromString(bytes)) return bytes;
  bool is_layout = typed.type_url().ends_with("PageLayout");
  typed.set_value(is_layout ? changed<encodings::PageLayout>(typed.value(), random)
                            : changed<encodings::ArrayEncoding>(typed.value(), random));
  return typed.SerializeAsString();
}

// A repeated field must have an element, since one is read, swapped or removed. change_message()
// ensures this: it passes repeated fields only from ListFields(), which omits empty ones.
void change_field(Message& message, const FieldDescriptor* field, Random& random) {
  const auto* access = message.GetReflection();
  int count = field->is_repeated() ? access->FieldSize(message, field) : 1;
  int at = static_cast<int>(below(count, random));
  if (field->is_repeated() && random() % 8 == 0) {
    if (random() % 2 && count > 1) return access->SwapElements(&message, field, at, 0);
    return access->RemoveLast(&message, field);
  }
  // Changes the field, or one element if it is repeated.
  auto set = [&](auto get, auto set_one, auto get_repeated, auto set_repeated, auto change) {
    if (field->is_repeated())
      (access->*set_repeated)(&message, field, at, change((access->*get_repeated)(message, field, at)));
    else
      (access->*set_one)(&message, field, change((access->*get)(message, field)));
  };
  // Computes in 64 unsigned bits and casts back: -1 plus one is 0, and 2^32 becomes 0 in a 32-bit
  // field.
  auto number = [&](auto value) {
    return static_cast<decltype(value)>(other_number(static_cast<uint64_t>(value), random));
  };
  using Reflection = google::protobuf::Reflection;
  switch (field->cpp_type()) {
    case FieldDescriptor::CPPTYPE_INT32:
      return set(&Reflection::GetInt32, &Reflection::SetInt32, &Reflection::GetRepeatedInt32,
                 &Reflection::SetRepeatedInt32, number);
    case FieldDescriptor::CPPTYPE_INT64:
      return set(&Reflection::GetInt64, &Reflection::SetInt64, &Reflection::GetRepeatedInt64,
                 &Reflection::SetRepeatedInt64, number);
    case FieldDescriptor::CPPTYPE_UINT32:
      return set(&Reflection::GetUInt32, &Reflection::SetUInt32, &Reflection::GetRepeatedUInt32,
                 &Reflection::SetRepeatedUInt32, number);
    case FieldDescriptor::CPPTYPE_UINT64:
      return set(&Reflection::GetUInt64, &Reflection::SetUInt64, &Reflection::GetRepeatedUInt64,
                 &Reflection::SetRepeatedUInt64, number);
    case FieldDescriptor::CPPTYPE_ENUM:
      return set(&Reflection::GetEnumValue, &Reflection::SetEnumValue, &Reflection::GetRepeatedEnumValue,
                 &Reflection::SetRepeatedEnumValue, [&](int value) { return value ^ static_cast<int>(random() % 4); });
    case FieldDescriptor::CPPTYPE_STRING: {
      auto change = [&](std::string text) {
        if (field->containing_type() == file::Encoding::Direct::descriptor()) return changed_typed(text, random);
        if (field->name() == "inline_row_ids" && random() % 2) return changed<ids::RowIdSequence>(text, random);
        // The type name of the Any isn't consulted; a value of another type that fails to parse
        // stays as it is. The other half of the draws goes on to the raw changes below.
        if (field->full_name() == "google.protobuf.Any.value" && random() % 2)
          return changed<table::FragmentReuseIndexDetails>(text, random);
        text.starts_with('{') && random() % 2 ? deepen_json(text, random) : change_bytes(text, "", random);
        return text;
      };
      return set(&Reflection::GetString, &Reflection::SetString, &Reflection::GetRepeatedString,
                 &Reflection::SetRepeatedString, change);
    }
    // MutableMessage() creates an unset message, so the walk can also build nested messages that
    // the input didn't have.
    case FieldDescriptor::CPPTYPE_MESSAGE:
      return change_message(field->is_repeated() ? *access->MutableRepeatedMessage(&message, field, at)
                                                 : *access->MutableMessage(&message, field),
                            random);
    default: return;
  }
}

void change_message(Message& message, Random& random) {
  const auto* access = message.GetReflection();
  std::vector<const FieldDescriptor*> fields;
  access->ListFields(message, &fields);
  if (random() % 16 == 0 || fields.empty()) {  // sets a missing field, or appends an element
    const auto* type = message.GetDescriptor();
    if (type->field_count() == 0) return;
    // Drawn from the whole type, so the field may be set already. Setting a member of a oneof
    // clears the member that was set before.
    const FieldDescriptor* field = type->field(static_cast<int>(below(type->field_count(), random)));
    if (!field->is_repeated()) return change_field(message, field, random);
    if (field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE) access->AddMessage(&message, field);
    return;
  }
  const FieldDescriptor* field = fields[below(fields.size(), random)];
  random() % 16 ? change_field(message, field, random) : access->ClearField(&message, field);
}

// Clips a range that may come from damaged input: 20 bytes at 90 of 100 give 10, and a start
// beyond the end gives none, where substr() would throw. The result points into `bytes`.
std::string_view part(std::string_view bytes, uint64_t position, uint64_t size) {
  return position <= bytes.size() ? bytes.substr(position, size) : std::string_view();
}

// Moves the place of a record batch in the footer of an Arrow file, or replaces it by that of another batch.
void change_arrow_blocks(std::string& file, Random& random) {
  int32_t length = 0;
  if (file.size() < 10) return;
  // An Arrow file ends with its footer, the footer's length in 4 bytes and 6 magic bytes, hence
  // 10.
  std::memcpy(&length, file.data() + file.size() - 10, sizeof length);
  if (length <= 0 || static_cast<size_t>(length) > file.size() - 10) return;
  const auto* footer = reinterpret_cast<const uint8_t*>(file.data()) + file.size() - 10 - length;
  // The accessors below follow offsets without checking them, so a damaged footer has to be turned
  // away here.
  if (!flatbuffers::Verifier(footer, length).VerifyBuffer<platform::ipc::Footer>(nullptr)) return;
  const auto* blocks = flatbuffers::GetRoot<platform::ipc::Footer>(footer)->batches();
  if (!blocks || blocks->size() == 0) return;
  platform::ipc::Block block = *blocks->Get(below(blocks->size(), random));
  // Shifts the offset by -128, -64, 0, 64 or 128 bytes, which preserves an alignment to 64 bytes.
  if (random() % 2)
    block = {static_cast<int64_t>(block.offset() + random() % 5 * 64 - 128), block.metadata_length(),
             block.body_length()};
  // Blocks are structs of fixed size stored inline, so one can be overwritten without moving
  // anything else in the footer. The slot is drawn anew and may be the block's own.
  std::memcpy(const_cast<uint8_t*>(blocks->Data()) + below(blocks->size(), random) * sizeof block, &block,
              sizeof block);
}

// Replaces a number wherever the file has it, such as the rows of a batch, which each of its columns repeats.
void change_everywhere(std::string& file, Random& random) {
  if (file.size() < 8) return;
  uint64_t number, found;
  std::memcpy(&number, file.data() + below(file.size() / 8, random) * 8, 8);
  uint64_t other = other_number(number, random);
  for (size_t at = 0; at + 8 <= file.size(); at += 8) {
    std::memcpy(&found, file.data() + at, 8);
    if (found == number) std::memcpy(file.data() + at, &other, 8);
  }
}

// The manifest is at the end of its file, after its length and before a footer of 16 bytes with its position.
void change_manifest(std::string& file, Random& random) {
  if (file.size() < 16) return;
  std::string footer = file.substr(file.size() - 16);
  uint64_t position;
  std::memcpy(&position, footer.data(), sizeof position);
  if (position > file.size() - 16) return;
  // Leaves out 4 bytes of length and 16 of footer: in a file of 100 bytes with position 50, the
  // message is the 30 bytes from 54 up to 84.
  std::string message = changed<table::Manifest>(part(file, position + 4, file.size() - 20 - position), random);
  auto length = static_cast<uint32_t>(message.size());
  // The new manifest starts where the old one did, so the old footer still has the right position;
  // only the length changes.
  file.resize(position);
  file.append(reinterpret_cast<const char*>(&length), sizeof length).append(message).append(footer);
}

// Appends a second copy of the file's metadata with one message mutated, and lets the footer refer to the copy.
void change_data_file(std::string& file, Random& random) {
  Footer footer;
  if (file.size() < kFooterSize) return;
  std::memcpy(&footer, file.data() + file.size() - kFooterSize, kFooterSize);
  size_t columns = footer.num_columns, entries = columns + footer.num_global_buffers;
  std::string_view table = part(file, footer.column_table_start, 16 * entries);
  // A count too large for the file shows up as a clipped table, before a vector of that size is
  // allocated. The first global buffer is the file descriptor, so one is required.
  if (entries == columns || table.size() != 16 * entries) return;
  std::vector<std::pair<uint64_t, uint64_t>> places(entries);  // position and size
  std::memcpy(places.data(), table.data(), table.size());

  // The old bytes keep their positions, so whatever refers to them remains valid.
  std::string made = file.substr(0, file.size() - kFooterSize);
  made.resize(made.size() + padding_behind(made.size()));
  auto append = [&](std::pair<uint64_t, uint64_t>& place, const std::string& message) {
    place = {made.size(), message.size()};
    made += message;
  };
  // With 3 columns, 0 to 2 choose the metadata of a column and 3 the file descriptor, whose entry
  // follows those of the columns.
  size_t chosen = below(columns + 1, random);
  std::string_view old = part(file, places[columns].first, places[columns].second);
  append(places[columns], chosen == columns ? changed<file::FileDescriptor>(old, random) : std::string(old));
  footer.columns_start = made.size();
  for (size_t i = 0; i < columns; ++i) {
    old = part(file, places[i].first, places[i].second);
    append(places[i], chosen == i ? changed<file::ColumnMetadata>(old, random) : std::string(old));
  }
  // Columns come first in the table: if it starts at 1000 and has 3 columns, the global buffers
  // start at 1048. Those behind the first keep their old places.
  footer.column_table_start = made.size();
  footer.buffer_table_start = made.size() + 16 * columns;
  made.append(reinterpret_cast<const char*>(places.data()), 16 * entries);
  made.append(reinterpret_cast<const char*>(&footer), kFooterSize);
  file = std::move(made);
}

}  // namespace

// The suffixes .json and .arrow are tested before the folders data/ and _indices/, so such files
// there aren't taken for data files. Paths without a rule, such as the rows and buffers of a page,
// get raw changes either way.
void mutate(std::string_view path, std::string& bytes, const std::string& other, Random& random) {
  if (random() % 2 == 0) return change_bytes(bytes, other, random);
  if (path.starts_with("_versions/")) return change_manifest(bytes, random);
  if (path.ends_with(".json")) return deepen_json(bytes, random);
  if (path.ends_with(".arrow"))
    return random() % 2 ? change_arrow_blocks(bytes, random) : change_everywhere(bytes, random);
  if (path == "row_ids")
    bytes = changed<ids::RowIdSequence>(bytes, random);
  else if (path.starts_with("_transactions/"))
    bytes = changed<table::Transaction>(bytes, random);
  else if (path.ends_with("/array"))
    bytes = changed<encodings::ArrayEncoding>(bytes, random);
  else if (path.ends_with("/layout"))
    bytes = changed<encodings::PageLayout>(bytes, random);
  else if (path.starts_with("data/") || path.starts_with("_indices/"))
    change_data_file(bytes, random);
  else
    change_bytes(bytes, other, random);
}

}  // namespace tamber::fuzz
