#include "server/daemon/VServer.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/system/Paths.h"
#include "config/filters/FilterMessages.h"
#include "config/items/ItemMessages.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/ProgramNames.h"
#include "server/logging/LogSettings.h"
#include "server/remote/RemoteRoots.h"
#include "ssh/library/SSHLibrary.h"

VServer::VServer() : socketFactory_(CreateServerSocket) {
  SetServer(this);
  SetServerHostnameResolver(resolver_.Get());
}

VServer::~VServer() {
  CloseRemoteSyslog();
  SetServerConfig(nullptr);
  SetServerHostnameResolver(nullptr);
  SetServer(nullptr);
  if (isLibraryStarted_) SSH2::TerminateSSHLibrary();
}

bool VServer::Initialize(VReportMessageParams& error) {
  if (!loginTables_.Create(error)) return false;
  isLibraryStarted_ = true;  // a start that fails must be undone, too
  if (!SSH2::InitializeSSHLibrary(/*fips=*/false, error)) return false;
  RegisterRemoteRoots(GetProductName());
  if (const auto config = ReadConfiguration(configError_)) PutInForce(config);
  return true;
}

// ---- The configuration and what follows from it. ----

std::shared_ptr<KovelConfig> VServer::ReadConfiguration(VReportMessageParams& error) const {
  const auto config = std::make_shared<KovelConfig>();
  return config->Load(GetConfigPath().c_str(), error) ? config : nullptr;
}

void VServer::PutInForce(const std::shared_ptr<KovelConfig>& config) {
  if (config_) config->TakeOverDenyUsersList(*config_);
  config_ = config;
  SetServerConfig(config);
  KovelConfig::EnablePublicKeyAlgorithms();
}

uint32_t VServer::ReloadConfiguration() {
  VReportMessageParams error;
  const auto config = ReadConfiguration(error);
  if (config) {
    PutInForce(config);
  } else {
    ReportMessage(topic::kConnection, error);
  }
  // Warnings about sub-configurations are logged here, and not at each log-in.
  config_->TestSubconfigurations(/*withSlowChecks=*/false);
  ApplyConfiguration();
  return config ? 0 : error.GetMessageId();
}

void VServer::ApplyConfiguration() {
  ApplyDaemonSettings(*config_);
  SetUpRemoteSyslog();
  ApplyLogSettings();
  if (logFile_) logFile_->SetDaysToKeep(static_cast<int>(config_->LogFilesMaintained));
  denyHosts_.SetWhiteList(config_->DenyHostsWhiteList.CreateWhiteList());
  connectionFilters_ =
      config_->ConnectionFilterTableV2.CreateFilterList(msg::ConnectionFilterNotValid);
  portForwardFilters_ =
      config_->PortForwardFilterTableV2.CreateFilterList(msg::PortForwardFilterNotValid);
  OnSettingsApplied();
}

void VServer::SetUpRemoteSyslog() {
  const SyslogSettings wanted = {config_->SyslogServer, config_->SyslogSetting,
                                 config_->SyslogFacility};
  if (remoteSyslog_ && wanted == syslogSettings_) return;
  CloseRemoteSyslog();
  const bool isTcp = wanted.protocol == SyslogSetting::Tcp;
  if (wanted.server.IsEmpty() || (!isTcp && wanted.protocol != SyslogSetting::Udp)) return;

  syslogSettings_ = wanted;
  remoteSyslog_ =
      MakeObject<VSyslogServerDestination>(socketFactory_, resolver_.Get(), wanted.server.c_str(),
                                           static_cast<int>(wanted.facility), isTcp, logFile_);
  GetReportRouter().AddDestination(remoteSyslog_.Get());
}

bool VServer::IsLogSent() {
  return !remoteSyslog_ || remoteSyslog_->IsReadyToEnd();
}

void VServer::CloseRemoteSyslog() {
  if (!remoteSyslog_) return;
  GetReportRouter().RemoveDestination(remoteSyslog_.Get());
  remoteSyslog_->Stop();
  remoteSyslog_.Release();
}

void VServer::ReportNonFipsMode() const {
  Report(topic::kInformation, msg::NormalMode, GetProductTitle());
}

bool VServer::IsRunningAsRoot() const {
  return getuid() == 0;
}

VUnicodeString VServer::GetConfigFolder() const {
  return VGetDirectoryPart(GetConfigPath());
}

uint32_t VServer::RefreshListenSockets() {
  const std::vector<ListenEntry> entries = GetListenEntries(*config_);
  if (entries.empty()) return FailWithoutAddress();  // open sockets stay open
  listenSockets_.Update(entries, config_->KeepAlive);
  return listenSockets_.IsEmpty() ? FailWithoutAddress() : 0;
}

void VServer::WarnOfOutdatedListeners(ListenSockets::Comparison areAlike) {
  if (listenSockets_.IsUpToDate(GetListenEntries(*config_), areAlike)) return;
  Report(topic::kWarning, msg::SocketsKept, GetProductTitle());
}

uint32_t VServer::TestConfiguration(bool isForReload) {
  VServer::RefreshFilters();
  config_->WarnOfMissingPaths();
  config_->WarnOfUselessLimits();
  const uint32_t errors[] = {config_->TestSubconfigurations(/*withSlowChecks=*/true),
                             TestDaemonSettings(*config_, isForReload), TestListenAddresses()};
  const auto* const error = std::ranges::find_if(errors, [](uint32_t id) { return id != 0; });
  return error == std::end(errors) ? 0 : *error;
}

uint32_t VServer::TestListenAddresses() {
  bool isAnyUsable = false;
  uint32_t failure = 0;
  std::set<VUnicodeString> taken;
  for (const ListenEntry& entry : GetListenEntries(*config_)) {
    const AddressPointer address = ParseListenAddress(entry);
    if (!address) {
      failure = msg::AddressNotUsable;
    } else if (address->GetPort() != 0 && !taken.insert(address->ToString(true)).second) {
      // If an address is listed twice, only its first entry is used.
      VReportMessageParams message(msg::AddressNotListening);
      message.With(entry.address).AddMessageInsert(EADDRINUSE);
      ReportMessage(topic::kError, message);
    } else if (entry.isUsable) {
      isAnyUsable = true;
    } else {
      failure = msg::AddressNotListening;  // GetListenEntries has logged the reason
    }
  }
  return isAnyUsable ? failure : FailWithoutAddress();
}

uint32_t VServer::FailWithoutAddress() const {
  Report(topic::kError, msg::NoAddressUsable, GetProductTitle());
  return msg::NoAddressUsable;
}

void VServer::OnListening(const ListenEntry&, IInternetAddress& local) {
  VReportMessageParams message(msg::ServiceListening);
  AddListenAddressInserts(message, local);
  ReportListenAddress(topic::kInformation, local, message.With(GetProductTitle()));
}
