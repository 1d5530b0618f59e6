// Dictionary values in manifests. Data files of version 2 carry the dictionaries of their pages themselves; those of
// older files are only here.
#pragma once

#include "platform/store/reader.h"
#include "tamber-core/schema.h"

namespace tamber {

bool has_dictionaries(const Schema& schema);

// Appends the values of all dictionary fields to a file that begins with `file`, and notes in the fields where they
// lie.
Result<> store_dictionaries(Schema& schema, MutableBuffer& file);

// Reads them back. An empty text comes back as a null.
Result<> load_dictionaries(Schema& schema, const Reader& file);

}  // namespace tamber
