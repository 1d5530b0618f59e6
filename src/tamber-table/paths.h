// The names of a table's folders and files:
//
//   notes.tamber/
//     _versions/N.manifest     a version: its schema, fragments and indexes (versions.h says how N is written)
//     _transactions/V-X.txn    what a write changed that had read version V, for writers that publish after it
//     data/X.tamber            columns of the rows of one fragment
//     _deletions/F-V-X.arrow   tombstones: the deleted rows of fragment F, by a write that had read version V; many
//                              rows are a bitmap, F-V-X.bin
//     _indices/UUID/           the files of one index
//     _refs/tags/NAME.json     a tag: a name for a version, which cleanup then keeps
//     _blobs/                  a table with the same folders, for columns of storage class blob
//
// Cleanup (tamber/commit/cleanup.h) removes old versions, then the files that only these named, and what broken-off
// writes left behind. Tags stay until the user removes them. Dropping the table removes everything.
#pragma once

#include "platform/base/random.h"
#include "platform/store/path.h"

namespace tamber {

inline constexpr std::string_view kVersionsFolder = "_versions", kTransactionsFolder = "_transactions",
                                  kDataFolder = "data", kDeletionsFolder = "_deletions", kIndicesFolder = "_indices",
                                  kBlobsFolder = "_blobs";

// `base`: the table's own folder. An empty one gives paths relative to it.
inline StorePath versions_folder(const StorePath& base) { return base.child(kVersionsFolder); }
inline StorePath transactions_folder(const StorePath& base) { return base.child(kTransactionsFolder); }
inline StorePath data_folder(const StorePath& base) { return base.child(kDataFolder); }
inline StorePath deletions_folder(const StorePath& base) { return base.child(kDeletionsFolder); }
inline StorePath indices_folder(const StorePath& base) { return base.child(kIndicesFolder); }
inline StorePath tags_folder(const StorePath& base) { return base.child("_refs").child("tags"); }
inline StorePath blobs_folder(const StorePath& base) { return base.child(kBlobsFolder); }

// Files are named as the manifest names them. Those of versions and deletions: manifest_path(), deletion_file_path().
inline StorePath transaction_path(const StorePath& base, std::string_view file) {
  return transactions_folder(base).child(file);
}
inline StorePath data_file_path(const StorePath& base, std::string_view file) { return data_folder(base).child(file); }
inline StorePath index_path(const StorePath& base, const Uuid& index) {
  return indices_folder(base).child(to_text(index));
}

}  // namespace tamber
