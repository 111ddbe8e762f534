#include "server/daemon/VServerUnix.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <string>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/loop/PendingOutput.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "server/actions/Trigger.h"
#include "server/daemon/DaemonLog.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/ProgramNames.h"
#include "server/daemon/Signals.h"
#include "server/interfaces/ServerMessages.h"
#include "server/remote/RemoteOutage.h"
#include "server/vfs/RenameLock.h"

// How many clients at a time are told why they are refused, as each of them takes a process.
static constexpr size_t kMostRefusalsAtOnce = 10;

static void ReportSystemError(int32_t topic, uint32_t id, int error) {
  VReportMessageParams message(id);
  message.AddMessageInsert(static_cast<uint32_t>(error));
  ReportMessage(topic, message);
}

VServerUnix::~VServerUnix() {
  session_.Release();  // while there still is a server
  SetProcessLoop(nullptr, nullptr);
}

uint32_t VServerUnix::Start() {
  InitEventLoop();
  if (pipe2(notices_, O_CLOEXEC | O_NONBLOCK) != 0) return static_cast<uint32_t>(errno);
  if (const uint32_t error = ReloadConfiguration()) return error;
  RenameLock::OpenFile();
  if (int error; !RemoteOutage::CreateTable(&error)) {
    ReportMessage(topic::kError, VReportMessageParams(static_cast<uint32_t>(error)));
    return static_cast<uint32_t>(error);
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
  if (error == 0 && !WritePidFile()) error = msg::PidFileNotCreated;
  if (error == 0) {
    ReportStarted();
    if (onServing) onServing();
    RunLoop();
  }
  Shutdown();
  // Everything else in a session's process is a copy of the master's. Destroying it would take as
  // long as the whole session did.
  if (masterPid_ != getpid()) _exit(EXIT_SUCCESS);
  return error;
}

VUnicodeString VServerUnix::ChoosePidFile() const {
  return servicePidFile_.IsEmpty() ? GetPidFilename() : servicePidFile_;
}

// False if the file can't be written and systemd waits for it.
bool VServerUnix::WritePidFile() {
  pidFile_ = ChoosePidFile();
  if (pidFile_.IsEmpty() || ::WritePidFile(pidFile_)) return true;
  VReportMessageParams message(msg::PidFileNotCreated);
  const uint32_t cause = static_cast<uint32_t>(VGetLastError());
  message.With(pidFile_).AddMessageInsert(cause);
  ReportMessage(topic::kError, message);
  return servicePidFile_.IsEmpty();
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
    Report(topic::kInformation, msg::ServiceStopped, GetProductTitle());
  }
  session_.Release();
  RestoreSignals();
}

// ---- The loop. ----

void VServerUnix::RequestExit(uint32_t reason) {
  stopRequested_ = true;
  stopReason_ = reason;
}

bool VServerUnix::IsTerminating() const {
  return isTerminating_ || IsSignalNoted(SIGTERM);
}

void VServerUnix::TellMasterOfLogin() {
  TellMaster(ChildKind::User);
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
    // This comes last, as the steps before may register a child that has already ended.
    while (TakeSignal(SIGCHLD)) ReapChildren();
  }
  selector_->Stop();
  selector_->RunOnce();  // runs the calls that are still queued
}

// A session ends as if its client had left, so its log-off commands still run.
void VServerUnix::Terminate() {
  isTerminating_ = true;
  PendingOutput::StopWaiting();
  if (session_) return session_->Terminate(VReportMessageParams(msg::ProcessTerminated));
  RequestExit(msg::ProcessTerminated);
}

bool VServerUnix::MayStop() {
  if (!stopRequested_ || PendingOutput::KeepsProcessAlive()) return false;
  if (std::exchange(countsAsConnection_, false)) StopCountingAsConnection();
  return GetActiveTriggerCount() == 0 && IsLogSent();
}

// The client has left, but commands of its triggers may run for hours.
void VServerUnix::StopCountingAsConnection() {
  GetLoginTables().RemoveUserConnection(getpid());
  TellMaster(ChildKind::Leaving);
}

int VServerUnix::GetLongestWait() const {
  // After RequestExit, the loop must call MayStop every second: no event tells that pending output
  // has stalled for too long.
  constexpr int kLongestWhenStopping = 1000;
  const int wait = timers_->GetWait();
  if (!stopRequested_) return wait;
  return wait < 0 ? kLongestWhenStopping : std::min(wait, kLongestWhenStopping);
}

void VServerUnix::Reload() {
  if (ReloadConfiguration() == 0) {
    Report(topic::kInformation, msg::ConfigurationChanged, GetProductTitle());
    RemoteOutage::ForgetAll();
    OnReloaded();
  }
  RefreshFilters();
}

// ---- Children. ----

void VServerUnix::RegisterChild(pid_t pid, IChildNotify* sink) {
  children_[pid].sink = sink;
  NoteSignal(SIGCHLD);  // the child may have ended already
}

// Calls waitpid only for registered children, as PAM modules wait for their own.
void VServerUnix::ReapChildren() {
  for (auto next = children_.begin(); next != children_.end();) {
    const auto found = next++;
    const pid_t pid = found->first;
    int status = W_EXITCODE(EXIT_FAILURE, 0);  // if other code has waited for the child already
    if (waitpid(pid, &status, WNOHANG) == 0) continue;
    const Child child = std::move(found->second);
    children_.erase(found);
    if (child.kind != ChildKind::Program) OnSessionEnded(pid, child, status);
    if (child.sink) child.sink->OnChildExit(pid, status);
  }
}

void VServerUnix::OnSessionEnded(pid_t pid, const Child& child, int status) {
  GetLoginTables().RemoveUserConnection(pid);  // a process that was killed hasn't done so itself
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

// The network that may belong to one client as a whole: with IPv6 a /48, as providers assign it to
// a site; with IPv4 the address alone.
static VString GetNetwork(const IInternetAddress& client) {
  return FormatClientNetwork(client, /*prefix=*/48);
}

static void LogConnection(const VReportMessageParams& message, IInternetAddress* local,
                          IInternetAddress* client) {
  VLogEvent event(topic::kConnection);
  event.SetClientAddress(client);
  event.SetServerAddress(local);
  event.SetReportMessage(message);
  PostLogEvent(event);
}

static void ReportAcceptFailure(SocketStatus status, IInternetAddress* local,
                                IInternetAddress* client) {
  VReportMessageParams message(msg::AcceptFailed);
  message.AddFormattedInsert(L"%1!u!", status);
  message.AddMessageInsert(status);
  LogConnection(message, local, client);
}

// Only the session's process keeps the connection; the master closes its copy.
void VServerUnix::OnAccept(void* context, SocketStatus status, ISocket* socket,
                           IInternetAddress* local, IInternetAddress* client) {
  // These say that the listen socket has been closed.
  if (status == msg::SocketClosed || status == msg::OperationAborted) return;
  if (status != 0) return ReportAcceptFailure(status, local, client);

  const ListenEntry* const entry = listenSockets_.FindEntry(context);
  if (!entry) return socket->Close();
  VReportMessageParams refusal;
  if (!AdmitConnection(refusal, local, client)) return socket->Close();
  const bool isRefused = refusal.GetMessageId() != 0;
  const Child child{.kind = isRefused ? ChildKind::Refusal : ChildKind::Stranger,
                    .session = CommonClientSession::TakeSessionNumber(),
                    .network = GetNetwork(*client)};
  if (runMode_ != RunMode::Debug && !ForkSession(child)) return socket->Close();

  const std::shared_ptr<void> settings = entry->settings;
  listenSockets_.CloseAll();
  countsAsConnection_ = !isRefused;
  session_ = CreateClientSession();
  session_->SetRefusal(refusal);
  session_->Start(settings.get(), socket, local, client);
  session_->CheckConnectionAllowed();  // serves the client or refuses it
}

// If false, the master closes the connection without an answer. If true with a message in
// `refusal`, the new session only refuses the client with that message.
bool VServerUnix::AdmitConnection(VReportMessageParams& refusal, IInternetAddress* local,
                                  IInternetAddress* client) {
  VServer::RefreshFilters();
  TakeNotices();
  if (IsConnectionLimitReached(CountChildren(ChildKind::Stranger) +
                               CountChildren(ChildKind::User))) {
    refusal.Reset(msg::ConnectionLimitExceeded);
    LogConnection(refusal, local, client);
    if (!GetOwnConfig().SendDisconnectErrorsToClient) return false;
    return CountChildren(ChildKind::Refusal) < kMostRefusalsAtOnce;
  }
  if (HasRoomForStranger(*local, *client)) return true;
  LogConnection(VReportMessageParams(msg::TooManyStrangers), local, client);
  return false;
}

// At most 500 clients may be without a log-in at a time. Those from one network may take half of
// these places, and half of "Maximum Total Connections", so that nobody keeps others out by opening
// connections. Clients on this machine may take all, as a proxy here may bring all connections.
bool VServerUnix::HasRoomForStranger(const IInternetAddress& local,
                                     const IInternetAddress& client) const {
  constexpr size_t kMost = 500;
  if (CountChildren(ChildKind::Stranger) >= kMost) return false;
  const size_t neighbours = CountChildren(ChildKind::Stranger, GetNetwork(client));
  const bool hasHalf = 2 * neighbours >= kMost || IsConnectionLimitReached(2 * neighbours);
  return !hasHalf || IsSameHost(local, client);
}

size_t VServerUnix::CountChildren(ChildKind kind, const std::optional<VString>& network) const {
  return static_cast<size_t>(std::ranges::count_if(children_, [&](const auto& entry) {
    const Child& child = entry.second;
    return child.kind == kind && (!network || child.network == *network);
  }));
}

void VServerUnix::TellMaster(ChildKind kind) const {
  const Notice notice = {getpid(), kind};
  [[maybe_unused]] const ssize_t written = write(notices_[1], &notice, sizeof notice);
}

void VServerUnix::TakeNotices() {
  for (Notice notice; read(notices_[0], &notice, sizeof notice) == sizeof notice;) {
    const auto child = children_.find(notice.process);
    if (child != children_.end()) child->second.kind = notice.kind;
  }
}

// Returns true in the new process, and false in the master.
bool VServerUnix::ForkSession(const Child& child) {
  const pid_t pid = fork();
  if (pid == 0) {
    BeginSessionProcess();
    return true;
  }
  if (pid == -1) {
    ReportSystemError(topic::kError, msg::SessionForkFailed, errno);
    return false;
  }
  children_[pid] = child;
  return false;
}

// Drops the copies that fork has made of the master's deferred calls, timers, log queues, children
// and triggers.
void VServerUnix::BeginSessionProcess() {
  setsid();  // so that the system's scheduler gives each session the same share of the processors
  selector_->ResetAfterFork();
  timers_ = MakeObject<VTimerQueue>();
  SetProcessLoop(selector_.Get(), timers_.Get());
  GetReportRouter().ResetAfterFork();
  OpenSyslog();
  children_.clear();
  ForgetActiveTriggers();
}
