#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "Library/VUtils/net/ISocket.h"
#include "server/interfaces/IClientSession.h"

class LoginTables;

// The exit status of a session's process that has waited in vain for PAM or the account database.
inline constexpr int kLoginStuck = 75;

// The callback for a child process's exit.
class IChildNotify : public IUnknown {
 public:
  virtual void OnChildExit(pid_t pid, int status) = 0;  // status as waitpid gives it
};

// The daemon's server object, in the master and in every session process.
class ITervox {
 public:
  virtual ~ITervox() = default;

  virtual VUnicodeString GetProductTitle() const = 0;  // «Tervox SSH2»
  virtual bool IsRunningAsRoot() const = 0;
  virtual VUnicodeString GetConfigFolder() const = 0;

  virtual IHostnameResolver& GetHostnameResolver() = 0;
  virtual const SocketFactory& GetSocketFactory() const = 0;

  // The server calls waitpid only for registered children. `sink` may be null. If a child is
  // registered again, the new sink replaces the old one.
  virtual void RegisterChild(pid_t pid, IChildNotify* sink) = 0;
  // Asks this process, the master or a session's, to end once its output and its log are sent and
  // the commands of its triggers have ended. `reason` is a message to log, or 0.
  virtual void RequestExit(uint32_t reason) = 0;
  virtual bool IsTerminating() const { return false; }  // whether SIGTERM has come
  // Tells the master that this session's client has logged in. The master limits the number of
  // clients without a log-in.
  virtual void TellMasterOfLogin() {}

  // Looks up the accounts and groups that the access lists name. Called at each log-in before the
  // user's rights are checked, as accounts may have changed since the configuration was loaded.
  virtual void ResolveAccessLists() {}
  // Rereads the user database and the file of denied users, if they have changed.
  virtual void RefreshAccounts() {}

  // ---- Who may connect. ----
  // False if the client is banned, which is logged.
  virtual bool IsHostAllowed(const IClientSession& session, const ResolvedHost& client) = 0;
  virtual void DenyHostPermanently(const AddressPointer& address, uint32_t failures) = 0;
  virtual void DenyHostTemporarily(const AddressPointer& address, time_t bannedAt) = 0;
  virtual const ConnectionFilterList& GetConnectionFilterList() const = 0;
  virtual const ConnectionFilterList& GetPortForwardFilterList() const = 0;
  virtual LoginTables& GetLoginTables() = 0;  // shared by all processes of the daemon

  // ---- Logs. ----
  // Adds the log topics of this daemon's protocol that `config` switches on.
  virtual void AddLogTopics(const KovelConfig& config,
                            VReportMessageDestination& destination) const = 0;
  virtual ILogFileDestinationSink* GetLogFileSink() = 0;  // told of each new log file
};

// The server object of this process, which its constructor sets. Null in programs that aren't
// daemons.
ITervox* GetServer();
void SetServer(ITervox* server);
