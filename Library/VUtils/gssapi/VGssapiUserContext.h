#pragma once

#include <chrono>
#include <span>
#include <vector>

#include "Library/VUtils/gssapi/GssapiFunctions.h"

// The security context of one GSSAPI exchange, on either side. A client sets mechanism and target,
// and calls InitializeContext, first without a token; a server sets the mechanism, acquires
// credentials and calls AcceptContext. Each goes on with the peer's tokens until IsComplete.
//
// What fails returns false or an empty name, and sets GetLastError. Everything fails on a machine
// without a provider, which is the system's GSSAPI library.
// Mechanisms are object identifiers as dotted text.
class VGssapiUserContext final : public VUnknown<IUnknown> {
 public:
  using Bytes = std::span<const uint8_t>;
  using Token = std::vector<uint8_t>;

  VGssapiUserContext() = default;
  VGssapiUserContext(const VGssapiUserContext&) = delete;
  VGssapiUserContext& operator=(const VGssapiUserContext&) = delete;
  ~VGssapiUserContext() override;

  bool GetMechanisms(std::vector<VString>& mechanisms);  // all that the provider has

  // ---- Before the exchange. Names are those of host-based services: «host@example.com». ----
  void SetMechanism(const VString& mechanism);
  bool SetTargetName(const VUnicodeString& name);
  void SetRequestFlags(uint32_t flags) { flags_ |= flags; }
  // A null name stands for the default credentials: the user's ticket, for example.
  bool AcquireCredentials(const wchar_t* name, gss::CredentialUsage usage);

  // ---- The exchange. `output` is for the peer; after a failure it may say why. ----
  bool InitializeContext(Bytes input, Token& output);
  bool AcceptContext(Bytes input, Token& output);
  bool IsComplete() const { return status_ == gss::kComplete; }

  // ---- After it. ----
  bool GetMic(Bytes message, Token& mic);
  bool VerifyMic(Bytes message, Bytes mic);
  // Servers: the client's ticket has expired, so the next key exchange needs a new one.
  bool HasExpired() const { return std::chrono::steady_clock::now() >= expiry_; }

  // Before the exchange these tell what is requested.
  bool HasIntegrity() const { return flags_ & gss::kIntegrity; }
  bool HasMutualAuthentication() const { return flags_ & gss::kMutualAuthentication; }
  bool HasDelegation() const { return flags_ & gss::kDelegation; }

  const VString& GetMechanism() const { return mechanism_; }
  // The provider's bytes, unconverted: rights are granted by them.
  VString GetPeerName() { return DisplayName(peerName_); }
  VString GetCredentialName() { return DisplayName(credentialName_); }
  gss::Credential* GetDelegatedCredential() const { return delegated_; }  // or null
  const VReportMessageParams& GetLastError() const { return lastError_; }

 private:
  bool IsLoaded();
  bool Check(gss::Status major);  // of the call that has just set minor_
  Token TakeToken(gss::Buffer& buffer) const;
  bool ImportName(const VUnicodeString& text, gss::Name*& name);
  VString DisplayName(gss::Name* name);
  void Free(gss::Name*& name) const;
  void Free(gss::Credential*& credential) const;

  const gss::Functions& gss_ = GetGssapiFunctions();
  VString mechanism_, mechanismBytes_;
  gss::Oid oid_;  // points into mechanismBytes_
  gss::Name *targetName_ = nullptr, *credentialName_ = nullptr, *peerName_ = nullptr;
  gss::Credential *credential_ = nullptr, *delegated_ = nullptr;
  gss::Context* context_ = nullptr;
  uint32_t flags_ = gss::kMutualAuthentication | gss::kIntegrity;
  gss::Status status_ = gss::kNoContext;  // of the last step of the exchange
  gss::Status minor_ = 0;
  std::chrono::steady_clock::time_point expiry_ = std::chrono::steady_clock::time_point::max();
  VReportMessageParams lastError_;
};

using GssapiContextPointer = VUnknownPointer<VGssapiUserContext>;

bool IsMechanismSupported(const VString& mechanism);  // no program calls this yet
