#pragma once

#include "Library/VUtils/log/VSyslogServerDestination.h"
#include "Library/VUtils/net/VHostnameResolver.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "config/filters/DenyHostsFilterList.h"
#include "server/daemon/ListenSockets.h"
#include "server/interfaces/ITervox.h"
#include "server/session/VGlobalDataCache.h"

namespace Interface {
class VServer : public ITervox, public IListenSocketSink, public ILogFileDestinationSink {};
}  // namespace Interface

// The daemon as far as all of them are alike: its configuration and what follows from it, who may
// connect, and where it listens. VServerUnix adds the processes, and each daemon its protocol.
class VServer : public VUnknown<Interface::VServer> {
 public:
  VServer();  // becomes the process's server
  ~VServer() override;

  // The SSH library, the counters of all processes, and the first configuration. False with the
  // reason in `error`; a configuration that can't be used is no such reason, and GetConfigError
  // tells of it.
  bool Initialize(VReportMessageParams& error);
  const VReportMessageParams& GetConfigError() const { return configError_; }
  // 0, or the message of a configuration that can't be used: the one before stays in force. Either
  // way everything that follows from it is put in place anew.
  uint32_t ReloadConfiguration();
  // The files of denied hosts and users, and the internal user database, where they have changed.
  virtual void RefreshFilters();

  // The destination isn't counted. It is what the remote syslog falls back to.
  void SetLogFileDestination(LogFileDestination* destination) { logFile_ = destination; }

  // ITervox
  bool IsRunningAsRoot() const override;
  VUnicodeString GetConfigFolder() const override;
  IHostnameResolver& GetHostnameResolver() override { return *resolver_; }
  const SocketFactory& GetSocketFactory() const override { return socketFactory_; }
  bool CheckDenyHosts(const IClientSession& session, const ResolvedHost& client) override;
  void DenyHostPermanently(const AddressPointer& address, uint32_t failures) override;
  void DenyHostTemporarily(const AddressPointer& address, time_t time) override;
  const ConnectionFilterList& GetConnectionFilterList() const override {
    return connectionFilters_;
  }
  const ConnectionFilterList& GetPortForwardFilterList() const override {
    return portForwardFilters_;
  }
  VGlobalDataCache& GetGlobalData() override { return globalData_; }
  ILogFileDestinationSink* GetLogFileSink() override { return this; }

 protected:
  // ---- What a daemon adds. ----
  virtual uint32_t PrepareDaemon() { return 0; }     // before it listens; not 0: it doesn't start
  virtual void ApplyDaemonSettings(KovelConfig&) {}  // after each load
  virtual std::vector<ListenEntry> GetListenEntries(const KovelConfig& config) const = 0;
  virtual void OnStop() {}
  virtual void OnSettingsApplied() {}  // after a load, and when a log file was begun
  // Whether a new connection is one too many: "Maximum Total Connections".
  virtual bool IsConnectionLimitReached(size_t connections) const;

  KovelConfig& GetOwnConfig() { return *config_; }
  // Finds accounts that access lists name and that were missing before. False when a list would let
  // in whom it should refuse: nobody is to be served then.
  bool ResolveAccessLists(AccessControlList::Scope scope);
  void ReportNormalMode() const;  // for protocols that could be barred by a FIPS mode

  uint32_t OpenListenSockets();  // 0 or the message
  bool IsLogSent();              // to the remote syslog; asked while the process wants to end
  void CloseRemoteSyslog();

  ListenSockets listenSockets_{*this};

 private:
  struct SyslogSettings {
    VUnicodeString server;
    SyslogSetting protocol;
    Syslog facility;
    bool operator==(const SyslogSettings&) const = default;
  };

  void OnLogFileCreated() override { OnSettingsApplied(); }
  bool LoadConfiguration(VReportMessageParams& error);
  void ApplyConfiguration();
  void SetUpRemoteSyslog();
  void RefreshUserDatabase();

  std::shared_ptr<KovelConfig> config_;  // the one in force, which GetServerConfig hands out
  VReportMessageParams configError_;
  const VUnknownPointer<IHostnameResolver> resolver_ = MakeObject<VHostnameResolver>();
  const SocketFactory socketFactory_;
  VGlobalDataCache globalData_;
  DenyHostsFilterList denyHosts_{globalData_};
  ConnectionFilterList connectionFilters_, portForwardFilters_;
  SyslogSettings syslogSettings_ = {};
  VUnknownPointer<VSyslogServerDestination> remoteSyslog_;
  LogFileDestination* logFile_ = nullptr;
  bool isLibraryStarted_ = false;
};
