#pragma once

#include "OpenSSL/BufferBio.h"
#include "OpenSSL/ISocketCredentials.h"
#include "OpenSSL/ISslSocket.h"

namespace OpenSSL {

// The TLS engine of one connection. It never touches a socket: each step takes from the input of
// the Wire that it is given and appends to its output, which the caller sends.
class VSslUserContext final : public ISocketCredentials {
 public:
  enum class Role { Server, Client };
  enum class Result { Done, NeedsInput, PeerClosed, Failed /* see GetLastError */ };

  // A client checks the server's certificate against `targetName`, unless that is empty.
  VSslUserContext(Role role, VCertificate* certificate, uint32_t flags,
                  const VString& targetName = {});
  ~VSslUserContext() { EndSession(); }

  void SetSink(ISslSocketSink* traces) { sink_ = traces; }  // no reference is taken

  // Begins a session where there is none; a failure ends it.
  Result ContinueHandshake(Wire& wire);
  // Only begins: Decrypt carries on with it.
  bool Renegotiate(Wire& wire);
  void IssueSessionTicket(Wire& wire);
  bool Encrypt(const IBuffer& plain, Wire& wire);
  // Stores the text of one record, or what fits, at the front of `room`, which shrinks by it.
  Result Decrypt(Wire& wire, std::span<uint8_t>& room);
  // Makes the close alert.
  bool Shutdown(Wire& wire);
  void EndSession();

  bool IsHandshaking() const;
  bool IsInsideRecord() const;  // of which only a part has come, or has been handed out
  bool IsConfidential() const;

  SessionCachePointer GetSessionCache() override;
  bool UseSessionCache(VSslSessionCache& cache) override;
  bool IsSessionReused(bool* isBeforeTls13) const override;
  CertificatePointer GetPeerCertificate() override;
  bool GetPeerCertificateStatus(PeerCertificateStatus& status) override;
  CertificatePointer GetLocalCertificate() override;
  bool GetCipherInfo(CipherInfo& info) override;
  bool GetProtocolSupport(ProtocolSupport& support) override;
  const IReportMessageParams& GetLastError() const override { return lastError_; }
  VReportMessageParams ExplainHandshake(uint32_t status) const override;

 private:
  uint32_t AcquireCredentials();
  uint32_t CreateSsl();
  bool SetUpVerification();
  static int CertificateVerifyCallback(X509_STORE_CTX* store, void*);
  bool VerifyAndReport(X509_STORE_CTX* store);
  Result FailHandshake();
  void TraceSessionId() const;
  void TraceData(uint32_t id, const void* bytes, size_t length) const;
  CertificatePointer GetCertificate(X509* (*get)(const SSL*));
  SSL* Use(Wire& wire);
  bool NoteOutcome(uint32_t outcome);  // for GetLastError; answers whether it is success

  const Role role_;
  const CertificatePointer certificate_;
  const uint32_t flags_;
  const VString targetName_;
  ISslSocketSink* sink_ = nullptr;
  Owned<SSL_CTX> context_;
  SessionScope scope_ = {};
  Owned<SSL> ssl_;
  Wire* wire_ = nullptr;  // of the step under way
  bool established_ = false;
  VReportMessageParams lastError_;
  VString handshakeFailure_;  // in the library's words
};

}  // namespace OpenSSL
