#pragma once

#include <sys/stat.h>

#include <array>

#include "Library/VUtils/log/VSyslogServerDestination.h"
#include "Library/VUtils/net/VHostnameResolver.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "config/filters/DenyHostsFilterList.h"
#include "server/daemon/ListenSockets.h"
#include "server/interfaces/ITervox.h"
#include "server/session/LoginTables.h"

namespace Interface {
class VServer : public ITervox, public IListenOwner, public ILogFileDestinationSink {};
}  // namespace Interface

// What all daemons share within one process: the configuration, the connection filters and the
// listen sockets. VServerUnix adds the processes, and each daemon its protocol.
class VServer : public VUnknown<Interface::VServer> {
 public:
  VServer();  // becomes the process's server
  ~VServer() override;

  // Starts the SSH library, creates the shared counters and loads the configuration. False with the
  // reason in `error`. An invalid configuration doesn't fail here: see GetConfigError.
  bool Initialize(VReportMessageParams& error);
  const VReportMessageParams& GetConfigError() const { return configError_; }
  // Returns 0, or the error message of an invalid configuration, which leaves the previous one in
  // force. Either way logs and filters are set up again. A faulty sub-configuration is logged, and
  // ends only the sessions that need it.
  uint32_t ReloadConfiguration();
  // Rereads the files of denied hosts and users and the user database, if they have changed.
  virtual void RefreshFilters();
  // Logs what a daemon would find wrong with the files that the configuration names, and with its
  // addresses, without listening. Returns 0, or the message of what keeps clients out.
  uint32_t TestConfiguration(bool isForReload);

  // The daemon's log file, which also takes what the remote syslog can't. No reference is taken.
  void SetLogFileDestination(LogFileDestination* destination) { logFile_ = destination; }

  // ITervox
  bool IsRunningAsRoot() const override;
  VUnicodeString GetConfigFolder() const override;
  IHostnameResolver& GetHostnameResolver() override { return *resolver_; }
  const SocketFactory& GetSocketFactory() const override { return socketFactory_; }
  void ResolveAccessLists() override;
  void RefreshAccounts() override;
  bool IsHostAllowed(const IClientSession& session, const ResolvedHost& client) override;
  void DenyHostPermanently(const AddressPointer& address, uint32_t failures) override;
  void DenyHostTemporarily(const AddressPointer& address, time_t time) override;
  const ConnectionFilterList& GetConnectionFilterList() const override {
    return connectionFilters_;
  }
  const ConnectionFilterList& GetPortForwardFilterList() const override {
    return portForwardFilters_;
  }
  LoginTables& GetLoginTables() override { return loginTables_; }
  ILogFileDestinationSink* GetLogFileSink() override { return this; }

 protected:
  // ---- Hooks for a daemon; IListenOwner has more. ----
  virtual uint32_t PrepareDaemon() { return 0; }     // before it listens; not 0: it doesn't start
  virtual void ApplyDaemonSettings(KovelConfig&) {}  // after each load
  // A part of TestConfiguration.
  virtual uint32_t TestDaemonSettings(KovelConfig&, bool /*isForReload*/) { return 0; }
  virtual std::vector<ListenEntry> GetListenEntries(const KovelConfig& config) = 0;
  void OnListening(const ListenEntry& entry, IInternetAddress& local) override;  // logs it
  virtual void OnStop() {}
  virtual void OnSettingsApplied() {}  // after a load, and when a log file was begun
  // Whether a new connection is one too many: "Maximum Total Connections".
  virtual bool IsConnectionLimitReached(size_t connections) const;

  KovelConfig& GetOwnConfig() { return *config_; }
  void ReportNormalMode() const;  // for protocols that could be barred by a FIPS mode

  // Brings the sockets in line with GetListenEntries. Returns 0, or a message when none is open.
  uint32_t RefreshListenSockets();
  // For a daemon that doesn't refresh its sockets: logs that they differ from the configuration.
  void WarnOfKeptSockets(ListenSockets::Comparison areAlike);
  bool IsLogSent();  // whether the remote syslog has all records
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
  uint32_t TestListenAddresses();
  uint32_t FailWithoutAddress() const;
  std::shared_ptr<KovelConfig> ReadConfiguration(VReportMessageParams& error) const;
  void PutInForce(const std::shared_ptr<KovelConfig>& config);
  void ApplyConfiguration();
  void SetUpRemoteSyslog();
  using AccountFiles = std::array<struct stat, 2>;  // the user database; denied users
  AccountFiles StatAccountFiles() const;
  void LoadAccounts(const AccountFiles& files);
  void RefreshUserDatabase();

  std::shared_ptr<KovelConfig> config_;  // the one in force, which GetServerConfig hands out
  AccountFiles accountFiles_ = {};       // as they were when they were read
  VReportMessageParams configError_;
  const VUnknownPointer<IHostnameResolver> resolver_ = MakeObject<VHostnameResolver>();
  const SocketFactory socketFactory_;
  LoginTables loginTables_;
  DenyHostsFilterList denyHosts_{loginTables_};
  ConnectionFilterList connectionFilters_, portForwardFilters_;
  SyslogSettings syslogSettings_ = {};
  VUnknownPointer<VSyslogServerDestination> remoteSyslog_;
  LogFileDestination* logFile_ = nullptr;
  bool isLibraryStarted_ = false;
};
