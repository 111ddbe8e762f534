#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "Library/VUtils/net/ISocket.h"
#include "server/interfaces/IClientSession.h"

class LoginTables;

// The exit status of a session's process in which PAM or the account database hasn't answered.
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

  // Only registered children are reaped. The sink may be null; registering again replaces it.
  virtual void RegisterChild(pid_t pid, IChildNotify* sink) = 0;
  // Ends this process once its triggers have run and its log is sent. The reason is logged unless
  // it is 0.
  virtual void RequestExit(uint32_t reason) = 0;
  virtual bool IsTerminating() const { return false; }  // SIGTERM came, handled yet or not
  // The session's client has logged in, and no longer counts as one without a log-in.
  virtual void NoteLogin() {}

  // Looks up the accounts and groups that the access lists name. To be called before anything
  // depends on a user's rights.
  virtual void ResolveAccessLists() {}
  // Rereads the user database and the file of denied users, if they have changed.
  virtual void RefreshAccounts() {}

  // ---- Who may connect. ----
  virtual bool IsHostAllowed(const IClientSession& session, const ResolvedHost& client) = 0;
  virtual void DenyHostPermanently(const AddressPointer& address, uint32_t failures) = 0;
  virtual void DenyHostTemporarily(const AddressPointer& address, time_t time) = 0;
  virtual const ConnectionFilterList& GetConnectionFilterList() const = 0;
  virtual const ConnectionFilterList& GetPortForwardFilterList() const = 0;
  virtual LoginTables& GetLoginTables() = 0;  // shared by all processes of the daemon

  // ---- Logs. ----
  virtual void AddLogTopics(const KovelConfig& config,
                            VReportMessageDestination& destination) const = 0;  // its protocol's
  virtual ILogFileDestinationSink* GetLogFileSink() = 0;
};

// The process's daemon; null in programs that are none. Set by its constructor.
ITervox* GetServer();
void SetServer(ITervox* server);
