// Arrow schemas as the IPC formats store them.
#pragma once

#include "platform/arrow/ipc_generated.h"
#include "platform/arrow/type.h"

namespace tamber::platform {

// A field with its dictionary ID (-1: none), by which batches refer to the dictionary. The children are those of the
// type, or of a dictionary's values.
struct IpcField {
  ArrowFieldPtr field;
  int64_t dictionary = -1;
  std::vector<IpcField> children;
};

struct IpcSchema {
  ArrowSchemaPtr schema;
  std::vector<IpcField> fields;
};

// Assigns dictionary IDs from 0 on, parents before their children.
IpcSchema number_dictionaries(const ArrowSchemaPtr& schema);

// `size` is that of the message or footer around it.
Result<IpcSchema> read_schema(const ipc::Schema& schema, uint64_t size);
flatbuffers::Offset<ipc::Schema> write_schema(flatbuffers::FlatBufferBuilder& builder, const IpcSchema& schema);

}  // namespace tamber::platform
