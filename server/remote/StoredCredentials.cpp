/*
 * Answers log-in prompts from a root's stored settings. CreateStoredCredentials picks the object
 * for one method, and the log-in then calls it with a status, where 0 means that nothing has
 * failed. Each prompt is met with stored data or with a step onwards, so the log-in never waits
 * for a person. The objects keep their own copy of the settings.
 */
#include "server/remote/StoredCredentials.h"

#include "ssh/client/IPasswordUI.h"
#include "ssh/client/IPublicKeyUI.h"

using namespace SSH2;

namespace {

class StoredPassword final : public VUnknown<IPasswordUI> {
 public:
  explicit StoredPassword(const VirtualRoot::Remote& settings) : settings_(settings) {}

  void PromptForPassword(const VReportMessageParams& status,
                         IAuthenticatorPassword* method) override {
    // The same password would only fail again, so it isn't sent a second time.
    if (status != 0) return method->NextMethod();
    method->SubmitPassword(settings_.username.c_str(), settings_.password.c_str());
  }
  void PromptForPasswordChange(const VReportMessageParams&, IAuthenticatorPassword* method,
                               const VUnicodeString&) override {
    method->NextMethod();
  }

 private:
  const VirtualRoot::Remote settings_;
};

class StoredKey final : public VUnknown<IPublicKeyUI> {
 public:
  using Method = IAuthenticatorPublicKey;

  explicit StoredKey(const VirtualRoot::Remote& settings) : settings_(settings) {}

  void OnStatus(const VReportMessageParams& status, Method* method) override {
    if (status != 0) return method->NextMethod();
    method->Begin(settings_.username.c_str());
  }
  bool OffersIdentities() override { return !settings_.keyStore.IsEmpty(); }
  void SelectIdentity(const VReportMessageParams& status, Method* method) override {
    // The exchange stands first so that the flag is set whatever the status is. A second call
    // therefore always moves on, and the key store is offered once.
    const bool isFirst = !std::exchange(isOffered_, true) && status == 0;
    if (!isFirst) return method->NextMethod();
    method->UseKeyStore(settings_.keyStore.c_str());
  }
  void PromptForPassphrase(const VReportMessageParams& status, const VUnicodeString&,
                           Method* method) override {
    const bool hasOne = status == 0 && settings_.usePassphrase && !settings_.passphrase.IsEmpty();
    if (!hasOne) return method->NextMethod();
    method->SubmitPassphrase(settings_.passphrase.c_str());
  }
  void ConfirmKeyWarning(const VReportMessageParams&, Method* method) override {
    // Nobody can confirm the warning, so the key is passed over.
    method->SkipKey();
  }

 private:
  const VirtualRoot::Remote settings_;
  bool isOffered_ = false;
};

}  // namespace

VUnknownPointer<IMethodUI> CreateStoredCredentials(const VString& method,
                                                   const VirtualRoot::Remote& settings) {
  if (method == "password") return MakeObject<StoredPassword>(settings);
  if (method == "publickey") return MakeObject<StoredKey>(settings);
  return {};
}
