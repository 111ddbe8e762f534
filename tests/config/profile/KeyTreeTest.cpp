/*
 * Exercises whole trees of keys in a file store: copying, clearing, dumping and renaming them, the
 * limit on key names, and credentials kept out of a key. Each test starts from a store with one
 * value of each kind in Group/A and another key below it. Results are mostly read back through
 * newly opened keys, so they show what reached the store.
 */
#include "config/profile/KeyTree.h"

#include <sstream>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "config/profile/ProfileCredential.h"
#include "config/profile/VIniFileKey.h"
#include "tests/config/profile/ConfigFixture.h"

class KeyTreeTest : public ConfigTest {
 protected:
  KeyTreeTest() {
    const auto key = root_->OpenSubKey(L"Group/A");
    key->WriteString(L"Text", L"x");
    key->WriteDword(L"Number", 42);
    key->WriteBinary(L"Bytes", {});
    key->WriteMultiString(L"List", {L"a", L"b"});
    key->OpenSubKey(L"Below")->WriteDword(L"Is Entry", 1);
  }
  std::unique_ptr<VProfileKey> Open(const char* name, bool readOnly = false) {
    // Each call opens the store on its own. The name may also lead to a key inside a store, as
    // with "copy/Group/A/Below".
    return OpenIniFileStore(VUnicodeString((folder_ / name).c_str()).c_str(), readOnly);
  }
  static std::wstring Dump(VProfileKey& key) {
    std::wostringstream out;
    DumpKey(key, out);
    return out.str();
  }

  const std::unique_ptr<VProfileKey> root_ = Open("store");
};

TEST_F(KeyTreeTest, CopiesAndClearsAllLevels) {
  // A target opened read-only makes the copy fail, and below it makes clearing fail, so the caller
  // learns that nothing was done.
  EXPECT_FALSE(CopyKey(*Open("copy", /*readOnly=*/true), *root_));
  EXPECT_TRUE(CopyKey(*Open("copy"), *root_));
  EXPECT_FALSE(ClearKey(*Open("copy", /*readOnly=*/true)));
  EXPECT_TRUE(ClearKey(*root_));
  EXPECT_EQ(Dump(*root_), L"\n");
  // Values come out sorted by name, not in the order of writing. "Below" doesn't appear under A in
  // this dump, so it is opened separately to prove that it was copied.
  EXPECT_EQ(Dump(*Open("copy")),
            L"\n  Group\n    A = \n      Bytes Blob\n      List Z:a,b,\n      Number D:42\n      "
            L"Text S:x \n");
  EXPECT_EQ(Dump(*Open("copy/Group/A/Below")), L" = \n  Is Entry D:1\n");
}

TEST_F(KeyTreeTest, ARenamedKeyKeepsValuesAndSubKeysAndReplacesNothing) {
  root_->OpenSubKey(L"Group/Taken")->WriteDword(L"Mine", 1);
  // The first argument is a path, the second just the new last part of it. A name in use or a
  // missing key gives false, and the later renaming of A still works.
  EXPECT_FALSE(root_->RenameSubKey(L"Group/A", L"Taken"));
  EXPECT_FALSE(root_->RenameSubKey(L"Group/None", L"B"));
  EXPECT_TRUE(root_->RenameSubKey(L"Group/A", L"B"));
  EXPECT_TRUE(root_->RenameSubKey(L"Group", L"Team"));
  EXPECT_FALSE(root_->HasSubKey(L"Team/A"));
  EXPECT_TRUE(root_->OpenSubKey(L"Team/B")->HasValue(L"Number"));
  EXPECT_TRUE(root_->HasSubKey(L"Team/B/Below"));
  // Team holds only subkeys and is a folder; B has values of its own and isn't, although it has a
  // subkey too.
  EXPECT_TRUE(root_->OpenSubKey(L"Team")->IsFolder());
  EXPECT_FALSE(root_->OpenSubKey(L"Team/B")->IsFolder());
}

TEST_F(KeyTreeTest, TheLongestNameAllowedCanBeStored) {
  // The check and the store must agree: 251 characters pass and can be written, 252 are refused.
  const std::wstring name(251, L'n');
  VReportMessageParams report;
  EXPECT_TRUE(CheckNameLength(name, report));
  EXPECT_TRUE(root_->OpenSubKey(name.c_str())->WriteDword(L"N", 1));
  EXPECT_TRUE(root_->HasSubKey(name.c_str()));
  EXPECT_FALSE(CheckNameLength(name + L"n", report));
  EXPECT_EQ(report.GetMessageId(), msg::FileNameTooLong);
}

TEST_F(KeyTreeTest, ACredentialCanBeKeptOutOfTheStore) {
  const auto key = root_->OpenSubKey(L"Server");
  ProfileCredential first(L"Account", L"ann"), second(L"Account", L"bob");
  first.SaveToKey(*key);
  second.SetStored(false);
  second.SaveToKey(*key);
  // With storing off, loading reports false and saving leaves the key alone. Once it is on again,
  // "ann" comes back, so "bob" never overwrote it.
  EXPECT_FALSE(second.LoadFromKey(*key));
  second.SetStored(true);
  EXPECT_TRUE(second.LoadFromKey(*key));
  EXPECT_EQ(second.GetValue(), L"ann");
}
