#pragma once

#include "config/accounts/AccountMessages.h"
#include "config/filters/FilterMessages.h"
#include "config/items/ItemMessages.h"
#include "config/items/ProfileAccessControl.h"
#include "config/items/ProfileFilterList.h"
#include "config/items/ProfileListenAddresses.h"
#include "config/items/ProfileSubconfigLocations.h"
#include "config/items/ProfileSubconfigUserGroups.h"
#include "config/items/ProfileUserDatabase.h"
#include "config/items/ProfileVirtualRoots.h"
#include "tests/config/profile/ConfigFixture.h"

// One option of each kind.
struct ItemOptions : VProfileStruct<ItemOptions> {
  ProfileUserDatabase Database{L"User Database File", L"/none"};
  ProfileDenyHostsWhiteList WhiteList{L"Deny Hosts White List"};
  ProfileFilterList Filters{L"Connection Filter Table V2", {}, false};
  ProfileFilterList Forwards{L"Port Forward Filter Table V2", {}, true};
  ProfileAccessControl Access{L"Access Control"};
  ProfileSftpCommandControl Commands{L"SFTP Command Control"};
  ProfileVirtualRoots Roots{L"SFTP Virtual Directories"};
  ProfileSubconfigLocations Locations{L"Subconfiguration Network Map"};
  ProfileSubconfigUserGroups Users{L"Subconfiguration User Map"};
  ProfileFtpsListenAddresses Ftps{L"FTPS Implicit Listen Addresses V2"};
  ProfileHttpListenAddresses Http{L"HTTP Listen Addresses",
                                  HttpListenAddressArray({L"0.0.0.0", L"::", L"host", L"0.0.0.0"})};
  ProfileHttpsListenAddresses Https{L"HTTPS Listen Addresses",
                                    HttpsListenAddressArray({L"0.0.0.0"})};

  static std::span<const Option> GetOptions() {
    static constexpr Option kOptions[] = {
        {Item<&ItemOptions::Database>}, {Item<&ItemOptions::WhiteList>},
        {Item<&ItemOptions::Filters>},  {Item<&ItemOptions::Forwards>},
        {Item<&ItemOptions::Access>},   {Item<&ItemOptions::Commands>},
        {Item<&ItemOptions::Roots>},    {Item<&ItemOptions::Locations>},
        {Item<&ItemOptions::Users>},    {Item<&ItemOptions::Ftps>},
        {Item<&ItemOptions::Http>},     {Item<&ItemOptions::Https>},
    };
    return kOptions;
  }
};

// A Unix account.
struct FakeAccount : IUserInfo {
  FakeAccount(const char* user, gid_t group) : user(user), group(group) {}
  bool MatchesUser(const VString& name) const override { return name == user; }
  bool MatchesGroup(gid_t gid) const override { return gid == group; }
  bool MatchesIdentifier(const VSecurityIdentifier&) const override { return false; }

  VString user;
  gid_t group;
};
inline const FakeAccount kRoot("root", 0);
inline const FakeAccount kDaemon("daemon", 1);
inline const FakeAccount kOther("tervox-other", 12345);

// All rights that a list grants.
inline uint32_t GetRights(const AccessControlList& list, const IUserInfo& user) {
  uint32_t rights = 0;
  for (uint32_t bit = 1; bit != 0; bit <<= 1) {
    if (list.IsAccessAllowed(user, bit)) rights |= bit;
  }
  return rights;
}

class ItemsTest : public ConfigTest {
 protected:
  static void SetUpTestSuite() {
    CarryMessages({kProfileMessages, kItemMessages, kAccountMessages, kFilterMessages});
  }

  // The text of the failure, "" after a success.
  std::string Read(const std::string& text) {
    WriteTestFile(path_, text);
    VReportMessageParams report;
    return options_.ReadFile(ConfigText::Read(VUnicodeString(path_.c_str())), report)
               ? ""
               : VWideToLocale(report.GetText());
  }
  template <class Item>
  bool Resolve(Item& item) {
    VReportMessageParams report;
    return item.ResolveEntries(nullptr, AccessControlList::Warnings::Log, report);
  }

  const std::string path_ = folder_ / "config";
  ItemOptions options_;
};
