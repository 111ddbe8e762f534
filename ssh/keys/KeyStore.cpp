#include "ssh/keys/KeyStore.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/KeyFile.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

bool KeyStore::Fail(VReportMessageParams error) {
  lastError_ = std::move(error);
  return false;
}

bool KeyStore::Login(const wchar_t*) {
  return Fail(KeyError(msg::CallNotImplemented));
}

bool KeyStore::SetCertificateFile(const wchar_t*) {
  return Fail(KeyError(msg::CallNotImplemented));
}

bool KeyStore::SavePrivateKey(const PrivateKey&, const wchar_t*, const char*) {
  return Fail(KeyError(msg::CallNotImplemented));
}

bool KeyStore::SavePublicKey(const PublicKey&) {
  return Fail(KeyError(msg::CallNotImplemented));
}

bool KeyStore::RemoveKey(const PublicKey&) {
  return Fail(KeyError(msg::PublicKeyRemovalUnsupported));
}

static std::vector<KeyStoreOpener>& GetOpeners() {
  static std::vector<KeyStoreOpener> openers;
  return openers;
}

void RegisterKeyStoreOpener(KeyStoreOpener opener) {
  GetOpeners().push_back(opener);
}

void ClearKeyStoreOpeners() {
  GetOpeners().clear();
}

static KeyStorePointer Open(const wchar_t* name, KeyStoreOptions options,
                            VReportMessageParams& error) {
  error.Reset(0);
  for (const KeyStoreOpener opener : GetOpeners()) {
    KeyStorePointer store = opener(name, options, error);
    if (store || error.GetMessageId() != 0) return store;
  }
  return OpenKeyFile(name, error);
}

KeyStorePointer OpenKeyStoreEx(const wchar_t* name, const wchar_t* certificateFile,
                               VReportMessageParams& error, KeyStoreOptions options) {
  KeyStorePointer store = Open(name, options, error);
  // An opener may return a store that has failed.
  if (store && store->GetLastError().GetMessageId() != 0) {
    error = store->GetLastError();
    store.Release();
  }
  if (store && certificateFile && *certificateFile) store->SetCertificateFile(certificateFile);
  return store;
}

KeyStorePointer OpenKeyStore(const wchar_t* name, VReportMessageParams& error) {
  return OpenKeyStoreEx(name, nullptr, error);
}

}  // namespace SSH2
