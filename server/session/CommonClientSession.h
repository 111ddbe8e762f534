#pragma once

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/net/VThrottleSocket.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "server/actions/TriggerFileTransferredList.h"
#include "server/actions/TriggerQueue.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/SessionLog.h"
#include "server/session/Login.h"
#include "server/session/LoginFailures.h"
#include "server/session/Subconfiguration.h"

// What the sessions of all daemons have in common. A session has a process of its own, and runs on
// that process's event loop. Its life:
//
// 1. The server calls Start with the connection, then CheckConnectionAllowed. This asks the
//    connection filters and the denied hosts, and calls StartProtocol or ends the session.
// 2. The client names a user and proves who it is. FTPS and HTTPS call LogInWithPassword. In SSH a
//    log-in may take several methods, so AuthenticationService calls the functions of IUser itself.
// 3. The daemon calls FireLoginTriggers and AdmitUser, and for FTPS and SSH CountUserConnection.
//    Then it serves the user.
// 4. When the user logs off or the client leaves, the daemon calls FireLogoutTriggers. (Web log-ins
//    outlive connections, so HTTPS fires these triggers in TokenManager.) LogOff ends the PAM
//    session, and an FTPS or HTTPS client may log in as another user.
// 5. The server calls Shutdown, which logs off if nothing else has, and the process ends.
//
// All this runs as the daemon, PAM's modules and the commands of triggers included. The user's own
// files, such as keys and .tervoxrc, are read as the user (see RunAs.h).
class CommonClientSession : public VUnknown<IClientSession> {
 public:
  using UserFactory = UserPointer (*)(uint32_t sessionId);

  // The session's number is normally the one that TakeSessionNumber has just returned. An HTTPS
  // session gives 0, as it gets its number only at the log-in.
  explicit CommonClientSession(UserFactory createUser, std::optional<uint32_t> number = {});

  // Called for each connection, before the master forks the session's process.
  static uint32_t TakeSessionNumber();

  // Unless `message` is empty, CheckConnectionAllowed refuses the client with it.
  void SetRefusal(const VReportMessageParams& message) { refusal_ = message; }
  // Takes the connection, but doesn't serve it yet. `listenContext` is the ListenEntry's, and valid
  // during this call only.
  virtual void Start(void* listenContext, ISocket* socket, IInternetAddress* local,
                     IInternetAddress* client) = 0;
  // Starts the protocol if the client may connect, and otherwise refuses the client.
  void CheckConnectionAllowed();
  // Called at time-outs and at SIGTERM. Ends the session at once, but in order: the user is logged
  // off, and the triggers fire. SSH and FTPS tell the client the reason.
  virtual void Terminate(const VReportMessageParams& reason) = 0;
  // Logs the user off, even if there still are references to the user or the session.
  virtual void Shutdown();
  bool IsEnding() const override;

  // IClientSession
  uint32_t GetSessionId() const override { return number_; }
  void SetLogEventInfo(VLogEvent& event) const override;
  AddressPointer GetClientAddress() const override { return client_; }
  AddressPointer GetServerAddress() const override { return local_; }
  UserPointer GetUser() const override { return user_; }
  std::shared_ptr<const KovelConfig> GetConfig() const override;
  bool ApplyUserSubconfiguration() override;
  void DropUserSubconfiguration() override;
  const ConnectionFilterList& GetConnectionFilterList() const override;
  const ConnectionFilterList& GetPortForwardFilterList() const override;
  bool OnAuthenticationFailure() override;
  bool IsClientBanned() const override;
  bool IsUserBarred() override;
  void RecordLoginSuccess(const char* method) override;
  bool IsLoginAdopted() const override { return isLoginAdopted_; }
  void FireAuthenticationFailedTriggers(bool maximumReached) override;
  TriggerQueue& GetTriggerQueue() override { return *triggerQueue_; }
  TriggerFileTransferredList& GetTransferredFiles() override { return transferredFiles_; }
  void KeepObject(IUnknown* object) override;

 protected:
  // ---- Hooks for a daemon's session class. ----
  virtual void StartProtocol() = 0;     // called if the client may connect
  virtual void EndSession() = 0;        // closes the socket without a reply
  virtual void EndSessionAfterDelay();  // the same, and the process stays for a second
  // Called instead of StartProtocol. Tells the client that it is refused, over SSH also why, and
  // ends the session.
  virtual void RefuseConnection(const VReportMessageParams& message) = 0;
  virtual uint64_t GetIdleSeconds() const = 0;
  struct IdleLimit {
    uint32_t seconds;  // 0: none
    uint32_t message;
  };
  virtual IdleLimit GetIdleLimit() const = 0;  // after a change, call StartIdleTimer again
  virtual void StopTimers();

  // ---- The connection. ----
  // Stores the addresses and applies the sub-configuration of the client's network. If that file
  // can't be read or has an error, CheckConnectionAllowed ends the session.
  void SetConnectionAddresses(IInternetAddress* client, IInternetAddress* local);
  void SetSocket(ISocket* socket) { socket_ = socket; }
  ISocket* GetSocket() const { return socket_.Get(); }
  void ReleaseSocket() { socket_.Release(); }  // called once the protocol owns the socket
  void CloseSocket();
  // The client's host name, which a forward look-up has confirmed. Empty unless a filter needed it.
  const VString& GetClientHostName() const { return host_.name; }
  void SetSessionId(uint32_t number);  // of the session and its user
  // Wraps `inner` for "Bandwidth Limit", which all sockets of a log-in share. Null without a limit.
  VUnknownPointer<VThrottleSocket> CreateThrottle(ISocket* inner);

  // ---- Log-ins of FTPS and HTTPS. ----
  // Logs the previous user off and replaces the user object. False if "Deny Users File" lists the
  // new user, or if the client is banned.
  bool NameUser(const VUnicodeString& name);
  // Logs in the user of NameUser, whom `method` has authenticated: sub-configuration, account
  // checks, PAM session, the service's access right. Logs the user off again if one of them fails.
  LoginResult LogIn(const char* method, const LoginService& service);
  // Calls NameUser, asks the rules that refuse the user whatever the password is, checks the
  // password, and calls LogIn. The time of a refusal doesn't tell whether the password was right.
  LoginResult LogInWithPassword(const VUnicodeString& name, const VString& password,
                                const LoginService& service);
  // Calls NameUser and LogIn for a user whom another process has authenticated. If that process
  // knows the user's umask, this one needn't run the login shell to find it.
  LoginResult AdoptLogin(const VUnicodeString& name, std::optional<mode_t> umask,
                         const LoginService& service);
  bool RecordLoginFailure() { return failedLogins_.Record(*this); }  // true: the session must end
  // Ends the PAM session and drops the user's environment, sub-configuration, connection count and
  // list of transferred files. Fires no trigger. May be called when nobody is logged in.
  void LogOff();

  // ---- After a log-in. ----
  // Counts this connection for the user until LogOff. False, with the reason in `refusal`, if the
  // user has too many connections.
  bool CountUserConnection(VReportMessageParams& refusal);
  void UncountUserConnection();
  // Shows the user's name in the process's title, and tells the master that the client has logged
  // in. False if the user's own connection filters refuse the client, which is logged: the session
  // must end.
  bool AdmitUser();
  void FireLoginTriggers();
  void FireLogoutTriggers();
  bool HasUserSubconfiguration() const { return userSettings_ != nullptr; }

  // ---- Timers and logs. ----
  void StartAuthenticationTimer();
  void CancelAuthenticationTimer() { authenticationTimer_.Cancel(); }
  void StartIdleTimer() { SetIdleTimer(GetIdleLimit().seconds); }
  void CancelIdleTimer() { idleTimer_.Cancel(); }
  int GetDebugLevel() const { return debugLevel_; }  // for the protocol's traces; 0: none

  // LogForSession for this session.
  template <class... Texts>
  void Log(int32_t topic, uint32_t id, const Texts&... texts) const {
    LogForSession(*this, topic, id, texts...);
  }
  void Log(int32_t topic, const VReportMessageParams& message) const {
    LogForSession(*this, topic, message);
  }

 private:
  // Finds the client's host name for the filters, if it has one. False, which is logged, if a
  // look-up fails, or if the name doesn't lead back to the client's address: the owner of an
  // address can give it any name.
  bool FindClientHostName();
  // Whether the user's own connection filters refuse the client, which is logged.
  bool IsUserFiltered();
  // Returns Allowed, or the outcome for a rule that refuses the user whatever the password is.
  LoginOutcome FindRefusal(const LoginService& service);
  LoginResult TryToLogIn(const char* method, const LoginService& service);  // LogIn without LogOff
  bool CanBeBanned() const;  // if not, the client's failed log-ins aren't counted

  const Subconfiguration* GetSettings() const;  // null: the server's configuration applies
  bool LoadSubconfiguration(std::unique_ptr<Subconfiguration>& settings, uint32_t notice,
                            const VUnicodeString& path);
  void UpdateDebugLevel();
  void SetIdleTimer(uint32_t seconds);
  void CheckIdleTime();
  void DisconnectFor(uint32_t message);

  const UserFactory createUser_;
  uint32_t number_;
  UserPointer user_;
  AddressPointer client_, local_;
  SocketPointer socket_;

  // Admission.
  VReportMessageParams refusal_;
  bool isNetworkSubconfigurationValid_ = true;
  HostnameResolution host_;  // the client's address and confirmed name, for filters

  // The log-in.
  bool isUserCounted_ = false;
  LoginFailures failedLogins_;
  bool isLoginAdopted_ = false;
  VUnknownPointer<VThrottleSocketSink> bandwidth_;

  // The user's sub-configuration lies over the network's, which lies over the server's.
  std::unique_ptr<Subconfiguration> networkSettings_, userSettings_;
  bool isUserSubconfigurationApplied_ = false;  // also true if the user has none
  int debugLevel_ = 0;

  Deadline authenticationTimer_;
  Deadline idleTimer_;
  VUnknownPointer<TriggerQueue> triggerQueue_ = MakeObject<TriggerQueue>();
  TriggerFileTransferredList transferredFiles_;
  std::vector<VUnknownPointer<IUnknown>> keptObjects_;
};
