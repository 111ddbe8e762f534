#include <sys/stat.h>
#include <sys/wait.h>

#include <algorithm>

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/interfaces/RunAs.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/channels/SessionChannelUnix.h"
#include "server/users/UserMessages.h"
#include "ssh/packet/ConnectionMessages.h"

using SSH2::SSHPacket;

static SSHPacket::Bytes AsBytes(const VString& text) {
  return {reinterpret_cast<const uint8_t*>(text.c_str()), text.length()};
}

// ---- The start. ----

bool SessionChannelUnix::RunShell(const VString* command, uint32_t right, RequestReply& reply) {
  IUser& user = *session_->GetUser();
  if (!session_->HasRight(right)) {
    const VReportMessageParams refusal = MakeSessionMessage(
        *session_,
        right == access_type::kRemoteExecution ? msg::ExecutionDisabled : msg::ShellAccessDisabled);
    SendToStderr(refusal.GetText());
    LogForSession(*session_, topic::kConnection, refusal);
    reply.Fail();
    CloseChannel();
    return false;
  }

  std::string shell;
  VFileNameToNative(user.GetShell(), shell);
  VString name;
  VSplitPath(shell, name);
  // A shell that runs a command isn't a log-in shell. The user's profile could start another shell
  // in its place, and a command that the user's key prescribes would never run.
  if (!command) return StartProgram(shell.c_str(), {VString("-") + name}, reply);
  return StartProgram(shell.c_str(), {name, "-c", *command}, reply);
}

bool SessionChannelUnix::StartProgram(const VString& path, const std::vector<VString>& arguments,
                                      RequestReply& reply) {
  IUser& user = *session_->GetUser();
  const auto fail = [&](uint32_t message, const auto&... cause) {
    Log(topic::kConnection, message, cause...);
    reply.Fail();
    CloseChannel();
    return false;
  };
  if (x11_) x11_->SaveCookie(environment_);
  ProcessPipes streams = terminal_ ? terminal_->GetProgramStreams() : ProcessPipes();
  VUnicodeString notice;
  streams.onReport = [&](uint32_t step, int error) {
    return LogStartFailure(step, error, path, notice);
  };
  user.StartProcess(streams, path, arguments, environment_);
  if (streams.process == -1) {
    const int error = VGetLastError();
    const bool hasNoPipes = error == EMFILE || error == ENFILE;  // fork has other errors
    // The first insert is only a label: IUser::StartProcess makes the pipes.
    return hasNoPipes ? fail(msg::ProgramStreamFailed, L"SessionChannelUnix::CreatePipes",
                             ErrorText{error})
                      : fail(msg::ProgramNotForked, ErrorText{error});
  }
  streams.onReport = {};
  // Even if the program couldn't be executed, there is a child, whose exit status the client gets.
  program_ = streams.process;
  isRunning_ = true;
  GetServer()->RegisterChild(program_, this);
  Log(topic::kDebug, msg::ProgramStarted, std::to_string(program_));
  reply.Succeed();
  if (!notice.IsEmpty()) SendToStderr(notice.c_str());
  if (terminal_) {
    login_.emplace(*session_, terminal_->GetName(), program_);
    streams = terminal_->TakeStreams();
  }
  relay_ = MakeObject<ProgramRelay>(*session_, pump_, *channel_, streams);
  return true;
}

// Logs which step of the program's start has failed. False if the channel has no message for it.
// `notice` gets the text for the client's standard error.
bool SessionChannelUnix::LogStartFailure(uint32_t step, int error, const VString& path,
                                         VUnicodeString& notice) const {
  const VUnicodeString home = session_->GetUser()->GetHomeDirectory(/*create=*/false);
  const auto log = [&](uint32_t id, const auto&... subject) {
    const VReportMessageParams message =
        MakeSessionMessage(*session_, id, subject..., ErrorText{error});
    LogForSession(*session_, topic::kConnection, message);
    if (step != msg::NoNewLogonSession) notice = message.GetText();
    return true;
  };
  switch (step) {
    case msg::NoNewLogonSession:  // setsid has failed
      return log(msg::ProgramWithoutLogonSession);
    case msg::RootNotChanged:
      return log(msg::ProgramNotConfined, home);
    case msg::HomeNotEntered:
      return log(msg::ProgramNotInHome, home);
    case msg::ProgramNotStarted:
      return log(msg::ProgramNotExecuted, path);
    default:
      return false;
  }
}

// ---- What the user is told. ----

void SessionChannelUnix::SendToStderr(const wchar_t* text) {
  VString line = VUnicodeToUTF8(text);
  if (terminal_) line.Replace("\n", "\r\n");
  channel_->SendExtendedData(SSH2::kExtendedDataStderr, AsBytes(line));
}

static bool WantsSilence(IUser& user) {
  std::string path;
  struct stat status;
  bool isThere = false;
  if (!VFileNameToNative(VCombinePath(user.GetHomeDirectory(false), L".hushlogin"), path)) {
    return false;
  }
  RunAsUser(user, [&] { isThere = stat(path.c_str(), &status) == 0; });
  return isThere;
}

void SessionChannelUnix::GreetUser() {
  IUser& user = *session_->GetUser();
  const auto sendLine = [this](VString line) {
    line.Replace("\n", "\r\n");
    relay_->SendText(AsBytes(line + "\r\n"));
  };
  const VUnicodeString path = session_->GetConfig()->MOTDPath;
  VFile file;
  if (!path.IsEmpty() && !WantsSilence(user) &&
      file.Open(path.c_str(), kReadData, FileDisposition::OpenExisting)) {
    VString line;
    while (file.ReadLine(line)) sendLine(line);
  }
  if (!user.GetPamMessage().IsEmpty()) sendLine(user.GetPamMessage());
}

// ---- The end. ----

void SessionChannelUnix::OnChildExit(pid_t pid, int status) {
  isRunning_ = false;
  if (!channel_) return;
  SendExit(pid, status);
  relay_->OnProgramExit([this] { CloseChannel(); });
}

// The signal's name as in RFC 4254.
static VString GetSignalName(int signal) {
  static constexpr std::pair<int, const char*> kNames[] = {
      {SIGHUP, "HUP"},   {SIGINT, "INT"},   {SIGQUIT, "QUIT"}, {SIGILL, "ILL"},   {SIGABRT, "ABRT"},
      {SIGFPE, "FPE"},   {SIGKILL, "KILL"}, {SIGUSR1, "USR1"}, {SIGSEGV, "SEGV"}, {SIGUSR2, "USR2"},
      {SIGPIPE, "PIPE"}, {SIGALRM, "ALRM"}, {SIGTERM, "TERM"},
  };
  const auto* const known = std::ranges::find(kNames, signal, &std::pair<int, const char*>::first);
  if (known != std::end(kNames)) return known->second;
  return (std::to_string(signal) + "@" VENDOR_DOMAIN).c_str();
}

void SessionChannelUnix::SendExit(pid_t pid, int status) {
  const SSH2::SSHPacketPointer message = SSHPacket::Message(SSH2::SSH_MSG_CHANNEL_REQUEST);
  message->PutUInt32(channel_->GetRemoteChannel());
  if (WIFSIGNALED(status)) {
    const int signal = WTERMSIG(status);
    message->PutString("exit-signal");
    message->PutBoolean(false);
    message->PutString(GetSignalName(signal));
    message->PutBoolean(WCOREDUMP(status));
    message->PutString("");
    message->PutString("en");
    Log(topic::kConnection, msg::ProgramKilled, std::to_string(pid), std::to_string(signal));
  } else {
    const int code = WEXITSTATUS(status);
    message->PutString("exit-status");
    message->PutBoolean(false);
    message->PutUInt32(static_cast<uint32_t>(code));
    Log(topic::kConnection, msg::ProgramExited, std::to_string(pid), std::to_string(code));
  }
  channel_->SendPacket(message);
}
