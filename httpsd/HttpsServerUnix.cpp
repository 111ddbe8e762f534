#include "httpsd/HttpsServerUnix.h"

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "OpenSSL/CreateSslSocket.h"
#include "httpsd/HttpsClientSession.h"
#include "httpsd/HttpsdMessages.h"
#include "server/daemon/DaemonMessages.h"
#include "server/logging/LogSettings.h"
#include "server/tls/ServerTls.h"
#include "server/users/PamSession.h"

VUnicodeString HttpsServerUnix::GetPidFilename() const {
  return GetServerConfig()->HTTPSPidFilename;
}

void HttpsServerUnix::AddLogTopics(const KovelConfig& config,
                                   VReportMessageDestination& destination) const {
  if (config.LogTopicHTTPS) AddPaddedTopic(destination, topic::kHttps, L"https");
}

uint32_t HttpsServerUnix::RegisterServices() {
  VReportMessageParams error;
  if (!tokens_.Create(error)) ReportMessage(topic::kError, error);
  return error.GetMessageId();
}

void HttpsServerUnix::OnSessionProcessEnded(pid_t pid) {
  tokens_.OnProcessEnded(pid);
}

uint32_t HttpsServerUnix::PrepareDaemon() {
  LoadLoginModules(VString(kHttpsLogin.pamService));
  SweepTokens();
  return 0;
}

static const HttpListenEntry& GetService(const ListenEntry& entry) {
  return *static_cast<const HttpListenEntry*>(entry.settings.get());
}

static bool ServeAlike(const ListenEntry& one, const ListenEntry& other) {
  const HttpListenEntry &a = GetService(one), &b = GetService(other);
  const bool haveSameCertificate = a.certificate && b.certificate
                                       ? a.certificate->IsSameCertificate(*b.certificate)
                                       : !a.certificate == !b.certificate;
  return a.kind == b.kind && a.httpsAddress == b.httpsAddress && haveSameCertificate;
}

void HttpsServerUnix::OnReloaded() {
  WarnOfOutdatedListeners(ServeAlike);
  // Tells the present connections to end. A proxy keeps its connections and sends the requests of
  // all users on them, which would otherwise be served with the old configuration.
  // And each password is checked anew, as a directory may have changed it.
  if (tokens_.MakePasswordKey() && tokens_.GetMasterWatch().Begin()) return;
  ReportMessage(topic::kError, VReportMessageParams(static_cast<uint32_t>(VGetLastError())));
}

void HttpsServerUnix::SweepTokens() {
  tokens_.Sweep();
  sweepTimer_.Set(1, [this] { SweepTokens(); });
}

VUnknownPointer<CommonClientSession> HttpsServerUnix::CreateClientSession() {
  return MakeObject<HttpsClientSession>(tokens_);
}

// ---- Addresses. ----

// The redirect leads to the first HTTPS address with the same host address.
static std::optional<HttpListenEntry> FindRedirect(const KovelConfig& config,
                                                   const VUnicodeString& address) {
  const AddressPointer plain = ParseInternetAddress(address.c_str());
  if (!plain) return {};
  plain->SetPort(0);
  for (const ListenAddress& candidate : config.HTTPSListenAddresses.GetValue()) {
    const AddressPointer secure = ParseInternetAddress(candidate.address.c_str());
    if (!secure || !plain->IsEqual(secure.Get())) continue;
    const VUnicodeString& host = config.HTTPSRedirectHostname;
    return HttpListenEntry{.kind = HttpListenerKind::Redirect,
                           .httpsAddress = VString(candidate.address),
                           .redirectHost = host.IsEmpty() ? VGetHostName() : host,
                           .httpsPort = secure->GetPort()};
  }
  return {};
}

// HTTPS first: a redirect is opened only when its target listens.
std::vector<ListenEntry> HttpsServerUnix::GetListenEntries(const KovelConfig& config) {
  std::vector<ListenEntry> entries;
  const auto add = [&entries](const ListenAddress& where, const HttpListenEntry& what,
                              bool isUsable = true) {
    entries.push_back({VString(where.address), std::make_shared<HttpListenEntry>(what), isUsable});
  };
  for (const ListenAddress& address : config.HTTPSListenAddresses.GetValue()) {
    CertificatePointer certificate;
    const bool isUsable = LoadListenCertificate(address, msg::HttpsAddressIgnored, certificate);
    if (certificate) PrepareSslServer(*certificate, GetEnabledTlsVersions());
    add(address, {.isTls = true, .certificate = certificate}, isUsable);
  }
  for (const ListenAddress& address : config.HTTPListenAddresses.GetValue()) {
    if (!config.HTTPListenAddresses->redirectToHttps) {
      add(address, {});
      continue;
    }
    const auto redirect = FindRedirect(config, address.address);
    if (!redirect) Report(topic::kError, msg::RedirectHasNoTarget, address.address);
    // -t has to fail for a misspelt address, but not for the default [::]:80 without a target.
    if (redirect || !ParseInternetAddress(address.address.c_str())) {
      add(address, redirect.value_or(HttpListenEntry()));
    }
  }
  return entries;
}

static const HttpListenEntry* AsRedirect(const ListenEntry& entry) {
  const HttpListenEntry& service = GetService(entry);
  return service.kind == HttpListenerKind::Redirect ? &service : nullptr;
}

bool HttpsServerUnix::AcceptListenAddress(const ListenEntry& entry) {
  const HttpListenEntry* const redirect = AsRedirect(entry);
  if (!redirect || listenSockets_.IsListeningOn(redirect->httpsAddress)) return true;
  Report(topic::kError, msg::AddressNotListening, entry.address,
         VReportMessageParams::GetMessageTextForId(msg::RedirectTargetNotListening));
  return false;
}

void HttpsServerUnix::OnListening(const ListenEntry& entry, IInternetAddress& local) {
  const HttpListenEntry* const redirect = AsRedirect(entry);
  if (!redirect) return VServerUnix::OnListening(entry, local);
  VReportMessageParams message(msg::RedirectListening);
  AddListenAddressInserts(message.With(GetProductTitle()), local);
  message.With(std::to_string(redirect->httpsPort)).With(redirect->redirectHost);
  ReportListenAddress(topic::kInformation, local, message);
}
