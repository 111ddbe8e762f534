#pragma once

#include "Library/VUtils/loop/Deadline.h"
#include "httpsd/logins/TokenManager.h"
#include "server/daemon/VServerUnix.h"

// The HTTPS daemon: its addresses, the web log-ins of all its processes, and an HttpsClientSession
// for every connection. Addresses and certificates stay as they were at the start.
class HttpsServerUnix final : public VServerUnix {
 public:
  VUnicodeString GetProductTitle() const override { return L"Tervox HTTPS"; }
  VUnicodeString GetPidFilename() const override;
  void AddLogTopics(const KovelConfig& config,
                    VReportMessageDestination& destination) const override;

 private:
  uint32_t RegisterServices() override;  // creates the table of web log-ins
  uint32_t PrepareDaemon() override;
  void OnReloaded() override;
  void OnStop() override { sweepTimer_.Cancel(); }
  void OnSettingsApplied() override { ReportNonFipsMode(); }
  // "Maximum Total Connections" doesn't hold here: a browser opens many connections for one page.
  bool IsConnectionLimitReached(size_t) const override { return false; }

  std::vector<ListenEntry> GetListenEntries(const KovelConfig& config) override;
  bool AcceptListenAddress(const ListenEntry& entry) override;
  void OnListening(const ListenEntry& entry, IInternetAddress& local) override;

  VUnknownPointer<CommonClientSession> CreateClientSession() override;
  void OnSessionProcessEnded(pid_t pid) override;

  void SweepTokens();  // ends expired web log-ins, once a second

  TokenManager tokens_;
  Deadline sweepTimer_;  // runs only in the master, as timers don't survive a fork
};
