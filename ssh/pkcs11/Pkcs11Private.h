#pragma once

#include "ssh/pkcs11/TokenSession.h"

namespace SSH2 {

struct CertificateObject {
  cryptoki::Number handle = 0;
  TokenBytes id;
  TokenBytes der;
};

// One connection to a provider library. It walks forward through the tokens and through the
// certificates of each, with a session on the current token only. The connections of a process
// share their provider, and the last one finalises it. What fails leaves its reason as the last
// error.
class Pkcs11Private final : public VUnknown<IUnknown> {
 public:
  ~Pkcs11Private() override;

  bool Load(const wchar_t* providerPath);
  // False with msg::ObjectNotFound behind the last one of the last token.
  bool NextCertificate();
  const CertificateObject* GetCurrentCertificate() const;  // null while the token has given none

  // ---- The current token. ----
  const TokenSession& GetSession() const { return session_; }
  bool IsLoginRequired() const { return tokenFlags_ & cryptoki::kLoginRequired; }
  bool Login(const wchar_t* pin);
  const std::vector<CertificateObject>& GetCertificates() const { return certificates_; }

  const VReportMessageParams& GetLastError() const { return lastError_; }

 private:
  bool Initialize();
  bool ReadSlots();
  bool OpenNextToken();
  bool FindCertificates();
  void CloseSession();
  bool Check(CryptokiStep step, cryptoki::Result result);

  TokenSession session_;
  bool isCounted_ = false;  // among those that use the provider
  std::vector<cryptoki::Number> slots_;
  size_t nextSlot_ = 0;
  cryptoki::Number tokenFlags_ = 0;
  std::vector<CertificateObject> certificates_;
  size_t certificatesTaken_ = 0;
  VReportMessageParams lastError_;
};

}  // namespace SSH2
