#include "server/daemon/VServerUnix.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <string>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/loop/PendingOutput.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/DepartedClient.h"
#include "server/daemon/ProcessIdentity.h"
#include "server/daemon/Signals.h"
#include "server/interfaces/ServerMessages.h"
#include "server/remote/RemoteOutage.h"
#include "server/vfs/RenameLock.h"

// Telling a client why it is refused takes a process, so only so many are told at a time, and for
// so long.
static constexpr size_t kMostRefusalsAtOnce = 10;
static constexpr uint32_t kRefusalSeconds = 5;

static void ReportSystemError(int32_t topic, uint32_t id, int error) {
  VReportMessageParams message(id);
  message.AddMessageInsert(static_cast<uint32_t>(error));
  ReportMessage(topic, message);
}

static uint32_t OpenCommonTables() {
  constexpr bool (*kTables[])(int* error) = {
      [](int* error) { return RemoteOutage::OpenTable(error); },
  };
  int lacking = RenameLock::OpenFile() ? 0 : errno;
  for (const auto open : kTables) {
    int error = 0;
    if (!open(&error)) return static_cast<uint32_t>(error);
    if (error != 0) lacking = error;
  }
  if (lacking != 0) ReportSystemError(topic::kWarning, msg::NothingInCommon, lacking);
  return 0;
}

VServerUnix::~VServerUnix() {
  session_.Release();  // while there still is a server
  SetProcessLoop(nullptr, nullptr);
}

uint32_t VServerUnix::Start() {
  InitEventLoop();
  if (const uint32_t error = ReloadConfiguration()) return error;
  if (const uint32_t error = OpenCommonTables()) {
    ReportMessage(topic::kError, VReportMessageParams(error));
    return error;
  }
  return RegisterServices();
}

void VServerUnix::InitEventLoop() {
  selector_ = MakeObject<VSelector>();
  timers_ = MakeObject<VTimerQueue>();
  SetProcessLoop(selector_.Get(), timers_.Get());
  CatchSignals(selector_.Get());
}

uint32_t VServerUnix::Run(const std::function<void()>& onServing) {
  masterPid_ = getpid();
  uint32_t error = PrepareDaemon();
  if (error == 0) error = RefreshListenSockets();
  if (error == 0 && !KeepServicePidFile()) error = msg::PidFileNotCreated;
  if (error == 0) {
    UpdatePidFile();
    WritePidFile(GetLastingPidFilename());
    ReportStarted();
    if (onServing) onServing();
    RunLoop();
  }
  Shutdown();
  // What else a session's process has is a copy of the master's. Taking it down would cost as much
  // as the whole session did.
  if (masterPid_ != getpid()) _exit(EXIT_SUCCESS);
  return error;
}

static bool WriteOrReport(const VUnicodeString& pidFile) {
  if (WritePidFile(pidFile)) return true;
  VReportMessageParams message(msg::PidFileNotCreated);
  const uint32_t cause = static_cast<uint32_t>(VGetLastError());
  message.With(pidFile).AddMessageInsert(cause);
  ReportMessage(topic::kError, message);
  return false;
}

static bool WarnIfOfAnother(const VUnicodeString& pidFile) {
  const pid_t owner = ReadPidFile(pidFile);
  if (!ServesAnotherConfiguration(owner)) return false;
  Report(topic::kWarning, msg::PidFileOfAnother, pidFile, std::to_string(owner));
  return true;
}

void VServerUnix::UpdatePidFile() {
  const VUnicodeString wanted = GetPidFilename();
  if (wanted != pidFile_) {
    DeletePidFile(pidFile_);  // first: both names may lead to one file
    if (!WarnIfOfAnother(wanted) && WriteOrReport(wanted)) {
      pidFile_ = wanted;
    } else if (!pidFile_.IsEmpty()) {
      WritePidFile(pidFile_);
    }
  }
  KeepServicePidFile();  // which may have been deleted
}

// systemd must never find it empty, and waits for it at the start, even if it is another's.
bool VServerUnix::KeepServicePidFile() {
  if (servicePidFile_.IsEmpty() || ReadPidFile(servicePidFile_) == getpid()) return true;
  WarnIfOfAnother(servicePidFile_);
  return WriteOrReport(servicePidFile_);
}

void VServerUnix::ReportStarted() {
  Report(topic::kInformation, msg::DaemonStarted, GetApplicationName(),
         FormatVersionText(kProductVersion));
}

void VServerUnix::Shutdown() {
  if (session_) session_->Shutdown();
  listenSockets_.CloseAll();
  CloseRemoteSyslog();
  OnStop();
  if (stopReason_ != 0) Report(topic::kDebug, stopReason_);
  if (masterPid_ == getpid()) {
    DeletePidFile(pidFile_);
    DeletePidFile(servicePidFile_);
    DeletePidFile(GetLastingPidFilename());
    Report(topic::kInformation, msg::ServiceStopped, GetProductTitle());
  }
  session_.Release();
  RestoreSignals();
}

// ---- The loop. ----

void VServerUnix::RequestStop(uint32_t reason) {
  stopRequested_ = true;
  stopReason_ = reason;
}

bool VServerUnix::IsTerminating() const {
  return isTerminating_ || IsSignalNoted(SIGTERM);
}

void VServerUnix::KeepSession() {
  if (!GetGlobalData().KeepStranger(getpid())) return;  // the signal is on its way
  IgnoreGivingWay();
  isKept_ = true;
}

void VServerUnix::RunLoop() {
  while (!MayStop()) {
    int error;
    if (selector_->RunOnce(&error, GetLongestWait()) == LoopResult::PollFailed) {
      ReportSystemError(topic::kError, msg::SelectFailed, error);
    }
    if (TakeSignal(SIGTERM)) Terminate();
    if (TakeSignal(SIGHUP) && !session_) Reload();
    timers_->RunDueTimers();
    // Last, as any of the others may have registered a child that has ended already.
    while (TakeSignal(SIGCHLD)) ReapChildren();
  }
  selector_->Stop();
  selector_->RunOnce();  // what is still queued
}

// A session ends as if the client had left: what follows a log-out is still to be done.
void VServerUnix::Terminate() {
  isTerminating_ = true;
  PendingOutput::StopWaiting();
  if (session_) return session_->Terminate(VReportMessageParams(msg::ProcessTerminated));
  RequestStop(msg::ProcessTerminated);
}

// A session whose client has gone may have commands that wait for hours. It is no connection then.
bool VServerUnix::MayStop() {
  if (!stopRequested_) return false;
  if (PendingOutput::KeepsProcessAlive()) {
    Linger();
    return false;
  }
  if (session_ && !std::exchange(hasLeft_, true)) {
    GetGlobalData().RemoveUserConnection(getpid());
    GetGlobalData().AddLeaving(getpid());
  }
  return GetActiveTriggerCount() == 0 && IsLogSent();
}

// Whoever takes what is left by and by gives way, and counts for no user any more.
void VServerUnix::Linger() {
  const VFileTime now = VGetMonotonicTime();
  if (lingersSince_ == 0) lingersSince_ = now;
  if (now - lingersSince_ > kFileTimeSecond) ReleaseSession();
}

int VServerUnix::GetLongestWait() const {
  // No event tells that what holds up the end has stalled for too long.
  constexpr int kLongestWhenStopping = 1000;
  const int wait = timers_->GetWait();
  if (!stopRequested_) return wait;
  return wait < 0 ? kLongestWhenStopping : std::min(wait, kLongestWhenStopping);
}

void VServerUnix::Reload() {
  if (ReloadConfiguration() == 0) {
    Report(topic::kInformation, msg::ConfigurationChanged, GetProductTitle());
    UpdatePidFile();
    RemoteOutage::ForgetAll();
    OnReloaded();
  }
  RefreshFilters();
}

// ---- Children. ----

void VServerUnix::RegisterChild(pid_t pid, IChildNotify* sink) {
  children_[pid].sink = sink;
  NoteSignal(SIGCHLD);  // it may have ended before
}

// Waits for these alone: PAM modules have children of their own, whose status is for them.
void VServerUnix::ReapChildren() {
  for (auto next = children_.begin(); next != children_.end();) {
    const auto found = next++;
    const pid_t pid = found->first;
    int status = W_EXITCODE(EXIT_FAILURE, 0);  // of one that somebody else has waited for
    if (waitpid(pid, &status, WNOHANG) == 0) continue;
    const Child child = std::move(found->second);
    children_.erase(found);
    if (child.kind != ChildKind::Program) OnSessionEnded(pid, child, status);
    if (child.sink) child.sink->OnChildExit(pid, status);
  }
}

void VServerUnix::OnSessionEnded(pid_t pid, const Child& child, int status) {
  GetGlobalData().RemoveUserConnection(pid);  // in case that it was killed
  GetGlobalData().RemoveStranger(pid);
  OnSessionProcessEnded(pid);
  if (WIFEXITED(status) && WEXITSTATUS(status) == kLoginStuck) {
    VReportMessageParams message(msg::LoginStuck);
    message.AddFormattedInsert(L"%1!05d!", static_cast<uint64_t>(child.session));
    return ReportMessage(topic::kError, message);
  }
  VReportMessageParams message(msg::ChildEnded);
  message.AddFormattedInsert(L"%1!05d!", static_cast<uint64_t>(pid));
  message.AddFormattedInsert(L"%1!05d!", static_cast<uint64_t>(status));
  ReportMessage(topic::kDebug, message);
}

// ---- Connections. ----

static void LogConnection(const VReportMessageParams& message, IInternetAddress* local,
                          IInternetAddress* client) {
  VLogEvent event(topic::kConnection);
  event.SetClientAddress(client);
  event.SetServerAddress(local);
  event.SetReportMessage(message);
  PostLogEvent(event);
}

static void EndStranger(pid_t process, IInternetAddress& newcomer) {
  kill(process, SIGUSR1);
  VReportMessageParams message(msg::StrangerEnded);
  LogConnection(message.With(std::to_string(process)), nullptr, &newcomer);
}

static void ReportAcceptFailure(SocketStatus status, IInternetAddress* local,
                                IInternetAddress* client) {
  VReportMessageParams message(msg::AcceptFailed);
  message.AddFormattedInsert(L"%1!u!", status);
  message.AddMessageInsert(status);
  LogConnection(message, local, client);
}

// The connection belongs to the session's process; any other closes it.
void VServerUnix::OnAccept(void* context, SocketStatus status, ISocket* socket,
                           IInternetAddress* local, IInternetAddress* client) {
  // The listening socket was closed.
  if (status == msg::NetworkNameGone || status == msg::OperationAborted) return;
  if (status != 0) return ReportAcceptFailure(status, local, client);

  const ListenEntry* const entry = listenSockets_.FindEntry(context);
  if (!entry) return socket->Close();
  if (HasClientLeft(*socket, *entry)) return Dismiss(*entry, *socket, local, *client);
  VReportMessageParams refusal;
  if (!AdmitConnection(refusal, local, client)) return socket->Close();
  const bool isRefused = refusal.GetMessageId() != 0;
  const ChildKind kind = isRefused ? ChildKind::Refusal : ChildKind::Session;
  if (runMode_ != RunMode::Debug && !ForkSession(kind, *client)) return socket->Close();

  const std::shared_ptr<void> settings = entry->context;
  listenSockets_.CloseAll();
  hasLeft_ = isRefused;
  if (isRefused) LimitRefusal();
  session_ = CreateClientSession(refusal);
  session_->Start(settings.get(), socket, local, client);
  session_->CheckConnectionAllowed();
}

void VServerUnix::Dismiss(const ListenEntry& entry, ISocket& socket, IInternetAddress* local,
                          IInternetAddress& client) {
  VReportMessageParams message(msg::ClientLeftEarly);
  LogConnection(message.With(client.ToString(/*withPort=*/true)), local, &client);
  VServer::RefreshFilters();
  const bool isAllowed = JudgeClient(client) == FilterAnswer::Allowed;
  DismissClient(socket, isAllowed ? GetGreeting(entry) : VString());
}

// With a refusal the session only tells the client of it.
bool VServerUnix::AdmitConnection(VReportMessageParams& refusal, IInternetAddress* local,
                                  IInternetAddress* client) {
  VServer::RefreshFilters();
  const size_t leaving = GetGlobalData().CountLeaving();  // however long their clients take
  if (IsConnectionLimitReached(CountChildren(ChildKind::Session) - leaving) &&
      !TakePlaceOfStranger(*client)) {
    refusal.Reset(msg::ConnectionLimitExceeded);
    LogConnection(refusal, local, client);
    if (!GetOwnConfig().SendDisconnectErrorsToClient) return false;
    if (CountChildren(ChildKind::Refusal) >= kMostRefusalsAtOnce) return false;
  }
  return true;
}

// Only users, and as many strangers as there are of him, keep a client out.
bool VServerUnix::TakePlaceOfStranger(IInternetAddress& client) {
  if (JudgeClient(client) == FilterAnswer::Denied) return false;
  const pid_t ended = GetGlobalData().TakeStrangerFor(client);
  if (ended != 0) EndStranger(ended, client);
  return ended != 0;
}

size_t VServerUnix::CountChildren(ChildKind kind) const {
  return static_cast<size_t>(std::ranges::count_if(
      children_, [kind](const auto& child) { return child.second.kind == kind; }));
}

// Ends the process that tells a client of its refusal, should the client not read it or not begin
// with TLS.
void VServerUnix::LimitRefusal() {
  class Limit final : public VUnknown<ITimer> {
    void OnTimer(IUnknown*, void*) override {
      PendingOutput::StopWaiting();
      GetServer()->RequestStop(msg::ConnectionLimitExceeded);
    }
  };
  // The queue keeps it until it fires.
  const VUnknownPointer<VTimerQueue::TimerEntry> timer(
      timers_->CreateTimerSeconds(kRefusalSeconds, MakeObject<Limit>().Get(), nullptr));
}

// True in the new process.
bool VServerUnix::ForkSession(ChildKind kind, IInternetAddress& client) {
  const pid_t pid = fork();
  if (pid == 0) {
    BeginSessionProcess();
    // The others have no place that one could take.
    if (kind == ChildKind::Session) MakeRoomForStranger(client);
    return true;
  }
  if (pid == -1) {
    ReportSystemError(topic::kError, msg::SessionForkFailed, errno);
    return false;
  }
  children_[pid].kind = kind;
  children_[pid].session = CommonClientSession::IncrementSessionCounter();
  return false;
}

// Whoever opens connections and doesn't log in must not fill the table of processes, nor keep out
// others, who may take a minute to log in.
void VServerUnix::MakeRoomForStranger(IInternetAddress& client) {
  if (const pid_t ended = GetGlobalData().AddStranger(getpid(), client)) EndStranger(ended, client);
}

void VServerUnix::ReleaseSession() {
  if (!std::exchange(isKept_, false)) return;
  HeedGivingWay();
  GetGlobalData().RemoveUserConnection(getpid());
  const pid_t ended = GetGlobalData().AddFormerUser(getpid());
  if (ended != 0) EndStranger(ended, *session_->GetClientAddress());
}

// Deferred calls, timers, log queues, children and triggers of the master stay with the master: the
// copies that fork has made of them are dropped.
void VServerUnix::BeginSessionProcess() {
  setsid();  // the system shares the processors between such groups, and then within each
  selector_->ResetAfterFork();
  timers_ = MakeObject<VTimerQueue>();
  SetProcessLoop(selector_.Get(), timers_.Get());
  GetReportRouter().ResetAfterFork();
  children_.clear();
  ForgetActiveTriggers();
}
