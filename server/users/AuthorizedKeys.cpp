#include "server/users/AuthorizedKeys.h"

#include <algorithm>
#include <system_error>

#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Tokenize.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/ServerMessages.h"
#include "server/users/PublicKeyFolder.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

namespace {

// A stored key may list its usages. A key without such a list is for logging in.
bool AllowsUsage(const SSH2::PublicKey& key, const char* usage) {
  VUnicodeString list;
  if (!key.GetAttribute(L"x-key-usage", list)) list = L"authentication";
  VArray<VUnicodeString> allowed;
  VSplitString(list.c_str(), allowed, L',');
  return std::ranges::any_of(allowed, [&](VUnicodeString item) {
    item.Trim();
    return item.CompareNoCase(VUnicodeString(usage)) == 0;
  });
}

// "Very strict" checks all folders up to "/", "strict" only those below `boundary`, if there is
// one.
KeyFolderChecks GetChecks(const KovelConfig& config, const VUnicodeString& boundary) {
  switch (config.PublickeyPathPermissionChecking) {
    case PublickeyPathPermissionChecking::VeryStrict:
      return {.checksFolders = true};
    case PublickeyPathPermissionChecking::Strict:
      return {.checksFolders = true, .boundary = boundary};
    case PublickeyPathPermissionChecking::None:
      break;
  }
  return {};
}

class KeySearch {
 public:
  KeySearch(IClientSession& session, std::unique_ptr<SSH2::PublicKey>& key, const char* usage,
            IReportMessageParams& result)
      : session_(session),
        user_(session.GetUser()),
        displayName_(user_->GetDisplayName()),
        key_(key),
        usage_(usage),
        result_(result) {}

  // True if the folder has the key, false if it has the key for another usage, and no value if it
  // doesn't have the key.
  std::optional<bool> Search(const VUnicodeString& path, const KeyFolderChecks& checks) {
    Tell(msg::PublicKeySearched, path, usage_);
    PublicKeyFolder folder(path, session_, checks);
    folder.BeginWith(GetKeyFileName(*key_));
    mayHoldKeys_ = false;
    for (std::unique_ptr<SSH2::PublicKey> found; folder.Next(found);) {
      mayHoldKeys_ = true;
      const VUnicodeString& name = folder.GetCurrentName();
      if (!found) {
        Tell(msg::PublicKeyNotLoaded, name, displayName_,
             folder.GetLastError().GetSingleLineTextTrimmed());
      } else if (found->Equals(*key_)) {
        return Decide(std::move(found), name);
      }
    }
    mayHoldKeys_ |= folder.HasRefused();
    return {};
  }
  // Whether the last folder may hold keys: one was found, or the folder or a file in it couldn't be
  // read or was refused.
  bool MayHoldKeys() const { return mayHoldKeys_; }

  template <class... Inserts>
  void Tell(uint32_t id, const Inserts&... inserts) {
    const VReportMessageParams message = MakeSessionMessage(*user_, id, inserts...);
    LogForUser(*user_, displayName_, topic::kAuthentication, message);
    result_.CopyFrom(&message);
  }

 private:
  bool Decide(std::unique_ptr<SSH2::PublicKey> found, const VUnicodeString& name) {
    if (!AllowsUsage(*found, usage_)) {
      Tell(msg::PublicKeyNotForUsage, name, displayName_, usage_);
      return false;
    }
    found->SetCompatibilityFlags(key_->GetCompatibilityFlags());
    key_ = std::move(found);
    Tell(msg::PublicKeyFound, name, displayName_);
    return true;
  }

  IClientSession& session_;
  const UserPointer user_;
  const VUnicodeString displayName_;
  std::unique_ptr<SSH2::PublicKey>& key_;
  const char* const usage_;
  IReportMessageParams& result_;
  bool mayHoldKeys_ = false;
};

}  // namespace

bool FindAuthorizedKey(IClientSession& session, std::unique_ptr<SSH2::PublicKey>& key,
                       const char* usage, IReportMessageParams& result) {
  const auto config = GetServerConfig();
  const UserPointer user = session.GetUser();
  KeySearch search(session, key, usage, result);
  const VUnicodeString home = user->GetHomeDirectory(/*create=*/true);
  const VUnicodeString folder = ExpandUserPath(config->PublicKeyFolder, user->GetUserName(), home);
  try {
    const Impersonator identity(*user);
    if (const auto decision = search.Search(folder, GetChecks(*config, home))) return *decision;
  } catch (const std::system_error& error) {
    const ErrorText cause{error.code().value()};
    const auto message = MakeSessionMessage(*user, msg::ImpersonationFailed, cause);
    result.CopyFrom(&message);
    return false;
  }
  const bool mayHaveKeys = search.MayHoldKeys();

  const VUnicodeString common = config->CommonPublicKeyFolder;
  if (!common.IsEmpty() && VFileStatus(common.c_str()).IsDirectory()) {
    KeyFolderChecks checks = GetChecks(*config, L"");
    checks.isCommon = true;
    if (const auto decision = search.Search(common, checks)) return *decision;
  }
  if (mayHaveKeys || !config->AllowAutomaticPublicKeySaving || SharesKeyFolder(*user)) {
    search.Tell(msg::NoPublicKeyMatches);
    return false;
  }
  // The user has no keys yet. The offered one is saved if the client also gives the right password.
  key->SetAttribute(kAutosaveAttribute, L"YES");
  search.Tell(
      msg::PublicKeyToBeSaved,
      key->GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Hexadecimal),
      user->GetDisplayName());
  return true;
}
