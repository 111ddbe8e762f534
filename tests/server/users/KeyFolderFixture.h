/*
 * Sets up a user with a home and a key folder on the real file system, a server configuration and
 * a recording log, for tests that look up public keys. A test writes key files, searches for a key
 * and compares the message identifier, the key that came back and the logged lines. Configuration
 * and log are registered globally while the test object lives.
 */
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/ServerMessages.h"
#include "server/users/AuthorizedKeys.h"
#include "server/users/PublicKeyFolder.h"
#include "server/users/PublicKeyFolderEditor.h"
#include "server/users/UserMessages.h"
#include "ssh/keys/KeyFile.h"
#include "ssh/keys/StandardKeyFile.h"
#include "ssh/packet/SshMessages.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/support/FakeSession.h"

inline constexpr char kBobsKey[] =
    "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIBRe9NwT1CizpO7ac432LPLVjN2bzsK1VyU2Tmb51Uf8";
inline constexpr char kBobsFile[] = "b65dfbecdb8287509adfad30e0fff0f3.pub";
inline constexpr char kOtherKey[] =
    "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIAjMzDLhrJYArdNQo4bo88t+FhkVwASoMSXKyQZNmzF7";

inline std::unique_ptr<SSH2::PublicKey> MakeKey(const char* line) {
  VReportMessageParams error;
  // The result is used unchecked, so the line must be a key that can be parsed.
  return SSH2::ParseKeyFile(L"", line, error)->GetKey();
}

inline std::string InStandardForm(const char* line, const wchar_t* attribute,
                                  const wchar_t* value) {
  const auto key = MakeKey(line);
  key->SetAttribute(attribute, value);
  return SSH2::ExportPublicKeyRfc4716(*key).c_str();
}

// Bob with his home, below folders that only root can write to.
class KeyFolderTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { CarryMessages({kUserMessages, kServerMessages, kSshMessages}); }

  KeyFolderTest() {
    // With this umask the new folders get 0755, so that nobody but their owner can write to them.
    umask(022);
    chmod(root_.GetPath().c_str(), 0755);
    std::filesystem::create_directories(folder_);
    // The folders were created by the test process, so each level of the home is handed over by
    // itself. The root folder above them stays as it is.
    for (const std::string& path : {home_, home_ + "/.tervox", folder_}) GiveToBob(path);
    user_->home = Wide(home_);
    SetServerConfig(config_);
    GetReportRouter().AddDestination(log_.Get());
  }
  // Both registrations would outlast the test object, so they are withdrawn before its members go.
  ~KeyFolderTest() override {
    GetReportRouter().RemoveDestination(log_.Get());
    SetServerConfig(nullptr);
  }

  static VUnicodeString Wide(const std::string& text) { return VFileNameFromNative(text); }

  void GiveToBob(const std::string& path) const {
    // The user's number serves as the group's number too.
    EXPECT_EQ(chown(path.c_str(), user_->uid, user_->uid), 0);
  }
  void WriteKeyFile(const std::string& name, const std::string& text) const {
    WriteTestFile(folder_ + "/" + name, text);
    GiveToBob(folder_ + "/" + name);
  }

  // Looks for the key, and returns the identifier of the message that says what was found.
  uint32_t Search(const char* key = kBobsKey) {
    VReportMessageParams result;
    // The offered key is made anew for each search, so a result of an earlier one can't be
    // mistaken for this one's.
    found_ = MakeKey(key);
    const bool isAccepted = FindAuthorizedKey(*session_, found_, "authentication", result);
    const uint32_t id = result.GetMessageId();
    // The returned flag and the message must agree: these two messages mean acceptance, and any
    // other means refusal.
    EXPECT_EQ(isAccepted, id == msg::PublicKeyFound || id == msg::PublicKeyToBeSaved)
        << result.GetText();
    return id;
  }
  bool HasLogged(const std::string& text) const {
    // Compares whole entries: for "x" there must be an entry "101 x" with a line break at its end.
    return std::ranges::find(log_->texts, "101 " + text + "\n") != log_->texts.end();
  }

  // The order matters, because members are initialised from top to bottom: the paths need the root
  // folder, and the session needs the user.
  const TemporaryFolder root_{"/var/lib"};
  const std::string home_ = root_ / "bob", folder_ = home_ + "/.tervox/publickey";
  const std::shared_ptr<KovelConfig> config_ = std::make_shared<KovelConfig>();
  const VUnknownPointer<FakeUser> user_ = MakeObject<NumberedUser>();
  const VUnknownPointer<FakeSession> session_ = MakeObject<FakeSession>(user_);
  const VUnknownPointer<RecordingDestination> log_ = MakeObject<RecordingDestination>();
  std::unique_ptr<SSH2::PublicKey> found_;  // what Search has put in the offered key's place
};
