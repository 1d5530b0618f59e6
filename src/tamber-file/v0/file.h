// Container format 0.x of data files: pages, page table, zone maps, dictionaries, schema, and a footer with their
// positions.
#pragma once

#include "tamber-file/frame.h"
#include "tamber-file/reader.h"

namespace tamber::v0 {

// `tail`: the last bytes of the file. `fields`: see FileReader::open().
Result<FileMetadata> read_metadata(const FileScheduler& file, const Buffer& tail, std::span<const int32_t> fields);

// The metadata for reading the zone maps as a file of their own. The file must have them.
Result<FileMetadata> read_statistics(const FileScheduler& file, const FileMetadata& metadata);

std::unique_ptr<FileWriter::Frame> write_file(ObjectWriter object, Schema schema, FileWriterOptions options);

}  // namespace tamber::v0
