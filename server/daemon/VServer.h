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

  // Starts the SSH library, creates the LoginTables and loads the configuration. False with the
  // reason in `error`. If only the configuration is invalid, the answer is true, and GetConfigError
  // has the reason.
  bool Initialize(VReportMessageParams& error);
  const VReportMessageParams& GetConfigError() const { return configError_; }
  // Returns 0, or the error message of an invalid configuration; the previous one then stays in
  // force. Sets up logs and filters again in both cases. A faulty sub-configuration is logged, and
  // ends only the sessions that need it.
  uint32_t ReloadConfiguration();
  // Rereads the files of denied hosts and users and the user database, if they have changed. (The
  // connection filters are part of the configuration.) Overrides reread more, and run at the start
  // and at a reload; for each connection and for tests, only VServer's function is called.
  virtual void RefreshFilters();
  // Logs faults of the files and listen addresses that the configuration names, without listening.
  // Returns 0, or the message of a fault that would keep clients out. With `isForReload`, tests
  // for the running daemon instead of one that starts.
  uint32_t TestConfiguration(bool isForReload);

  // The daemon's log file, which also gets the records that can't be sent to the remote syslog. The
  // server keeps no reference.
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
  void DenyHostTemporarily(const AddressPointer& address, time_t bannedAt) override;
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
  // Called before the daemon listens. Returns 0, or a message if the daemon can't start.
  virtual uint32_t PrepareDaemon() { return 0; }
  virtual void ApplyDaemonSettings(KovelConfig&) {}  // called after each load
  // Called by TestConfiguration. Returns 0, or the message of a fault.
  virtual uint32_t TestDaemonSettings(KovelConfig&, bool /*isForReload*/) { return 0; }
  virtual std::vector<ListenEntry> GetListenEntries(const KovelConfig& config) = 0;
  void OnListening(const ListenEntry& entry, IInternetAddress& local) override;  // logs it
  virtual void OnStop() {}
  // Called after each load, and at the start of each new log file. FTPS and HTTPS then log that
  // they have no FIPS mode.
  virtual void OnSettingsApplied() {}
  // Whether "Maximum Total Connections" allows no further connection.
  virtual bool IsConnectionLimitReached(size_t connections) const;

  KovelConfig& GetOwnConfig() { return *config_; }
  void ReportNonFipsMode() const;

  // Listens on the addresses of GetListenEntries. Returns 0, or a message if there are none, or if
  // none can be opened.
  uint32_t RefreshListenSockets();
  // Logs if the open sockets differ from the configuration. Called by daemons that don't refresh
  // them after a reload.
  void WarnOfOutdatedListeners(ListenSockets::Comparison areAlike);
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
  AccountFiles accountFiles_ = {};       // the files' status when they were last read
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
