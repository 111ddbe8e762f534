/*
 * Runs one connection's TLS session on OpenSSL: records pass between the library and the caller
 * through a BIO that works on whichever Wire `wire_` points to. ContinueHandshake creates the SSL
 * on its first call, unless UseSessionCache has done so, and is called with further input until it
 * answers Done; only then are Encrypt and Decrypt of use. EndSession drops the SSL but keeps
 * `context_` and `scope_` for the next session. Reasons for failure are left in `lastError_`.
 */
#include "OpenSSL/VSslUserContext.h"

#include <openssl/err.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <cstring>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/InternationalHostName.h"
#include "Library/VUtils/text/Hex.h"
#include "OpenSSL/CipherDescription.h"
#include "OpenSSL/ProtocolVersions.h"
#include "OpenSSL/SslContexts.h"
#include "OpenSSL/TlsMessages.h"

namespace OpenSSL {

static constexpr int kSessionTraceLevel = 2;
static constexpr int kDetailTraceLevel = 9;

VSslUserContext::VSslUserContext(Role role, VCertificate* certificate, uint32_t flags,
                                 const VString& targetName)
    : role_(role),
      certificate_(CertificatePointer::Retain(certificate)),
      flags_(flags),
      targetName_(targetName) {}

// Because a failure's id is never 0, `condition || NoteOutcome(id)` both records the failure and
// yields false. Where the condition holds, the call is skipped and an older error stays in place.
bool VSslUserContext::NoteOutcome(uint32_t outcome) {
  lastError_.Reset(outcome);
  return outcome == 0;
}

SSL* VSslUserContext::Use(Wire& wire) {
  // The BIO was given the address of `wire_`, so this assignment alone redirects it. The caller's
  // Wire may be gone after the step, so whatever makes OpenSSL read or write must come through
  // here first.
  wire_ = &wire;
  if (ERR_peek_error()) ERR_clear_error();  // SSL_get_error would take it for this call's
  return ssl_.get();
}

// ---- The session's beginning and end. ----

uint32_t VSslUserContext::AcquireCredentials() {
  // The scope becomes the session ID context, without which a server would resume sessions across
  // connections that share an SSL_CTX. It is drawn only along with a new context; UseSessionCache
  // brings both from elsewhere.
  if (RAND_bytes(scope_.data(), std::ssize(scope_)) != 1) return msg::SslNegotiationIncomplete;
  return role_ == Role::Server ? SslContexts::GetForServer(certificate_.Get(), flags_, context_)
                               : SslContexts::CreateForClient(certificate_.Get(), flags_, context_);
}

// Answers 0 or the id of the failure. A failure may leave a half-made SSL behind, so both callers
// then call EndSession.
uint32_t VSslUserContext::CreateSsl() {
  EndSession();
  handshakeFailure_.Empty();
  if (!(flags_ & kAllProtocols)) return msg::SslNoValidVersions;
  // A context that is already there, from an earlier session or from UseSessionCache, is used
  // again together with its scope.
  if (const uint32_t failure = context_ ? 0 : AcquireCredentials()) return failure;
  if (sink_) {
    VReportMessageParams message(msg::SslCreatingSession);
    message.With(OpenSSL_version(OPENSSL_VERSION)).AddFormattedInsert(L"%1!u!", flags_);
    sink_->OnTrace(message, kDetailTraceLevel);
  }

  ssl_.reset(SSL_new(context_.get()));
  SSL* ssl = ssl_.get();
  BIO* bio = ssl ? CreateBufferBio(&wire_) : nullptr;
  if (!bio) return ENOMEM;
  // Given the same BIO for both directions, SSL_set_bio takes over just one reference, so nothing
  // is left to free here.
  SSL_set_bio(ssl, bio, bio);
  for (const auto& version : kProtocolVersions) {
    if (!(flags_ & version.flag)) SSL_set_options(ssl, version.disablingOption);
  }
  SSL_set_options(ssl, SSL_OP_CLEANSE_PLAINTEXT);  // the last record may hold a password
  if (flags_ & kOldProtocols) {
    // A minimum of 0 lifts any floor that the configuration sets, so that the options set above
    // decide which versions are allowed.
    SSL_set_min_proto_version(ssl, 0);
    SSL_set_security_level(ssl, 0);  // higher levels refuse their signatures
  }
  if (flags_ & tls_flag::kNoSessionTickets) SSL_set_num_tickets(ssl, 0);
  SSL_set_session_id_context(ssl, scope_.data(), scope_.size());
  (role_ == Role::Server ? SSL_set_accept_state : SSL_set_connect_state)(ssl);
  return SetUpVerification() ? 0 : msg::SslTargetNameNotSet;
}

void VSslUserContext::EndSession() {
  // Without a close alert OpenSSL would forget the session, which other connections still resume.
  if (established_) SSL_set_shutdown(ssl_.get(), SSL_SENT_SHUTDOWN);
  // The flag is cleared together with the pointer: other methods take `established_` as proof that
  // there is an SSL.
  ssl_.reset();
  established_ = false;
}

// ---- The peer's chain. ----

bool VSslUserContext::SetUpVerification() {
  SSL* ssl = ssl_.get();
  SSL_set_app_data(ssl, this);  // the SSL_CTX is other connections' too
  // Every connection sets the same function with a null argument, so setting it again on a shared
  // context changes nothing. The callback finds its own object through the app data.
  SSL_CTX_set_cert_verify_callback(context_.get(), CertificateVerifyCallback, nullptr);
  const bool verifies = role_ == Role::Server
                            ? flags_ & tls_flag::kRequestClientCertificate
                            : !(flags_ & (tls_flag::kVerifyNone | tls_flag::kVerifyReportOnly));
  SSL_set_verify(ssl, verifies ? SSL_VERIFY_PEER : SSL_VERIFY_NONE, nullptr);
  if (role_ == Role::Server || !verifies || targetName_.IsEmpty()) return true;

  VString host;
  HostNameToAscii(VUnicodeString(targetName_).c_str(), host);
  // A certificate for "*.example.com" still matches, but one for "w*.example.com" doesn't.
  SSL_set_hostflags(ssl, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
  // An empty name has to fail here, since SSL_set1_host would take it as a wish for no name check
  // at all.
  return !host.IsEmpty() && SSL_set1_host(ssl, host.c_str()) == 1;
}

// A nonzero answer lets the handshake go on. For a server or with kVerifyReportOnly that happens
// even if the chain is bad; OpenSSL keeps the verdict, and GetPeerCertificateStatus reads it
// later.
int VSslUserContext::CertificateVerifyCallback(X509_STORE_CTX* store, void*) {
  const auto* ssl =
      static_cast<SSL*>(X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx()));
  auto& self = *static_cast<VSslUserContext*>(SSL_get_app_data(ssl));
  if (self.flags_ & tls_flag::kVerifyNone) return 1;
  return self.VerifyAndReport(store) || self.role_ == Role::Server ||
         (self.flags_ & tls_flag::kVerifyReportOnly);
}

bool VSslUserContext::VerifyAndReport(X509_STORE_CTX* store) {
  ERR_set_mark();  // what a bad chain leaves in the queue is no failure of the handshake
  // X509_verify_cert can also answer with a negative number, which must not pass for trust.
  const bool trusted = X509_verify_cert(store) == 1;
  ERR_pop_to_mark();
  if (!sink_) return trusted;

  X509* leaf = X509_STORE_CTX_get0_cert(store);
  const Owned<BIO> name(BIO_new(BIO_s_mem()));
  // Without ESC_MSB, letters beyond ASCII stay UTF-8: "é" is printed as its two bytes and not as
  // "\C3\A9".
  X509_NAME_print_ex(name.get(), X509_get_subject_name(leaf), 0,
                     XN_FLAG_ONELINE & ~ASN1_STRFLGS_ESC_MSB);
  VReportMessageParams message(msg::SslVerifyStatus);
  message.AddFormattedInsert(L"%1!d!", trusted ? X509_V_OK : X509_STORE_CTX_get_error(store));
  message.AddFormattedInsert(L"%1!08x!", X509_subject_name_hash(leaf));
  sink_->OnTrace(message.With(GetPrintedText(name.get())), kDetailTraceLevel);
  return trusted;
}

// ---- Handshakes. ----

VSslUserContext::Result VSslUserContext::ContinueHandshake(Wire& wire) {
  TraceData(msg::SslInputData, wire.input.data(), wire.input.size());
  if (!ssl_ && !NoteOutcome(CreateSsl())) {
    EndSession();
    return Result::Failed;
  }
  const int result = SSL_do_handshake(Use(wire));
  // WANT_READ is the normal end of a step that has used up its input. What OpenSSL has written by
  // then is in the output and must be sent, or the peer won't answer.
  if (result != 1 && SSL_get_error(ssl_.get(), result) != SSL_ERROR_WANT_READ) {
    return FailHandshake();
  }
  established_ = result == 1;
  if (established_) TraceSessionId();
  TraceData(msg::SslOutputData, wire.output->GetData(), wire.output->GetDataLength());
  return established_ ? Result::Done : Result::NeedsInput;
}

// If OpenSSL has written an alert, it stays in the caller's output although the session ends here;
// VSslSocket::AdvanceHandshake looks at the output's length to see whether there is one to send.
VSslUserContext::Result VSslUserContext::FailHandshake() {
  // Use has emptied the queue, so its oldest entry belongs to this handshake. With an empty queue
  // the reason is 0, which counts as TokenInvalid.
  const bool untrusted = ERR_GET_REASON(ERR_peek_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED;
  handshakeFailure_ = TakeErrorText();
  if (sink_) {
    sink_->OnTrace(VReportMessageParams(msg::SslLibraryError).With(handshakeFailure_),
                   kDetailTraceLevel);
  }
  NoteOutcome(untrusted ? msg::UntrustedAuthority : msg::TokenInvalid);
  EndSession();
  return Result::Failed;
}

// The library's text outlives the session that failed and is emptied only when CreateSsl begins
// another. Until then it is added to whatever status is asked about.
VReportMessageParams VSslUserContext::ExplainHandshake(uint32_t status) const {
  const VReportMessageParams failure(status);
  if (handshakeFailure_.IsEmpty()) return failure;
  return VReportMessageParams(msg::SslHandshakeFailed)
      .With(failure.GetSingleLineTextTrimmed())
      .With(handshakeFailure_);
}

bool VSslUserContext::Renegotiate(Wire& wire) {
  // SSL_renegotiate only marks the session, and it refuses TLS 1.3. The SSL_do_handshake below
  // writes the first message; WANT_READ then means that the peer's answer is awaited, which is
  // success here.
  if (!established_ || SSL_renegotiate(Use(wire)) != 1) {
    return NoteOutcome(msg::SslRenegotiationNotSupported);
  }
  const int result = SSL_do_handshake(ssl_.get());
  return result == 1 || SSL_get_error(ssl_.get(), result) == SSL_ERROR_WANT_READ ||
         NoteOutcome(msg::TokenInvalid);
}

void VSslUserContext::IssueSessionTicket(Wire& wire) {
  // SSL_new_session_ticket only requests the ticket, and SSL_do_handshake writes it. It fails for
  // a client and before TLS 1.3, and then nothing is sent.
  if (established_ && SSL_new_session_ticket(Use(wire)) == 1) SSL_do_handshake(ssl_.get());
}

void VSslUserContext::TraceSessionId() const {
  unsigned length = 0;
  const uint8_t* id = SSL_SESSION_get_id(SSL_get_session(ssl_.get()), &length);
  if (!sink_ || length == 0) return;
  VReportMessageParams message(msg::SslSessionId);
  message.With(VBytesToHex(id, length, hex_flags::kNoColons)).AddFormattedInsert(L"%1!u!", length);
  sink_->OnTrace(message.With(SSL_session_reused(ssl_.get()) ? "1" : "0"), kSessionTraceLevel);
}

// Only handshake steps are traced in this way; Encrypt and Decrypt don't pass the owner's text to
// the sink.
void VSslUserContext::TraceData(uint32_t id, const void* bytes, size_t length) const {
  if (sink_ && length != 0) {
    sink_->OnTraceData(VReportMessageParams(id), kDetailTraceLevel, bytes, length);
  }
}

// ---- Records. ----

bool VSslUserContext::Encrypt(const IBuffer& plain, Wire& wire) {
  const size_t length = plain.GetDataLength();
  if (length == 0) return true;
  constexpr size_t kRecordOverhead = SSL3_RT_HEADER_LENGTH + SSL3_RT_SEND_MAX_ENCRYPTED_OVERHEAD;
  // An upper bound on the records: 20000 bytes give 20000 / 16384 + 1 = 2, which is exact, while
  // 16384 bytes also give 2 though one is enough.
  const size_t records = length / SSL3_RT_MAX_PLAIN_LENGTH + 1;
  wire.output->Append(nullptr, 0, /*extra=*/length + records * kRecordOverhead);
  size_t written = 0;
  return SSL_write_ex(Use(wire), plain.GetData(), length, &written) == 1 ||
         NoteOutcome(msg::EncryptFailed);
}

VSslUserContext::Result VSslUserContext::Decrypt(Wire& wire, std::span<uint8_t>& room) {
  size_t count = 0;
  // If the record holds more than `room`, the rest stays in the SSL for the next call, and
  // IsInsideRecord is true meanwhile.
  if (SSL_read_ex(Use(wire), room.data(), room.size(), &count) == 1) {
    room = room.subspan(count);
    return Result::Done;
  }
  switch (SSL_get_error(ssl_.get(), 0)) {
    case SSL_ERROR_WANT_READ:
      // OpenSSL may also stop after a record that carries no text, such as a session ticket. Done
      // then tells the caller to call again for the remaining input, so Done doesn't imply that
      // `room` has shrunk.
      return wire.input.empty() ? Result::NeedsInput : Result::Done;
    case SSL_ERROR_ZERO_RETURN:
      return Result::PeerClosed;
    default:
      NoteOutcome(msg::DecryptFailed);
      return Result::Failed;
  }
}

bool VSslUserContext::Shutdown(Wire& wire) {
  // SSL_shutdown answers 0 when our alert is written but the peer's hasn't come, so 0 is success
  // too. In mid-handshake it would fail, hence the check before it.
  return (established_ && !IsHandshaking() && SSL_shutdown(Use(wire)) >= 0) ||
         NoteOutcome(msg::TokenInvalid);
}

bool VSslUserContext::IsHandshaking() const {
  // This is true before the first handshake has finished and again during a renegotiation, while
  // `established_` stays true.
  return ssl_ && SSL_in_init(ssl_.get());
}

bool VSslUserContext::IsInsideRecord() const {
  // "RB": the header is read, and the body is awaited.
  return ssl_ && (SSL_has_pending(ssl_.get()) || strcmp(SSL_rstate_string(ssl_.get()), "RB") == 0);
}

// ---- What the session is like. ----

bool VSslUserContext::IsConfidential() const {
  // A cipher without encryption has 0 bits, so an established session alone isn't enough.
  return established_ && SSL_get_cipher_bits(ssl_.get(), nullptr) > 0;
}

ISocketCredentials::SessionCachePointer VSslUserContext::GetSessionCache() {
  if (!NoteOutcome(established_ ? 0 : msg::SslNoSessionCache)) return {};
  auto cache = MakeObject<VSslSessionCache>();
  cache->context = Share(context_.get());
  cache->session.reset(SSL_get1_session(ssl_.get()));
  // The scope has to go with the session: a server doesn't resume one whose ID context differs
  // from its own.
  cache->scope = scope_;
  return cache;
}

bool VSslUserContext::UseSessionCache(VSslSessionCache& cache) {
  // Context and scope must be in place before CreateSsl, which would otherwise acquire new
  // credentials and draw another scope.
  context_ = Share(cache.context.get());
  scope_ = cache.scope;
  if (!NoteOutcome(CreateSsl())) {
    EndSession();
    return false;
  }
  // Only a client offers a session; a server looks up what it is offered. If OpenSSL refuses this
  // one, a full handshake follows.
  if (role_ == Role::Client) SSL_set_session(ssl_.get(), cache.session.get());
  return true;
}

bool VSslUserContext::IsSessionReused(bool* isBeforeTls13) const {
  // Without a session `*isBeforeTls13` is left as it was.
  if (!ssl_) return false;
  if (isBeforeTls13) *isBeforeTls13 = SSL_version(ssl_.get()) <= TLS1_2_VERSION;
  return SSL_session_reused(ssl_.get());
}

// `get` must be a function that takes no reference, as both callers' are. The one taken below is
// for the Owned, which would otherwise free a certificate that the SSL still uses.
CertificatePointer VSslUserContext::GetCertificate(X509* (*get)(const SSL*)) {
  if (!NoteOutcome(established_ ? 0 : msg::HandleInvalid)) return {};
  X509* certificate = get(ssl_.get());
  if (!NoteOutcome(certificate ? 0 : msg::NoCredentials)) return {};
  X509_up_ref(certificate);
  return MakeObject<VCertificate>(Owned<X509>(certificate));
}

CertificatePointer VSslUserContext::GetPeerCertificate() {
  return GetCertificate(SSL_get0_peer_certificate);
}

CertificatePointer VSslUserContext::GetLocalCertificate() {
  return GetCertificate(SSL_get_certificate);
}

bool VSslUserContext::GetPeerCertificateStatus(PeerCertificateStatus& status) {
  status.certificate = GetPeerCertificate();
  status.trusted = false;
  status.statusId = msg::CertificateUntrusted;
  // The certificate is checked first because OpenSSL's verify result is also X509_V_OK when the
  // peer sent none. With kVerifyNone no chain was verified, so there is no verdict to report,
  // though the certificate is still handed out.
  if (!status.certificate ||
      !NoteOutcome(flags_ & tls_flag::kVerifyNone ? msg::ParameterIncorrect : 0)) {
    status.detail = lastError_.GetSingleLineTextTrimmed();
    return false;
  }
  // A resumed session has the verdict of the handshake that began it.
  const long result = SSL_get_verify_result(ssl_.get());
  status.trusted = result == X509_V_OK;
  if (status.trusted) status.statusId = msg::CertificateTrusted;
  VReportMessageParams detail(msg::CertificateStatusDetail);
  detail.With(X509_verify_cert_error_string(result)).AddFormattedInsert(L"%1!ld!", result);
  status.detail = detail.GetTextTrimmed();
  return true;
}

bool VSslUserContext::GetCipherInfo(CipherInfo& info) {
  // An SSL is enough here and in GetProtocolSupport; the handshake needn't be finished. After a
  // failed one there is none.
  if (!ssl_) return NoteOutcome(msg::HandleInvalid);
  lastError_ = DescribeCurrentCipher(ssl_.get(), info);
  return lastError_ == 0;
}

bool VSslUserContext::GetProtocolSupport(ProtocolSupport& support) {
  if (!ssl_) return NoteOutcome(msg::HandleInvalid);
  lastError_ = DescribeProtocolSupport(ssl_.get(), support);
  return lastError_ == 0;
}

}  // namespace OpenSSL
