#include "Library/VUtils/net/InternetAddress.h"
#include "config/items/ListenAddressEdits.h"
#include "config/items/StoredNetworkMap.h"
#include "config/items/SubconfigMapEdits.h"
#include "config/profile/VIniFileKey.h"
#include "tests/config/items/ItemsFixture.h"

class ItemEditsTest : public ItemsTest {
 protected:
  const std::unique_ptr<VProfileKey> key_ =
      OpenIniFileStore(VUnicodeString((folder_ / "store").c_str()).c_str(), false);
};

TEST_F(ItemEditsTest, MergedAddressesKeepTheirCertificates) {
  HttpListenAddressArray list({L"10.0.0.1", L"10.0.0.2"});
  list[1].certificatePath = L"/two.p12";
  MergeFromTextList(list, {L"::1", L"host", L"10.0.0.2", L"::1"});
  ASSERT_EQ(list.size(), 2u);
  EXPECT_EQ(list[0].address + list[0].certificatePath, L"10.0.0.2:80/two.p12");
  EXPECT_EQ(list[1].address, L"[::1]:80");
}

TEST_F(ItemEditsTest, OnlyOlderEntriesTakeUpGlobalSettings) {
  FtpsListenAddressArray list({L"10.0.0.1", L"10.0.0.2", L"10.0.0.3"});
  list[1].requiredEncryptionLevel = 1;
  ASSERT_TRUE(list.Save(*key_));
  for (const int older : {0, 1}) {
    key_->OpenSubKey(list[older].subkeyName.c_str())->DeleteValue(L"Use Global Settings");
  }
  list.Load(*key_);
  ApplyGlobalSettings(list, 2, 0);
  EXPECT_TRUE(list[0].useGlobalSettings);
  EXPECT_FALSE(list[1].useGlobalSettings);
  EXPECT_FALSE(list[2].useGlobalSettings);
}

TEST_F(ItemEditsTest, AStoredNetworkMapLosesOnlyItsInvalidEntries) {
  SubconfigLocationArray map;
  EXPECT_FALSE(ReadStoredNetworkMap(*key_, L"Map", map));
  key_->WriteMultiString(
      L"Map", {L"i,10.0.0.1,/my lab", L"N,10.0.0.0,/no mask", L"I", L"N,10.0.0.0/8,/net"});
  ASSERT_TRUE(ReadStoredNetworkMap(*key_, L"Map", map));
  EXPECT_EQ(FindLocationSubconfig(map, ParseInternetAddress("10.0.0.1").Get()), L"/my lab");
  EXPECT_EQ(FindLocationSubconfig(map, ParseInternetAddress("10.0.0.0").Get()), L"/net");
  EXPECT_EQ(log_->texts.size(), 2u);
}

static SubconfigLocationArray MakeMap(std::initializer_list<VUnicodeString> paths) {
  SubconfigLocationArray map;
  for (const auto& path : paths) map.push_back(*SubconfigLocationInfo::Create(L"IP ::1," + path));
  return map;
}

TEST_F(ItemEditsTest, ANetworkMapGetsItsOrderBack) {
  const SubconfigLocationArray configured = MakeMap({L"/new", L"/ten", L"/odd", L"/two"});
  SubconfigLocationArray map = configured;
  map[1].subkeyName = L"Entry [10]";
  map[2].subkeyName = L"Entry ]1[";
  map[3].subkeyName = L"Entry [ 2 ]";
  PrepareSave(map);
  EXPECT_EQ(map, MakeMap({L"/two", L"/ten", L"/new", L"/odd"}));
  map[0].position = 7;
  FinishLoad(map);
  EXPECT_EQ(map, configured);
  EXPECT_EQ(map[3].position, 3);
}

TEST_F(ItemEditsTest, PathsMoveWithTheirFolder) {
  SubconfigLocationArray map = MakeMap({L"/etc/a/x", L"/etc/ab", L"/etc/a", L"etc/a/y", L"/opt/x"});
  SubstituteSubconfigPaths(map, {.from = L"/etc/a", .to = L"/opt"});
  std::set<VUnicodeString> paths;
  CollectSubconfigPaths(map, paths);
  EXPECT_EQ(paths, (std::set<VUnicodeString>{L"/opt/x", L"/etc/ab", L"/opt", L"etc/a/y"}));
}
