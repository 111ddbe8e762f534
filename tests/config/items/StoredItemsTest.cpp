/*
 * Checks options that hold lists or refer to a whole file: listen addresses, filters, a white list
 * and the user database. Values go in as configuration text through Read or as subkeys of the
 * settings store, and the tests then compare the typed values, the messages of Validate and the
 * texts in log_. The listen address tests also depend on state outside their objects: the store
 * root and files beside the running program, which their fixture sets up before each test and
 * takes back after it. Runs of the same executable share those files, so these tests need to run
 * one at a time.
 */
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ProfileStore.h"
#include "tests/config/items/ItemsFixture.h"

// Listen addresses are stored only if their daemon is installed beside the running program.
class ListenAddressesTest : public ItemsTest {
 protected:
  // The root must be set before a key is opened, so that OpenServer works inside the temporary
  // folder. Empty files are enough to stand for installed daemons.
  ListenAddressesTest() {
    SetProfileStoreRoot(VUnicodeString((folder_ / "store").c_str()).c_str());
    for (const std::string& daemon : daemons_) WriteTestFile(daemon, "");
  }
  // Members outlive the destructor's body, so daemons_ can still be used here. Removing a file
  // that is already gone is no error, which StayOutWithoutTheirDaemon needs.
  ~ListenAddressesTest() override {
    for (const std::string& daemon : daemons_) std::filesystem::remove(daemon);
    SetProfileStoreRoot(L"");
  }

  static std::string BesideProgram(const char* name) {
    return VWideToLocale(GetExecutableFolder()) + "/" + name;
  }
  // Opens the key anew at each call, so a test that saves and then loads goes through the store
  // instead of a key object it kept.
  static std::unique_ptr<VProfileKey> OpenServer() {
    return OpenProfileStore()->OpenSubKey(L"Server");
  }
  template <class List>
  static std::string Describe(const List& list) {
    std::string text;
    for (const auto& entry : list) text += VWideToLocale(entry.address) + " ";
    return text;
  }

  const std::string daemons_[2] = {BesideProgram("tervox-ftpsd"), BesideProgram("tervox-httpsd")};
};

TEST_F(ListenAddressesTest, FromTheFile) {
  // Nothing has been read yet, so these are the defaults. The HTTP addresses carry their port, the
  // HTTPS address doesn't.
  EXPECT_EQ(Describe(options_.Http.GetValue()), "0.0.0.0:80 [::]:80 ");
  EXPECT_EQ(Describe(options_.Https.GetValue()), "0.0.0.0 ");
  // The first entry gives its address twice in different case and the later one wins; the unknown
  // word "other" is passed over without a failure. The path keeps its inner space.
  EXPECT_EQ(Read("FTPSImplicitListenAddressesV2 {\n"
                 "  {ADDRESS 1.1.1.1, address 0.0.0.0:990, certificatepath /my cert, other x},\n"
                 "  {address [::]:990, requiredencryptionlevel 1, "
                 "clientcertificateauthenticationmode 2} }"),
            "");
  const FtpsListenAddressArray& list = options_.Ftps;
  EXPECT_EQ(Describe(list), "0.0.0.0:990 [::]:990 ");
  EXPECT_EQ(list[0].certificatePath, L"/my cert");
  // The first entry names no level, so this is the default, while the second entry sets its own.
  EXPECT_EQ(list[0].requiredEncryptionLevel, 2u);
  EXPECT_EQ(list[1].requiredEncryptionLevel, 1u);
  EXPECT_EQ(list[1].clientCertificateAuthenticationMode, 2u);
}

TEST_F(ListenAddressesTest, AreChecked) {
  WriteTestFile(folder_ / "cert", "");
  // Messages name the key as the settings store spells it, with spaces, although the file's option
  // name has none.
  const std::string cert = folder_ / "cert", key = "HTTPS Listen Addresses";
  // An entry without an address or an address without a port passes. A host name doesn't, nor does
  // port 65536, one more than 16 bits can hold. The last entry has both a bad address and a folder
  // as its certificate; the message is the one about the path.
  const struct {
    std::string entry;
    std::string message;
  } cases[] = {
      {"{address 1.2.3.4}, {certificatepath " + cert + "}", ""},
      {"{address 1.2.3.4}, {address a.test:443}",
       "Invalid listen address specified for key '" + key + "': a.test:443\n"},
      {"{address 1.2.3.4:65536}",
       "Invalid listen address specified for key '" + key + "': 1.2.3.4:65536\n"},
      {"{address x, certificatepath " + folder_.GetPath() + "}",
       "Invalid path specified for key '" + key + "': '" + folder_.GetPath() + "'\n"},
  };
  for (const auto& c : cases) {
    // Reading succeeds even for the bad entries; it is Validate that finds them.
    EXPECT_EQ(Read("HTTPSListenAddresses {" + c.entry + "}"), "");
    VReportMessageParams report;
    EXPECT_EQ(options_.Https.Validate(report), c.message.empty());
    EXPECT_EQ(report == 0 ? "" : VWideToLocale(report.GetText()), c.message);
  }
}

TEST_F(ListenAddressesTest, ReturnFromTheSettingsStore) {
  // The second entry differs from the defaults in every field set below, so a field lost on the
  // way through the store shows up in the comparison.
  FtpsListenAddressArray list({L"0.0.0.0:990", L"[::]:990"});
  list[1].certificatePath = L"/cert";
  list[1].certificateIsPasswordProtected = true;
  list[1].useGlobalSettings = true;
  list[1].requiredEncryptionLevel = 1;
  list[1].clientCertificateAuthenticationMode = 2;
  options_.Ftps.SetValue(list);
  HttpListenAddressArray http = options_.Http;
  http.redirectToHttps = false;
  options_.Http.SetValue(http);
  options_.SaveToKey(*OpenServer());

  ItemOptions loaded;
  VReportMessageParams report;
  // A fresh object reads the key, so nothing in it can come from options_.
  EXPECT_TRUE(loaded.ReadKey(*OpenServer(), report));
  EXPECT_TRUE(loaded.Ftps.GetValue() == list);
  EXPECT_TRUE(loaded.Http.GetValue() == http);

  // An entry's subkey name and its Index value carry the same number, counted from 0: [1] is the
  // second address.
  const auto entry =
      OpenServer()->OpenSubKey(L"HTTP Listen Addresses")->OpenSubKey(L"Listen Address [1]");
  uint32_t index = 0;
  EXPECT_TRUE(entry->ReadDword(L"Index", index));
  EXPECT_EQ(index, 1u);

  // The port that a daemon adds to its default address is no change.
  http = loaded.Http;
  http[0].address = L"0.0.0.0";
  loaded.Http.SetValue(http);
  EXPECT_FALSE(loaded.Http.IsModified());
}

TEST_F(ListenAddressesTest, LeaveTheirCredentialsAloneWhenToldTo) {
  FtpsListenAddressArray list({L"0.0.0.0:990"});
  list[0].certificateIsPasswordProtected = true;
  // The flag survives only if both sides handle credentials. All passes share one key, and the one
  // that doesn't save them comes first, so it can't find a flag stored by an earlier pass.
  for (const auto [saves, loads] : {std::array{false, true}, {true, false}, {true, true}}) {
    ProfileFtpsListenAddresses saved(L"List"), loaded(L"List");
    saved.SetValue(list);
    saved.EnableStoredCredentials(saves);
    loaded.EnableStoredCredentials(loads);
    ASSERT_TRUE(saved.SaveToKey(*OpenServer()) && loaded.LoadFromKey(*OpenServer()));
    EXPECT_EQ(loaded->back().certificateIsPasswordProtected, saves && loads);
  }
}

TEST_F(ListenAddressesTest, KeepTheirSubkeys) {
  const auto list = OpenServer()->OpenSubKey(L"FTPS Implicit Listen Addresses V2");
  // Written out of order and with one name of another form, to show that loading sorts out the
  // names by itself. The address texts are no real addresses, yet these entries load.
  for (const wchar_t* name : {L"Listen Address [7]", L"Listen Address [2]", L"ListenAddress1"}) {
    const auto key = list->OpenSubKey(name);
    key->WriteString(L"Address", name);
    key->WriteString(L"Certificate Path", L"");
    key->WriteDword(L"Require Encrypted Connections", 0);
  }
  // This key has an address but lacks the other two values, and it is the only one that is
  // reported and left out of the list.
  list->OpenSubKey(L"Listen Address [3]")->WriteString(L"Address", L"1.2.3.4");

  ASSERT_TRUE(options_.Ftps.LoadFromKey(*OpenServer()));
  EXPECT_EQ(log_->texts, (std::vector<std::string>{"1 The specified address Listen Address [3] is "
                                                   "not a valid IPv4 address\n"}));
  FtpsListenAddressArray changed = options_.Ftps;
  ASSERT_EQ(changed.size(), 3u);
  // A stored "Require Encrypted Connections" of 0 comes back as level 0, not as the default of 2.
  EXPECT_EQ(changed[0].requiredEncryptionLevel, 0u);
  changed.erase(changed.begin());  // [2]
  changed.emplace_back();
  options_.Ftps.SetValue(changed);
  EXPECT_TRUE(options_.Ftps.SaveToKey(*OpenServer()));
  // [7] keeps its name and [2] goes with its entry. The name without brackets disappears too, and
  // the two further entries are numbered on from the highest number, 7, as [8] and [9]. [3] never
  // made it into the list, so saving leaves it alone instead of deleting what it couldn't read.
  EXPECT_EQ(list->GetSubKeys(),
            (std::vector<VUnicodeString>{L"Listen Address [3]", L"Listen Address [7]",
                                         L"Listen Address [8]", L"Listen Address [9]"}));
}

TEST_F(ListenAddressesTest, StayOutWithoutTheirDaemon) {
  std::filesystem::remove(daemons_[1]);
  options_.SaveToKey(*OpenServer());
  EXPECT_FALSE(OpenServer()->HasSubKey(L"HTTP Listen Addresses"));
  // The skipped option still counts as unwritten, so the save isn't mistaken for a complete one.
  EXPECT_TRUE(options_.Http.MustBeWritten());
}

TEST_F(ItemsTest, FilterLists) {
  // Entries may follow each other with or without a comma. An entry without "access" is stored as
  // deny, and one without a port gets 0.
  EXPECT_EQ(Read("ConnectionFilterTableV2 {{ip 10.1.2.3} {domain *.test, access allow}}\n"
                 "PortForwardFilterTableV2 {{ip 10.1.2.4, port 22}}\n"
                 "DenyHostsWhiteList {{netmask 10.0.0.0/8} {ip 10.1.2.300}}"),
            "");
  EXPECT_EQ(Join(options_.Filters), "I,deny,10.1.2.3,0|D,allow,*.test,0|");
  EXPECT_EQ(options_.Filters.CreateFilterList(msg::ConnectionFilterNotValid).GetEntries().size(),
            2u);
  EXPECT_EQ(options_.Forwards.CreateFilterList(msg::PortForwardFilterNotValid).GetEntries().size(),
            1u);
  EXPECT_TRUE(options_.WhiteList.CreateWhiteList().Contains(
      CreateInternetAddressFromText("10.1.2.3", 0).Get()));
  EXPECT_EQ(log_->texts, (std::vector<std::string>{
                             "1 Warning on line 3 in file '" + path_ +
                                 "': Invalid white list entry: I,10.1.2.300,\n",
                         }));

  // Entries of the settings store haven't been checked before.
  VReportMessageParams report;
  EXPECT_TRUE(options_.Filters.Validate(report));
  // An IPv4 prefix has at most 32 bits, so /40 is refused. Building the filter list drops such an
  // entry and logs it, so callers get a list of usable entries even without calling Validate
  // first.
  options_.Filters.SetValue({L"N,deny,10.0.0.0/40,0"});
  EXPECT_FALSE(options_.Filters.Validate(report));
  EXPECT_EQ(report, msg::FilterAddressNotValid);
  EXPECT_TRUE(
      options_.Filters.CreateFilterList(msg::ConnectionFilterNotValid).GetEntries().empty());
  EXPECT_EQ(log_->texts.back(), "0 Invalid connection filter: N,deny,10.0.0.0/40,0\n");
}

TEST_F(ItemsTest, TheUserDatabaseFollowsItsPath) {
  WriteTestFile(folder_ / "users", ":Version 3\nstaff::1:g:::\n");
  EXPECT_EQ(Read("UserDatabaseFile " + (folder_ / "users")), "");
  // Reading the path alone loads nothing; the groups appear once the database is enabled. Loading
  // them isn't a change that would need saving.
  EXPECT_FALSE(options_.Database.GetUserDatabase().GroupExists(L"staff"));
  options_.Database.EnableDatabase(true);
  EXPECT_TRUE(options_.Database.GetUserDatabase().GroupExists(L"staff"));
  EXPECT_FALSE(options_.Database.IsModified());

  // A copy of the options has a database of its own: deleting the group there marks the copy as
  // modified and leaves the original as it was.
  ItemOptions copy = options_;
  copy.Database.GetUserDatabase().DeleteGroup(L"staff");
  EXPECT_TRUE(copy.Database.IsModified());
  EXPECT_TRUE(options_.Database.GetUserDatabase().GroupExists(L"staff"));

  WriteTestFile(folder_ / "users", ":Version 9\n");
  // Switching off and on again makes the item read the file anew. The unsupported version is
  // logged, and the groups of the earlier load don't linger.
  options_.Database.EnableDatabase(false);
  options_.Database.EnableDatabase(true);
  EXPECT_FALSE(options_.Database.GetUserDatabase().GroupExists(L"staff"));
  EXPECT_EQ(log_->texts, (std::vector<std::string>{"0 The specified user database was an "
                                                   "unsupported version: Version 9\n"}));
}
