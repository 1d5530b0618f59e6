// Reuse of written columns after conflicts. Without it, a write of whole columns, which takes long, would never come to
// an end beside many short ones.
#pragma once

#include <map>

#include "tamber-core/deletion_vector.h"
#include "tamber/dataset/fragment.h"
#include "tamber/write/fragments.h"

namespace tamber {

// The data files that a write has added to fragments so far, each with some columns for all rows of its fragment. Their
// values are computed from other columns, the inputs. The destructor deletes the files, unless a version may have them.
// Any thread may call add() and find().
class WrittenColumns {
 public:
  explicit WrittenColumns(const Dataset& dataset) : files_(dataset.place()) {}

  // To be called before each attempt. False if others have put other columns in the place of the inputs since the first
  // attempt: then no earlier values can be used again.
  bool begin(const Dataset& dataset, Schema inputs);
  // `now`: the fragment with its new file, which is the last one.
  void add(const FileFragment& before, const Fragment& now);
  // The fragment with its new file. nullopt if there is none, or if others changed the fragment too much since.
  // `written`: the new columns, with the field ids that they get now.
  Result<std::optional<Fragment>> find(const FileFragment& fragment, const Schema& written);
  // The same for a file that the caller has saved, perhaps long ago: only if the other files are the same.
  Result<std::optional<Fragment>> with_saved_file(const FileFragment& fragment, const Fragment& saved,
                                                  const Schema& written) const;
  // Takes the result of the commit, and returns it. After a success, files that the version doesn't have are deleted.
  Result<Dataset> keep_if_committed(Result<Dataset> made);

 private:
  struct Written {
    Fragment fragment;  // with its new file
    std::shared_ptr<const DeletionVector> deletions;
  };
  using Fragments = std::map<uint64_t, Written>;

  Result<std::optional<Fragment>> use_again(const FileFragment& fragment, const Written& saved,
                                            const Schema& written) const;
  Fragments::iterator remove(const Dataset& dataset, Fragments::iterator stale);

  NewFiles files_;
  std::optional<Schema> inputs_;
  bool same_inputs_ = true;
  std::mutex mutex_;     // of the fragments
  Fragments fragments_;  // by id
};

}  // namespace tamber
