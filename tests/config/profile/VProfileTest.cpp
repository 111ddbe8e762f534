#include "config/profile/VProfile.h"

#include "config/profile/NumberedSubkeys.h"
#include "config/profile/ProfileStore.h"
#include "tests/config/profile/ConfigFixture.h"

class VProfileTest : public ConfigTest {
 protected:
  VProfileTest() { SetProfileStoreRoot(VUnicodeString((folder_ / "store").c_str()).c_str()); }
  ~VProfileTest() override { SetProfileStoreRoot(L""); }

  static std::unique_ptr<VProfileKey> OpenServer() {
    return OpenProfileStore()->OpenSubKey(L"Server");
  }
};

TEST_F(VProfileTest, KnowsWhatHasToBeSaved) {
  const auto key = OpenServer();
  VProfile<int32_t> item(L"Limit", 5);
  EXPECT_TRUE(item.MustBeWritten());
  EXPECT_FALSE(item.LoadFromKey(*key));
  EXPECT_EQ(item, 5);
  EXPECT_TRUE(item.SaveToKey(*key));
  EXPECT_FALSE(item.MustBeWritten());

  // An unchanged option is not saved, so another program's value stays.
  key->WriteDword(L"Limit", 6);
  EXPECT_TRUE(item.SaveToKey(*key));
  uint32_t stored = 0;
  EXPECT_TRUE(key->ReadDword(L"Limit", stored) && stored == 6);

  item.SetValue(-7);
  EXPECT_TRUE(item.IsModified());
  item.Revert();
  EXPECT_EQ(item, 5);
  item.Commit();
  EXPECT_FALSE(item.MustBeWritten());
  item.SetValue(-7);
  item.Commit();
  EXPECT_TRUE(item.MustBeWritten() && !item.IsModified());
  EXPECT_TRUE(item.SaveToKey(*key));
  VProfile<int32_t> copy = item;
  EXPECT_TRUE(copy.LoadFromKey(*key) && copy == -7);

  VProfile2<VUnicodeString, VProfileSz> text(L"Text", L"a\nb");
  EXPECT_FALSE(text.SaveToKey(*key));
  EXPECT_TRUE(text.MustBeWritten());
  VProfile<uint16_t> port(L"Port", 22);
  key->WriteDword(L"Port", 70000);
  EXPECT_FALSE(port.LoadFromKey(*key));
}

TEST_F(VProfileTest, TheSettingsStoreReloadsTheSameValues) {
  VReportMessageParams report;
  {
    TestOptions options;
    EXPECT_TRUE(options.ReadKey(*OpenServer(), report));  // stores the defaults
    EXPECT_FALSE(options.IsModified());
    options.Port.SetValue(11);
    EXPECT_TRUE(options.IsModified());
    options.Revert();
    EXPECT_EQ(options.Port, 22);
    options.Port.SetValue(12);
    options.Commit();
    EXPECT_FALSE(options.IsModified());
    options.Limit.SetValue(-3);
    options.UserDatabase.SetValue(true);
    options.Facility.SetValue(Syslog::Local7);
    options.Timeout.SetValue(90);
    options.Users.SetValue({L"ann", L"bob"});
    options.SaveToKey(*OpenServer());
  }
  TestOptions options;
  EXPECT_TRUE(options.ReadKey(*OpenServer(), report));
  EXPECT_EQ(options.Port, 12);
  EXPECT_EQ(options.Limit, -3);
  EXPECT_TRUE(options.UserDatabase);
  EXPECT_EQ(options.Facility, Syslog::Local7);
  EXPECT_EQ(options.Timeout, 90);
  EXPECT_EQ(Join(options.Users), "ann|bob|");
  EXPECT_EQ(options.Shell, L"/bin/sh");
  EXPECT_EQ(log_->texts,
            (std::vector<std::string>{"1 Invalid path specified for key 'Port': 'key'\n"}));

  OpenServer()->WriteDword(L"Port", 9);
  EXPECT_FALSE(options.ReadKey(*OpenServer(), report));
  EXPECT_EQ(report, msg::ConfiguredPathNotValid);
}

// Records with one text each. One that says "bad" can't be read.
struct RecordList {
  struct Record {
    VUnicodeString name;
    VUnicodeString text;
  };
  std::vector<Record> records;
  NumberedSubkeys subkeys{L"Listen Address"};

  void Load(VProfileKey& list) {
    records.clear();
    subkeys.Load(list, [&](VProfileKey& key, const VUnicodeString& name) {
      Record record{name, {}};
      if (!key.ReadString(L"Text", record.text) || record.text == L"bad") return false;
      records.push_back(record);
      return true;
    });
  }
  bool Save(VProfileKey& list) {
    std::vector<VUnicodeString*> names;
    for (Record& record : records) names.push_back(&record.name);
    return subkeys.Save(list, names, [&](VProfileKey& key, size_t i) {
      return key.WriteString(L"Text", records[i].text.c_str());
    });
  }
};

TEST_F(VProfileTest, NumberedSubkeysFollowTheirRecords) {
  const auto list = OpenServer();
  for (const wchar_t* name : {L"Listen Address [2]", L"Listen Address [7]", L"Listen Address [x]",
                              L"Listen Address", L"ListenAddress1", L"Other"}) {
    list->OpenSubKey(name)->WriteString(L"Text", name);
  }
  list->OpenSubKey(L"Listen Address [3]")->WriteString(L"Text", L"bad");

  RecordList loaded;
  loaded.Load(*list);
  ASSERT_EQ(loaded.records.size(), 5u);
  EXPECT_EQ(loaded.records[0].text, L"Listen Address");
  loaded.records.erase(loaded.records.begin() + 1);  // [2]
  loaded.records.push_back({{}, L"new"});

  // If a record can't be saved, no other is deleted.
  loaded.records.push_back({{}, L"a\nb"});
  EXPECT_FALSE(loaded.Save(*list));
  EXPECT_TRUE(list->HasSubKey(L"ListenAddress1"));
  loaded.records.pop_back();

  for (int round = 0; round < 2; ++round) {
    EXPECT_TRUE(loaded.Save(*list));
    EXPECT_EQ(list->GetSubKeys(),
              (std::vector<VUnicodeString>{
                  L"Listen Address [10]", L"Listen Address [3]", L"Listen Address [7]",
                  L"Listen Address [8]", L"Listen Address [9]", L"Listen Address [x]", L"Other"}));
    loaded.Load(*list);
    EXPECT_EQ(loaded.records.size(), 5u);
  }
}
