#pragma once

#include <functional>
#include <map>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/loop/VTimerQueue.h"
#include "server/daemon/DaemonCommandLine.h"
#include "server/daemon/PidFile.h"
#include "server/daemon/VServer.h"
#include "server/session/CommonClientSession.h"

// The processes of a daemon. The master accepts connections and forks a session's process for each.
// All processes run the same loop, which serves sockets, timers and children that have ended. It
// ends after SIGTERM, and in a session's process also after the client has left, once the commands
// of triggers have ended. At SIGHUP the master reloads the configuration.
class VServerUnix : public VServer {
 public:
  ~VServerUnix() override;

  void SetRunMode(RunMode mode) { runMode_ = mode; }

  // Creates the event loop, reloads the configuration and calls RegisterServices. Returns 0 or the
  // failure's message.
  uint32_t Start();
  // Listens, calls `onServing` and serves until RequestExit. Returns only in the master: the
  // processes of sessions exit inside this function.
  uint32_t Run(const std::function<void()>& onServing = {});

  // The file for the master's process number: the one that systemd names for the service, else that
  // of the configuration.
  VUnicodeString ChoosePidFile() const;

  // ITervox
  void RegisterChild(pid_t pid, IChildNotify* sink) override;
  void RequestExit(uint32_t reason) override;
  bool IsTerminating() const override;
  void TellMasterOfLogin() override;

 protected:
  // ---- Hooks for a daemon. ----
  virtual VUnicodeString GetPidFilename() const = 0;  // that of the configuration
  // Called at the start, once the configuration is in force. Returns 0, or the message of a
  // failure.
  virtual uint32_t RegisterServices() = 0;
  // Called in the new session process.
  virtual VUnknownPointer<CommonClientSession> CreateClientSession() = 0;
  virtual void ReportStarted();  // logs the application name and the version
  // The master calls these after it has reloaded a valid configuration, and when a session's
  // process has ended, even if it was killed.
  virtual void OnReloaded() {}
  virtual void OnSessionProcessEnded(pid_t) {}

 private:
  enum class ChildKind {
    Program,   // no session
    Stranger,  // a session whose client has not logged in
    User,      // a session whose client has logged in
    Leaving,   // a session whose client has left: it only waits for the commands of triggers
    Refusal,   // a session that only tells its client that there are too many connections
  };
  struct Child {
    VUnknownPointer<IChildNotify> sink{};
    ChildKind kind = ChildKind::Program;
    uint32_t session = 0;  // the session's number
    VString network{};     // the client's network
  };
  // What a session's process writes to the master when its kind changes.
  struct Notice {
    pid_t process;
    ChildKind kind;
  };

  // IListenSocketSink: a connection was accepted.
  void OnAccept(void* context, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* client) override;
  bool AdmitConnection(VReportMessageParams& refusal, IInternetAddress* local,
                       IInternetAddress* client);
  bool HasRoomForStranger(const IInternetAddress& local, const IInternetAddress& client) const;
  bool ForkSession(const Child& child);
  void BeginSessionProcess();
  void TellMaster(ChildKind kind) const;
  void TakeNotices();

  void InitEventLoop();
  void RunLoop();
  void Terminate();
  bool MayStop();  // once the client has left, also tells the master to count it no longer
  void StopCountingAsConnection();
  int GetLongestWait() const;
  void Reload();
  bool WritePidFile();
  void ReapChildren();
  size_t CountChildren(ChildKind kind, const std::optional<VString>& network = {}) const;
  void OnSessionEnded(pid_t pid, const Child& child, int status);
  void Shutdown();

  RunMode runMode_ = RunMode::Daemon;
  VUnknownPointer<VSelector> selector_;
  VUnknownPointer<VTimerQueue> timers_;
  bool isTerminating_ = false;
  bool stopRequested_ = false;
  bool countsAsConnection_ = false;  // in a session's process, until its client has left
  uint32_t stopReason_ = 0;
  pid_t masterPid_ = -1;
  VUnicodeString pidFile_;  // the one that was written; the configuration may name another by now
  const VUnicodeString servicePidFile_ = TakeServicePidFilename();

  std::map<pid_t, Child> children_;
  int notices_[2] = {-1, -1};                     // a pipe from all sessions to the master
  VUnknownPointer<CommonClientSession> session_;  // in a session's process
};
