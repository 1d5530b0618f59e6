// Whole data files of the 0.x format: pages, the table that tells where they lie, statistics, dictionaries, a schema,
// and at the end what says where all this begins.
#pragma once

#include "tamber-file/frame.h"
#include "tamber-file/reader.h"

namespace tamber::v0 {

// `tail` are the file's last bytes. `fields` are the ids that a table has recorded for the file, and needed where it
// has no schema of its own; without them the file's dictionaries are read too, which otherwise come with the table.
Result<FileMetadata> read_metadata(const FileScheduler& file, const Buffer& tail, std::span<const int32_t> fields);

// Of a file that has statistics: them as a file of its own.
Result<FileMetadata> read_statistics(const FileScheduler& file, const FileMetadata& metadata);

std::unique_ptr<FileWriter::Frame> write_file(ObjectWriter object, Schema schema, FileWriterOptions options);

}  // namespace tamber::v0
