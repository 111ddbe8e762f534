#include "ssh/pkcs11/Pkcs11Store.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/pkcs11/Pkcs11PrivateKey.h"

namespace SSH2 {

namespace {

class Pkcs11Store final : public KeyStore {
 public:
  explicit Pkcs11Store(Pkcs11StoreName settings) : settings_(std::move(settings)) {}

  bool Load();

  bool IsSmartCard() const override { return true; }
  bool IsLoginRequired() const override { return context_->IsLoginRequired(); }
  bool Login(const wchar_t* pin) override {
    return context_->Login(pin) || Fail(context_->GetLastError());
  }
  bool MoveNext() override;
  std::unique_ptr<PublicKey> GetKey() override { return GetCertificate(); }
  std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t* pin) override;
  bool SetCertificateFile(const wchar_t* path) override;

 private:
  std::unique_ptr<Pkcs11Certificate> FindNext();
  std::unique_ptr<Pkcs11Certificate> GetCertificate();

  Pkcs11StoreName settings_;
  const VUnknownPointer<Pkcs11Private> context_ = MakeObject<Pkcs11Private>();
  bool isFresh_ = true;  // MoveNext wasn't called yet
  bool hasCurrent_ = false;
};

bool Pkcs11Store::Load() {
  if (!context_->Load(settings_.providerPath.c_str())) return Fail(context_->GetLastError());
  if (settings_.serialFilter.IsEmpty()) return true;
  while (const auto certificate = FindNext()) {
    if (certificate->SerialTextEquals(settings_.serialFilter)) return true;
  }
  return Fail(KeyError(msg::TokenCertificateNotFound, /*file=*/"Pkcs11Store", /*line=*/80));
}

// Passes over certificates whose keys can't be used.
std::unique_ptr<Pkcs11Certificate> Pkcs11Store::FindNext() {
  while (context_->NextCertificate()) {
    auto certificate = std::make_unique<Pkcs11Certificate>(context_, settings_);
    if (certificate->GetLastError() == 0) return certificate;
  }
  return nullptr;
}

bool Pkcs11Store::MoveNext() {
  const bool isFirst = std::exchange(isFresh_, false);
  if (!settings_.serialFilter.IsEmpty()) {  // Load has stopped at the only one
    hasCurrent_ = true;
    return isFirst || Fail(KeyError(msg::ObjectNotFound));
  }
  hasCurrent_ = FindNext() != nullptr;
  return hasCurrent_ || Fail(context_->GetLastError());
}

std::unique_ptr<Pkcs11Certificate> Pkcs11Store::GetCertificate() {
  if (isFresh_) MoveNext();
  if (!hasCurrent_) return nullptr;
  auto certificate = std::make_unique<Pkcs11Certificate>(context_, settings_);
  if (certificate->GetLastError() == 0) return certificate;
  Fail(certificate->GetLastError());
  return nullptr;
}

// The key is found first: the PIN must go to the token that has it.
std::unique_ptr<PrivateKey> Pkcs11Store::GetPrivateKey(const wchar_t* pin) {
  const auto certificate = GetCertificate();
  if (!certificate || ((pin || IsLoginRequired()) && !Login(pin))) return nullptr;
  return std::make_unique<Pkcs11PrivateKey>(*certificate, GetName(), pin);
}

bool Pkcs11Store::SetCertificateFile(const wchar_t* path) {
  settings_.certificateFile = path;
  SetName((GetName() + L"::" + VUnicodeString(kOpenSSHCertificateField) + path).c_str());
  return true;
}

}  // namespace

KeyStorePointer OpenPkcs11Store(const wchar_t* name, KeyStoreOptions options,
                                VReportMessageParams& error) {
  auto settings = ParsePkcs11StoreName(name, options);
  if (!settings) return {};
  const auto store = MakeObject<Pkcs11Store>(std::move(*settings));
  store->SetName(name);
  if (store->Load()) return store;
  error = store->GetLastError();
  return {};
}

}  // namespace SSH2
