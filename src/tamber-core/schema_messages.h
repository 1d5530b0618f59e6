// Converts schemas to and from their protobuf messages.
#pragma once

#include "tamber-core/protobuf.h"
#include "tamber-core/schema.h"
#include "tamber-core/schema.pb.h"

namespace tamber {

using FieldMessages = google::protobuf::RepeatedPtrField<pb::Field>;

// Appends all fields of the schema.
void fields_to_messages(const Schema& schema, FieldMessages& into);
// Validates the tree and every type, since messages come from files. The result has no metadata yet.
Result<Schema> fields_from_messages(const FieldMessages& messages);

pb::Schema to_message(const Schema& schema);
Result<Schema> from_message(const pb::Schema& message);

// Metadata as messages store it. Invalid UTF-8 is replaced when reading.
using MetadataMessage = google::protobuf::Map<std::string, std::string>;
void metadata_to_message(const Metadata& metadata, MetadataMessage& into);
Metadata metadata_from_message(const MetadataMessage& message);

}  // namespace tamber
