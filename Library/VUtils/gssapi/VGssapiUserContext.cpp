/*
 * Carries one GSSAPI exchange from names and credentials through the tokens to message signatures.
 * Operations first ask IsLoaded, then call the provider, which writes minor_, and let Check turn
 * an error into lastError_. InitializeContext and AcceptContext advance the same context_ with
 * each token and keep the major status in status_, and GetMic and VerifyMic then work with that
 * context. The object owns its names, credentials and context until the destructor releases them.
 */
#include "Library/VUtils/gssapi/VGssapiUserContext.h"

#include <algorithm>

#include "Library/VUtils/gssapi/GssapiMessages.h"
#include "Library/VUtils/text/ObjectIdentifier.h"

// 1.2.840.113554.1.2.1.4
static constexpr uint8_t kHostBasedServiceBytes[] = {0x2A, 0x86, 0x48, 0x86, 0xF7,
                                                     0x12, 0x01, 0x02, 0x01, 0x04};
static constexpr gss::Oid kHostBasedService = {sizeof(kHostBasedServiceBytes),
                                               kHostBasedServiceBytes};
static constexpr uint32_t kDefaultLifetime = 0, kDefaultProtection = 0;

// The buffer borrows the caller's bytes, so it must not outlive them or be released through the
// provider.
static gss::Buffer AsBuffer(VGssapiUserContext::Bytes bytes) {
  return {bytes.size(), bytes.data()};
}

VGssapiUserContext::~VGssapiUserContext() {
  // The pointers are set only by provider calls, so these checks also keep an object without a
  // loaded provider from calling through empty entries.
  if (context_) gss_.delete_sec_context(&minor_, &context_, nullptr);
  Free(delegated_);
  Free(targetName_);
  Free(credentialName_);
  Free(peerName_);
  Free(credential_);
}

bool VGssapiUserContext::GetMechanisms(std::vector<VString>& mechanisms) {
  mechanisms.clear();
  gss::OidSet* set = nullptr;
  if (!IsLoaded() || !Check(gss_.indicate_mechs(&minor_, &set))) return false;
  if (!set) return true;
  for (const gss::Oid& oid : std::span(set->elements, set->count)) {
    mechanisms.push_back(
        VOidToText(static_cast<const uint8_t*>(oid.elements), oid.length, /*withHeader=*/false));
  }
  // The identifiers belong to the set, so they are converted to text before it is released.
  gss_.release_oid_set(&minor_, &set);
  return true;
}

// The answer is also false if there is no provider or it can't list its mechanisms.
bool IsMechanismSupported(const VString& mechanism) {
  std::vector<VString> mechanisms;
  return VGssapiUserContext().GetMechanisms(mechanisms) &&
         std::ranges::find(mechanisms, mechanism) != mechanisms.end();
}

// ---- Before the exchange. ----

void VGssapiUserContext::SetMechanism(const VString& mechanism) {
  mechanism_ = mechanism;
  mechanismBytes_ = VOidFromText(mechanism.c_str(), /*withHeader=*/false);
  // oid_ must be renewed whenever mechanismBytes_ changes. AcquireCredentials and
  // InitializeContext pass it on, so the mechanism has to be set before them.
  oid_ = {static_cast<uint32_t>(mechanismBytes_.length()), mechanismBytes_.c_str()};
}

bool VGssapiUserContext::SetTargetName(const VUnicodeString& name) {
  return IsLoaded() && ImportName(name, targetName_);
}

bool VGssapiUserContext::AcquireCredentials(const wchar_t* name, gss::CredentialUsage usage) {
  if (!IsLoaded()) return false;
  // A repeated call starts afresh. With a null name, credentialName_ stays null and the provider
  // picks the default identity.
  Free(credential_);
  Free(credentialName_);
  if (name && !ImportName(name, credentialName_)) return false;

  gss::OidSet* set = nullptr;
  if (!Check(gss_.create_empty_oid_set(&minor_, &set))) return false;
  const bool isAcquired = Check(gss_.add_oid_set_member(&minor_, &oid_, &set)) &&
                          Check(gss_.acquire_cred(&minor_, credentialName_, kDefaultLifetime, set,
                                                  usage, &credential_, nullptr, nullptr));
  // The set is released whether or not the credentials were acquired. Check has formatted any
  // error by then, so minor_ may be overwritten.
  gss_.release_oid_set(&minor_, &set);
  return isAcquired;
}

// ---- The exchange. ----

bool VGssapiUserContext::InitializeContext(Bytes input, Token& output) {
  output.clear();
  if (!IsLoaded()) return false;
  const gss::Buffer received = AsBuffer(input);
  gss::Buffer made;
  try {
    // flags_ goes in as the request and comes back as what the context offers. The first round
    // passes a null context_, which the provider replaces with its own.
    status_ = gss_.init_sec_context(&minor_, credential_, &context_, targetName_, &oid_, flags_,
                                    kDefaultLifetime, nullptr, input.empty() ? nullptr : &received,
                                    nullptr, &made, &flags_, nullptr);
  } catch (...) {
    lastError_.Reset(msg::GssapiProviderBroken);
    return false;
  }
  // The token is taken before the check, so a failed step still delivers it and releases the
  // buffer. TakeText uses its own minor status, which leaves minor_ intact for Check.
  output = TakeToken(made);
  return Check(status_);
}

bool VGssapiUserContext::AcceptContext(Bytes input, Token& output) {
  output.clear();
  if (!IsLoaded()) return false;
  // Each round may return a new name and credential, which would otherwise overwrite and leak the
  // earlier ones.
  Free(peerName_);
  Free(delegated_);
  const gss::Buffer received = AsBuffer(input);
  gss::Buffer made;
  uint32_t lifetime = gss::kIndefinite;
  status_ =
      gss_.accept_sec_context(&minor_, &context_, credential_, input.empty() ? nullptr : &received,
                              nullptr, &peerName_, nullptr, &made, &flags_, &lifetime, &delegated_);
  // An indefinite lifetime leaves expiry_ as it was. One of 600 seconds makes HasExpired true ten
  // minutes from now, whatever happens to the wall clock.
  if (lifetime != gss::kIndefinite) {
    expiry_ = std::chrono::steady_clock::now() + std::chrono::seconds(lifetime);
  }
  output = TakeToken(made);
  return Check(status_);
}

// ---- After it. ----

bool VGssapiUserContext::GetMic(Bytes message, Token& mic) {
  if (!IsLoaded()) return false;
  const gss::Buffer data = AsBuffer(message);
  gss::Buffer made;
  if (!Check(gss_.get_mic(&minor_, context_, kDefaultProtection, &data, &made))) return false;
  mic = TakeToken(made);
  return true;
}

bool VGssapiUserContext::VerifyMic(Bytes message, Bytes mic) {
  const gss::Buffer data = AsBuffer(message), token = AsBuffer(mic);
  return IsLoaded() && Check(gss_.verify_mic(&minor_, context_, &data, &token, nullptr));
}

// ---- The provider's calls and objects. ----

bool VGssapiUserContext::IsLoaded() {
  if (gss_.loadStatus != 0) lastError_ = gss_.loadStatus;
  return gss_.loadStatus == 0;
}

// Must follow the provider's call before another one writes minor_. A major status of 1 passes, as
// it only asks for another round, while 7 << 16 fails.
bool VGssapiUserContext::Check(gss::Status major) {
  if (!gss::IsError(major)) return true;
  lastError_.Reset(msg::GssapiProviderFailed);
  lastError_.AddInsert(FormatGssapiStatus(major, minor_, mechanism_));
  return false;
}

// Tokens are binary; the length keeps any zero bytes in them.
VGssapiUserContext::Token VGssapiUserContext::TakeToken(gss::Buffer& buffer) const {
  const VString bytes = gss_.TakeText(buffer);
  return Token(bytes.c_str(), bytes.c_str() + bytes.length());
}

bool VGssapiUserContext::ImportName(const VUnicodeString& text, gss::Name*& name) {
  Free(name);
  // `narrow` holds the bytes that `buffer` points to until the import is done.
  const VString narrow(text);
  const gss::Buffer buffer = {narrow.length(), narrow.c_str()};
  return Check(gss_.import_name(&minor_, &buffer, &kHostBasedService, &name));
}

VString VGssapiUserContext::DisplayName(gss::Name* name) {
  gss::Buffer text;
  if (!IsLoaded() || !Check(gss_.display_name(&minor_, name, &text, nullptr))) return {};
  return gss_.TakeText(text);
}

void VGssapiUserContext::Free(gss::Name*& name) const {
  // A local minor status keeps a release from replacing minor_, which may still be needed for an
  // error text.
  gss::Status minor;
  if (name) gss_.release_name(&minor, &name);
  name = nullptr;
}

void VGssapiUserContext::Free(gss::Credential*& credential) const {
  gss::Status minor;
  if (credential) gss_.release_cred(&minor, &credential);
  credential = nullptr;
}
