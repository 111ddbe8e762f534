#include "ftpsd/FtpSslServerUnix.h"

#include "OpenSSL/CreateSslSocket.h"
#include "ftpsd/FtpsClientSession.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/interfaces/LogTopics.h"
#include "server/logging/LogSettings.h"
#include "server/tls/ServerTls.h"
#include "server/users/PamSession.h"

VUnicodeString FtpSslServerUnix::GetPidFilename() const {
  return GetServerConfig()->FTPSPidFilename;
}

void FtpSslServerUnix::AddLogTopics(const KovelConfig& config,
                                    VReportMessageDestination& destination) const {
  if (config.LogTopicFTPS) AddPaddedTopic(destination, topic::kFiles, L"ftps");
}

uint32_t FtpSslServerUnix::PrepareDaemon() {
  LoadLoginModules(VString(kFtpsLogin.pamService));
  return 0;
}

// A number above the highest known level means that level, which is the strictest.
template <class Level>
static Level ToLevel(uint32_t number, Level strictest) {
  return static_cast<Level>(std::min(number, static_cast<uint32_t>(strictest)));
}

static void AddEntry(const FtpsListenAddress& address, bool isImplicit,
                     std::vector<ListenEntry>& entries) {
  const auto info = std::make_shared<FtpsListenSocketInfo>();
  const bool isUsable = LoadListenCertificate(address, msg::FtpAddressIgnored, info->certificate);
  info->isImplicit = isImplicit;
  info->encryption = ToLevel(address.requiredEncryptionLevel, EncryptionLevel::All);
  info->clientCertificates =
      ToLevel(address.clientCertificateAuthenticationMode, ClientCertificateMode::Required);
  info->tlsVersions = GetEnabledTlsVersions();
  if (info->certificate) {
    PrepareSslServer(*info->certificate, info->GetControlTlsFlags());
    PrepareSslServer(*info->certificate, info->GetDataTlsFlags());
  }
  entries.push_back({VString(address.address), info, isUsable});
}

std::vector<ListenEntry> FtpSslServerUnix::GetListenEntries(const KovelConfig& config) {
  std::vector<ListenEntry> entries;
  for (const FtpsListenAddress& address : config.FTPSImplicitListenAddressesV2.GetValue()) {
    AddEntry(address, /*isImplicit=*/true, entries);
  }
  for (const FtpsListenAddress& address : config.FTPSExplicitListenAddressesV2.GetValue()) {
    AddEntry(address, /*isImplicit=*/false, entries);
  }
  return entries;
}

VUnknownPointer<CommonClientSession> FtpSslServerUnix::CreateClientSession() {
  return MakeObject<FtpsClientSession>();
}
