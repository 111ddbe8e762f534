#pragma once

#include <functional>
#include <map>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/loop/VTimerQueue.h"
#include "server/daemon/DaemonCommandLine.h"
#include "server/daemon/PidFile.h"
#include "server/daemon/VServer.h"
#include "server/session/CommonClientSession.h"

// The processes of a daemon. The master accepts connections and forks a process for each; master
// and sessions run the same loop: turns of the selector, due timers, ended children, and, in the
// master, reloads on SIGHUP. Both leave on SIGTERM.
class VServerUnix : public VServer {
 public:
  ~VServerUnix() override;

  void SetRunMode(RunMode mode) { runMode_ = mode; }

  // Creates the event loop, loads the configuration and calls RegisterServices. Returns 0 or the
  // failure's message.
  uint32_t Start();
  // Listens, calls `onServing` and serves until the process is to end. Returns only in the master:
  // session processes exit inside it.
  uint32_t Run(const std::function<void()>& onServing = {});

  // Where the master's process number stands: in the file that systemd names for the service, else
  // in that of the configuration.
  VUnicodeString GetPidFile() const;

  // ITervox
  void RegisterChild(pid_t pid, IChildNotify* sink) override;
  void RequestExit(uint32_t reason) override;
  bool IsTerminating() const override;
  void NoteLogin() override;

 protected:
  // ---- Hooks for a daemon. ----
  virtual VUnicodeString GetPidFilename() const = 0;
  virtual uint32_t RegisterServices() = 0;  // 0 or a message; the configuration is in force
  // Called in the new session process.
  virtual VUnknownPointer<CommonClientSession> CreateClientSession() = 0;
  virtual void ReportStarted();  // logs the application name and the version
  virtual void OnReloaded() {}   // in the master, after SIGHUP has loaded a valid configuration
  virtual void OnSessionProcessEnded(pid_t) {}  // in the master, also for a killed process

 private:
  enum class ChildKind {
    Program,
    Stranger,  // a session whose client has not logged in
    User,      // one whose client has
    Leaving,   // one without a client, which only waits for commands
    Refusal,   // tells a client that there are too many
  };
  struct Child {
    VUnknownPointer<IChildNotify> sink{};
    ChildKind kind = ChildKind::Program;
    uint32_t session = 0;  // its number
    VString network{};     // the client's
  };
  // By this a session tells the master its new kind.
  struct Notice {
    pid_t session;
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
  bool MayStop();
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
  VUnicodeString pidFile_;  // as it was written, whatever the configuration says since
  const VUnicodeString servicePidFile_ = TakeServicePidFilename();

  std::map<pid_t, Child> children_;
  int notices_[2] = {-1, -1};                     // a pipe from all sessions to the master
  VUnknownPointer<CommonClientSession> session_;  // in a session's process
};
