#include "server/tervoxd/TervoxServerUnix.h"

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/system/Paths.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/ProgramNames.h"
#include "server/interfaces/LogTopics.h"
#include "server/logging/LogSettings.h"
#include "server/tervoxd/ClientSessionUnix.h"
#include "server/tervoxd/CommonKeyOwners.h"
#include "server/tervoxd/HostKeyFiles.h"
#include "server/tervoxd/auth/Authentication.h"
#include "server/tervoxd/auth/gssapi/GssapiAuthenticator.h"
#include "server/tervoxd/channels/SessionChannelUnix.h"
#include "server/tervoxd/forwarding/PortForwarding.h"
#include "server/tervoxd/publickey/PublicKeyChannel.h"
#include "server/tervoxd/scp/ScpSubsystem.h"
#include "server/tervoxd/sftp/SftpSubsystem.h"
#include "server/users/PamSession.h"
#include "ssh/transport/HostKeys.h"
#include "ssh/transport/LibrarySettings.h"

TervoxServerUnix::TervoxServerUnix()
    : primes_(VCombinePath(GetConfigFolder(), L"tervoxd_primes.txt")) {}

VUnicodeString TervoxServerUnix::GetPidFilename() const {
  return GetServerConfig()->PidFilename;
}

void TervoxServerUnix::AddLogTopics(const KovelConfig& config,
                                    VReportMessageDestination& destination) const {
  if (config.LogTopicSFTP) AddPaddedTopic(destination, topic::kFiles, L"sftp");
  if (config.LogTopicForward) AddPaddedTopic(destination, topic::kForward, L"fwd");
}

void TervoxServerUnix::RefreshFilters() {
  primes_.Refresh();
  VServerUnix::RefreshFilters();
}

uint32_t TervoxServerUnix::RegisterServices() {
  ReportNonFipsMode();
  primes_.Load(VString(GetServerConfig()->KeyExchangeMethods));
  RegisterAuthenticationService();
  RegisterAuthenticators();
  RegisterGssapiAuthenticators();
  SSH2::RegisterServerChannelType("session", CreateSessionChannel);
  RegisterPortForwarding();
  RegisterSftpSubsystem();
  RegisterScpCommand();
  RegisterPublicKeySubsystem();
  return 0;
}

uint32_t TervoxServerUnix::PrepareDaemon() {
  LoadLoginModules(VString(pam_service::kSsh));
  KovelConfig& config = GetOwnConfig();
  const bool isKeyWanted = SSH2::GetHostKeys().empty() && config.AutoGenerateHostKey;
  if (!isKeyWanted || config.HostKeyFilenames->IsEmpty()) return 0;
  if (const uint32_t error = GenerateHostKeyFile(config)) return error;
  LoadHostKeyFiles(config, /*mayLackKey=*/false);
  return 0;
}

static void SetIdentification(const KovelConfig& config) {
  if (!config.RevealVersionInfo) return SSH2::SetServerIdentification("", "0.0", "");
  VString product(config.IdentProduct), version(config.IdentVersion), comment(config.IdentComment);
  if (product.IsEmpty() && version.IsEmpty()) {
    product = VString(GetProductName());
    version = VString(VReplaceCharacters(SSH2::GetLibraryVersionText(), L"."));  // «2_1_0»
    if (comment.IsEmpty()) comment = product;
  }
  SSH2::SetServerIdentification(product.c_str(), version.c_str(), comment.c_str());
}

void TervoxServerUnix::ApplyDaemonSettings(KovelConfig& config) {
  const bool isStarting = listenSockets_.IsEmpty();
  LoadHostKeyFiles(config, /*mayLackKey=*/isStarting && config.AutoGenerateHostKey);
  SetIdentification(config);
  SSH2::SetRekeyLimitMiB(config.KeyReExchangeMB);
  ReportCommonKeyOwners(config.CommonPublicKeyFolder);
}

uint32_t TervoxServerUnix::TestDaemonSettings(KovelConfig& config, bool isForReload) {
  ReportCommonKeyOwners(config.CommonPublicKeyFolder);
  return LoadAndTestHostKeyFiles(config, isForReload);
}

std::vector<ListenEntry> TervoxServerUnix::GetListenEntries(const KovelConfig& config) {
  std::vector<ListenEntry> entries;
  for (const VUnicodeString& address : config.ListenAddresses.GetValue()) {
    entries.push_back({VString(address)});
  }
  return entries;
}

void TervoxServerUnix::ReportStarted() {
  Report(topic::kInformation, msg::ServiceStarted, GetProductTitle(),
         FormatVersionText(kProductVersion), SSH2::GetLibraryVersionText());
}

VUnknownPointer<CommonClientSession> TervoxServerUnix::CreateClientSession() {
  return MakeObject<ClientSessionUnix>();
}
