#pragma once

#include "config/items/ProfileAccessLists.h"
#include "config/profile/SharedValue.h"

// Configuration files that are laid over the daemon's for certain users and members of groups:
//
//   SubconfigurationUserMap { { users{ann, bob} path"/etc/sub/admins.conf" }
//                             { groups{domain users} path"/etc/sub/staff.conf" } }
struct SubconfigUserGroupInfo {
  AccessControlList members;
  VUnicodeString path;

  bool operator==(const SubconfigUserGroupInfo&) const = default;
};
using SubconfigUserGroupArray = SharedValue<std::vector<SubconfigUserGroupInfo>>;

std::vector<AccessControlList*> GetAccessLists(SubconfigUserGroupArray& map);

// The file of the first entry that matches, else empty.
VUnicodeString FindUserSubconfig(const SubconfigUserGroupArray& map, const IUserInfo& user);

struct SubconfigUserGroupsForm : NotStored {
  bool ParseValue(SubconfigUserGroupArray& out, const VString& text, IParser& parser,
                  IReportMessageParams& report) const;
};
using ProfileSubconfigUserGroups =
    ProfileAccessLists<SubconfigUserGroupArray, SubconfigUserGroupsForm>;
