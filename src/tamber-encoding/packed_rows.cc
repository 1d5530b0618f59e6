#include "tamber-encoding/packed_rows.h"

#include <algorithm>

#include "tamber-encoding/damaged.h"

namespace tamber {

PackedMembers::PackedMembers(const Schema& schema, bool (*is_packed)(const Field&)) {
  for (const Field* field : schema.all_fields())
    if (is_packed(*field)) members_.emplace(field->id, field->children);
}

TypePtr PackedMembers::stored_type(const Field& field) const {
  std::vector<ArrowFieldPtr> stored;
  if (auto found = members_.find(field.id); found != members_.end())
    for (const Field& member : found->second) stored.push_back(member.to_arrow());
  return struct_type(std::move(stored));
}

Result<ArrayPtr> PackedMembers::select(const Array& all, const Field& field, const TypePtr& type) const {
  std::vector<ArrayPtr> members;
  auto stored = members_.find(field.id);
  for (size_t i = 0; i < field.children.size(); ++i) {
    size_t at = 0, count = stored == members_.end() ? 0 : stored->second.size();
    while (at < count && stored->second[at].id != field.children[i].id) ++at;
    const TypePtr& wanted = type->fields[i]->type;
    if (at == count && field.children[i].nullable) {  // earlier versions took rows without it
      members.push_back(make_nulls(wanted, all.length));
      continue;
    }
    if (at == count) return damaged("a packed struct lacks one of its members");
    const ArrayPtr& member = all.children[at];
    if (!same_layout(*member->type, *wanted))
      return damaged("a packed struct has a member of type " + member->type->display() + " instead of " +
                     wanted->display());
    members.push_back(*member->type == *wanted ? member : retyped(*member, wanted));
  }
  return make_struct(type, all.length, std::move(members), all.validity);
}

}  // namespace tamber
