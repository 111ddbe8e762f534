#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "ssh/client/IAuthenticatorUI.h"

namespace SSH2 {

class IAuthenticatorPublicKey : public IAuthenticator {
 public:
  // A key file, a folder of them, or whatever else opens as a key store; see KeyStoreName.h.
  virtual void UseKeyStore(const wchar_t* name) = 0;
  virtual void SubmitPassphrase(const wchar_t* passphrase) = 0;
  virtual void ProceedWithKey() = 0;
  virtual void SkipKey() = 0;
};

// Names the keys to log in with. Tried are: its first identity, the agent's keys, then its further
// identities. A status other than 0 says why the last try failed.
class IPublicKeyUI : public IMethodUI {
 public:
  // At the start, with status 0, to be answered with Begin; later with a failure after which the
  // method can't go on, usually answered with NextMethod.
  virtual void OnStatus(const VReportMessageParams& status, IAuthenticatorPublicKey* method) = 0;
  virtual bool OffersIdentities() = 0;
  // To be answered with UseKeyStore.
  virtual void SelectIdentity(const VReportMessageParams& status,
                              IAuthenticatorPublicKey* method) = 0;
  // `comment` is the key's, or else the name of its file.
  virtual void PromptForPassphrase(const VReportMessageParams& status,
                                   const VUnicodeString& comment,
                                   IAuthenticatorPublicKey* method) = 0;
  // To be answered with ProceedWithKey or SkipKey.
  virtual void ConfirmKeyWarning(const VReportMessageParams& warning,
                                 IAuthenticatorPublicKey* method) = 0;

  // Whether to try the agent's keys, and whether to give the agent each key that has signed.
  virtual bool UseAgent() { return false; }
  virtual bool AddKeysToAgent() { return false; }
  virtual SocketPointer CreateAgentSocket() { return {}; }  // on the transport's event loop
};

}  // namespace SSH2
