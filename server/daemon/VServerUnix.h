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

  virtual VUnicodeString GetPidFilename() const = 0;

  // ITervox
  void RegisterChild(pid_t pid, IChildNotify* sink) override;
  void RequestStop(uint32_t reason) override;
  bool IsTerminating() const override;
  void KeepSession() override;
  void ReleaseSession() override;

 protected:
  // ---- Hooks for a daemon. ----
  virtual uint32_t RegisterServices() = 0;  // 0 or a message; the configuration is in force
  // Called in the new session process. When `refusal` has a message identifier, hand it to
  // SetRefusal.
  virtual VUnknownPointer<CommonClientSession> CreateClientSession(
      const VReportMessageParams& refusal) = 0;
  // What a client hears first, and all that he hears when he has ended his side already.
  virtual VString GetGreeting(const ListenEntry&) const { return {}; }
  virtual void ReportStarted();  // logs the application name and the version
  virtual void OnReloaded() {}   // in the master, after SIGHUP has loaded a valid configuration
  virtual void OnSessionProcessEnded(pid_t) {}  // in the master, also for a killed process

 private:
  enum class ChildKind { Program, Session, Refusal };
  struct Child {
    VUnknownPointer<IChildNotify> sink;
    ChildKind kind = ChildKind::Program;
    uint32_t session = 0;  // its number
  };

  // IListenSocketSink: a connection was accepted.
  void OnAccept(void* context, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* client) override;
  void Dismiss(const ListenEntry& entry, ISocket& socket, IInternetAddress* local,
               IInternetAddress& client);
  bool AdmitConnection(VReportMessageParams& refusal, IInternetAddress* local,
                       IInternetAddress* client);
  bool TakePlaceOfStranger(IInternetAddress& client);
  void LimitRefusal();
  bool ForkSession(ChildKind kind, IInternetAddress& client);
  void BeginSessionProcess();
  void MakeRoomForStranger(IInternetAddress& client);

  void InitEventLoop();
  void RunLoop();
  void Terminate();
  bool MayStop();
  void Linger();
  int GetLongestWait() const;
  void Reload();
  void UpdatePidFile();
  bool KeepServicePidFile();
  void ReapChildren();
  size_t CountChildren(ChildKind kind) const;
  void OnSessionEnded(pid_t pid, const Child& child, int status);
  void Shutdown();

  RunMode runMode_ = RunMode::Daemon;
  VUnknownPointer<VSelector> selector_;
  VUnknownPointer<VTimerQueue> timers_;
  bool isTerminating_ = false;
  bool stopRequested_ = false;
  bool isKept_ = false;  // its client has logged in
  VFileTime lingersSince_ = 0;
  bool hasLeft_ = false;  // a session's client, or he was refused: it counts as no connection
  uint32_t stopReason_ = 0;
  pid_t masterPid_ = -1;
  VUnicodeString pidFile_;  // that was written, whatever the configuration says since
  const VUnicodeString servicePidFile_ = TakeServicePidFilename();

  std::map<pid_t, Child> children_;
  VUnknownPointer<CommonClientSession> session_;  // in a session's process
};
