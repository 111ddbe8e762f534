/*
 * Plays a logged-in user whose checks succeed and whose login work is left out. Public fields hold
 * the identity that the getters report, and a test sets them directly or derives a class to change
 * an answer. Most operations have no effect, but SetUmask changes the whole process, and the
 * derived class at the end really switches the effective user.
 */
#pragma once

#include <unistd.h>

#include <cstdlib>

#include "Library/VUtils/objects/VUnknown.h"
#include "server/interfaces/IUser.h"

// A user who may do everything, as root. A test sets what it needs, and overrides what must answer
// otherwise.
class FakeUser : public VUnknown<IUser> {
 public:
  // Both names are built from the parameter, which hides the member of the same name here. They
  // can differ later if a test assigns displayName.
  explicit FakeUser(const wchar_t* name = L"bob", uint32_t sessionId = 7)
      : name(name), displayName(name), sessionId(sessionId) {}

  VUnicodeString name, displayName, home = L"/tmp";
  uint32_t sessionId;
  uid_t uid = 0;
  gid_t gid = 0;
  bool exists = true;
  EnvironmentTable environment;

  uint32_t GetSessionId() const override { return sessionId; }
  void SetSessionId(uint32_t number) override { sessionId = number; }

  UserNameOutcome SetUserName(const VUnicodeString& newName, bool) override {
    // An equal name leaves displayName as it is, even if a test made it differ. Another one
    // replaces both: after «bob», setting «ann» makes both «ann» and gives New.
    if (newName == name) return UserNameOutcome::Same;
    name = displayName = newName;
    return UserNameOutcome::New;
  }
  bool IsStillAdmitted() const override { return true; }
  bool Exists() const override { return exists; }
  bool IsInternalUser() const override { return false; }
  VUnicodeString GetUserName() const override { return name; }
  VUnicodeString GetDisplayName() const override { return displayName; }
  VUnicodeString GetAccountName() const override { return name; }
  uid_t GetUid() const override { return uid; }
  gid_t GetGid() const override { return gid; }
  VUnicodeString GetHomeDirectory(bool) override { return home; }
  VUnicodeString GetShell() const override { return L"/bin/sh"; }
  std::optional<mode_t> GetUmask() const override { return mask_; }
  // Keeps the mask for GetUmask and applies it to the test process, so files made by later code
  // get it too. Until the first call, GetUmask answers 022 without having applied it.
  void SetUmask(mode_t mask) override { umask(mask_ = mask); }
  void SetClientHost(const VString&) override {}

  bool CheckRootLogin(IClientSession&, IReportMessageParams&) override { return true; }
  bool Authenticate(const VString&, const wchar_t*) override { return true; }
  void DelayRefusal(const wchar_t*) override {}
  bool StartDecoyPam(PamSession&, const wchar_t*) const override { return false; }
  bool IsInternalPassword(const VString&) const override { return false; }
  bool CheckLoginRight(const IClientSession&) const override { return true; }
  AccountOutcome LogIn(IClientSession&, bool, const char*, const wchar_t*,
                       IReportMessageParams&) override {
    return AccountOutcome::Allowed;
  }
  // Leaves mask_ alone, so that GetUmask changes only through SetUmask.
  void SettleUmask(const IClientSession&, std::optional<mode_t>) override {}
  void LogOff() override {}
  void LogAuthenticationRejected(IClientSession&, const char*) override {}
  PamSession* StartPam(const wchar_t*, IReportMessageParams&) override { return nullptr; }
  PamSession* GetPamSession() const override { return nullptr; }
  void EndPam() override {}
  const VString& GetPamMessage() const override { return pamMessage_; }
  void SetPamMessage(const VString& message) { pamMessage_ = message; }
  // Ends the test process, as there is nowhere to keep a key and GetAuthenticatedKey answers null.
  void SetAuthenticatedKey(std::unique_ptr<SSH2::PublicKey>) override { abort(); }
  const SSH2::PublicKey* GetAuthenticatedKey() const override { return nullptr; }

  bool CheckAccess(const AccessControlList&, uint32_t) const override { return true; }
  bool HasDirectGrant(const AccessControlList&, uint32_t) const override { return true; }
  VUnicodeString FindSubconfiguration(const KovelConfig&) const override { return {}; }
  bool IsInUserOrGroupList(const VStringArray&, const VStringArray&) const override {
    return false;
  }
  bool IsRestrictedToHome(const KovelConfig&) const override { return false; }

  const EnvironmentTable& GetEnvironment() const override { return environment; }
  // Drops the value: environment holds just what a test puts there itself.
  void SetEnvironmentValue(const char*, const VString&) override {}
  // Starts nothing and reports failure, so a test that needs a process must override it.
  bool StartProcess(ProcessPipes&, const VString&, const std::vector<VString>&,
                    const EnvironmentTable&) override {
    return false;
  }
  // Reports success without a switch: the code goes on with the rights of the test process,
  // whatever uid says.
  bool ImpersonateRaw() override { return true; }
  bool RevertRaw() override { return true; }

 private:
  VString pamMessage_;
  mode_t mask_ = 022;
};

// An account without a name: the process takes on the bare number.
class NumberedUser : public FakeUser {
 public:
  // Only the user number changes; gid stays 0.
  NumberedUser() { uid = 54321; }
  // Needs a test process that runs as root. seteuid leaves the saved user ID at 0, which is what
  // lets RevertRaw come back.
  bool ImpersonateRaw() override { return seteuid(uid) == 0; }
  bool RevertRaw() override { return seteuid(0) == 0; }
};
