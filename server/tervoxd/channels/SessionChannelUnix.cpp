#include "server/tervoxd/channels/SessionChannelUnix.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"
#include "Library/VUtils/text/Wildcard.h"
#include "server/interfaces/RunAs.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/channels/InputWindow.h"
#include "server/tervoxd/channels/SubsystemRegistry.h"
#include "server/users/CutForLog.h"
#include "server/users/PamSession.h"
#include "ssh/keys/PublicKey.h"
#include "ssh/packet/RemoteIdentification.h"

using SSH2::SSHPacket;

const SessionChannelUnix::Request SessionChannelUnix::kRequests[] = {
    {"pty-req", &SessionChannelUnix::AnswerTerminal},
    {"window-change", &SessionChannelUnix::AnswerWindowChange},
    {"env", &SessionChannelUnix::AnswerEnvironment},
    {"x11-req", &SessionChannelUnix::AnswerX11},
    {"auth-agent-req@openssh.com", &SessionChannelUnix::AnswerAgent},
    {"shell", &SessionChannelUnix::AnswerShell},
    {"exec", &SessionChannelUnix::AnswerCommand},
    {"subsystem", &SessionChannelUnix::AnswerSubsystem},
    {"signal", &SessionChannelUnix::AnswerSignal},
};

VUnknownPointer<IUnknown> CreateSessionChannel(SSH2::ITransportSink* session,
                                               SSH2::IPacketPump& pump,
                                               SSH2::IChannelProcessor& channel) {
  const auto sink =
      MakeObject<SessionChannelUnix>(dynamic_cast<IClientSession&>(*session), pump, channel);
  channel.SetSink(sink.Get());
  return VUnknownPointer<SSH2::IChannelSink>(sink);
}

SessionChannelUnix::SessionChannelUnix(IClientSession& session, SSH2::IPacketPump& pump,
                                       SSH2::IChannelProcessor& channel)
    : session_(SessionPointer::Retain(&session)),
      pump_(pump),
      channel_(SSH2::ChannelPointer::Retain(&channel)),
      environment_(session.GetUser()->GetEnvironment()) {
  if (PamSession* const pam = session.GetUser()->GetPamSession()) pam->GetEnvironment(environment_);
}

SessionChannelUnix::~SessionChannelUnix() {
  CloseChannel();
}

// ---- The channel. ----

// The client can't send any data until a program or subsystem is there to read, and opens the
// window.
void SessionChannelUnix::OnOpenRequest(SSHPacket&) {
  channel_->ConfirmOpen(/*window=*/0, session_->GetConfig()->SessionChannelMaximumPacket);
  Log(topic::kConnection, msg::SessionChannelOpened);
}

void SessionChannelUnix::OnOpenFailure(uint32_t, const wchar_t* description, const char*) {
  Log(topic::kConnection, msg::SessionChannelFailed, description);
  CloseChannel();
}

void SessionChannelUnix::OnWindowAdjust() {
  if (relay_) relay_->OnWindowAdjust();
}

void SessionChannelUnix::OnChannelReceive(SSHPacket::Bytes data, SSHPacket&) {
  if (relay_ && channel_) relay_->TakeInput(data);
}

void SessionChannelUnix::OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) {
  pump_.Disconnect(
      SSH2::DisconnectReason::ProtocolError,
      VReportMessageParams(msg::MessageNotForServers).With(L"MSG_CHANNEL_EXTENDED_DATA"));
}

void SessionChannelUnix::OnEof() {
  if (relay_) relay_->EndInput();
}

void SessionChannelUnix::OnChannelGone() {
  x11_.reset();
  agent_.reset();
}

void SessionChannelUnix::OnClose(const IReportMessageParams& reason) {
  if (reason.GetMessageId() != 0) {
    Log(topic::kConnection, msg::SessionChannelFailed, reason.GetSingleLineTextTrimmed());
  } else {
    Log(topic::kConnection, msg::SessionChannelClosed,
        program_ == 0 ? "none" : std::to_string(program_));
  }
  // The client may close the channel as soon as the output ends. The program may run on, and still
  // need the client's display and agent. These can be reached until our own CLOSE is sent.
  const bool isOwnCloseSent = !channel_ || channel_->IsClosing();
  if (isRunning_ && !isOwnCloseSent) return CloseStreams();
  channel_.Release();
  CloseChannel();
}

void SessionChannelUnix::CloseStreams() {
  if (relay_) relay_->Close();
  login_.reset();  // first: another session may get the terminal's name, and have its own record
  terminal_.reset();
}

void SessionChannelUnix::CloseChannel() {
  subsystem_.Release();
  CloseStreams();
  x11_.reset();
  agent_.reset();
  if (!channel_) return;
  Log(topic::kDebug, msg::ClosingSessionChannel);
  const auto channel = std::move(channel_);
  channel->Close(/*detach=*/false, /*sendExitStatus=*/false);
}

// ---- Requests. ----

void SessionChannelUnix::OnRequest(const char* name, bool wantReply, SSHPacket& packet) {
  if (!channel_) return;
  RequestReply reply(*channel_, wantReply);
  const std::string_view wanted = name;
  const auto* const request =
      std::ranges::find_if(kRequests, [&](const Request& known) { return known.name == wanted; });
  if (request == std::end(kRequests)) {
    constexpr int32_t kLevelOfUnknownRequests = 3;
    if (session_->GetConfig()->LogTopicDebugLevel >= kLevelOfUnknownRequests) {
      Log(topic::kDebug, msg::RequestNotSupported, SSH2::MakePrintable(name));
    }
    return;
  }
  try {
    (this->*request->answer)(packet, reply);
  } catch (const SSH2::SSHPacketError&) {
    Log(topic::kConnection, msg::RequestMalformed, name);
  }
}

static winsize ReadWindowSize(SSHPacket& packet) {
  uint32_t columns, rows, width, height;
  for (uint32_t* const value : {&columns, &rows, &width, &height}) packet.GetUInt32(value);
  return {static_cast<uint16_t>(rows), static_cast<uint16_t>(columns), static_cast<uint16_t>(width),
          static_cast<uint16_t>(height)};
}

// Only programs need a terminal, a display or an agent. The machine has few terminals, so a user
// who may not run programs gets none.
bool SessionChannelUnix::MayRunPrograms() const {
  if (session_->HasRight(access_type::kShell) ||
      session_->HasRight(access_type::kRemoteExecution)) {
    return true;
  }
  Log(topic::kConnection, msg::ShellAccessDisabled);
  return false;
}

void SessionChannelUnix::AnswerTerminal(SSHPacket& request, RequestReply& reply) {
  Log(topic::kDebug, msg::TerminalRequested);
  VString type;
  SSHPacket::Bytes modes;
  request.GetString(type);
  const winsize size = ReadWindowSize(request);
  request.GetStringInPlace(&modes);
  if (terminal_ || IsBusy()) return Log(topic::kConnection, msg::TerminalWhileBusy);
  if (!MayRunPrograms()) return;

  Log(topic::kDebug, msg::TerminalType, SSH2::MakePrintable(type));
  VReportMessageParams error;
  terminal_ = Terminal::Open(*session_->GetUser(), size, modes, error);
  if (!terminal_) return LogForSession(*session_, topic::kConnection, error);
  // A client that has no terminal itself sends an empty type. Programs treat an empty TERM
  // differently from a missing one.
  if (!type.IsEmpty()) environment_["TERM"] = type;
  environment_["SSH_TTY"] = terminal_->GetName();
  reply.Succeed();
}

void SessionChannelUnix::AnswerWindowChange(SSHPacket& request, RequestReply& reply) {
  const winsize size = ReadWindowSize(request);
  if (terminal_ && terminal_->SetSize(size)) return reply.Succeed();
  Log(topic::kConnection, msg::WindowSizeNotSet, ErrorText{terminal_ ? errno : ENOTTY});
}

// Programs read a variable's name up to the first "=" or NUL, so they would see another name than
// the one that the filter has allowed.
static bool IsMisleading(std::wstring_view variable) {
  return variable.find(L'=') != variable.npos || variable.find(L'\0') != variable.npos;
}

void SessionChannelUnix::AnswerEnvironment(SSHPacket& request, RequestReply& reply) {
  VUnicodeString name, value;
  // These limits save memory: each of up to a thousand channels keeps its own variables.
  constexpr size_t kMostVariables = 128, kLongest = 32 * 1024;
  const bool isText = request.GetUTF8String(name, /*sanitize=*/false) &&
                      request.GetUTF8String(value, /*sanitize=*/false);
  if (!isText || IsMisleading(name) || name.length() + value.length() > kLongest) return;
  for (const VUnicodeString& pattern : GetServerConfig()->EnvironmentVariableFilter.GetValue()) {
    if (pattern.IsEmpty() || !VMatchWildcard(pattern, name, /*caseSensitive=*/true)) continue;
    if (clientVariables_++ >= kMostVariables) return;
    environment_[VUnicodeToUTF8(name)] = VUnicodeToUTF8(value);
    return reply.Succeed();
  }
}

void SessionChannelUnix::AnswerX11(SSHPacket& request, RequestReply& reply) {
  X11Forwarding::Request wanted;
  request.GetBoolean(&wanted.isForOneConnection);
  request.GetString(wanted.protocol);
  request.GetString(wanted.cookie);
  request.GetUInt32(&wanted.screen);
  if (IsBusy()) return Log(topic::kConnection, msg::X11AfterStart);
  if (!MayRunPrograms()) return;
  auto x11 = X11Forwarding::Start(*session_, pump_, wanted);
  if (!x11) return;
  x11_ = std::move(x11);
  environment_["DISPLAY"] = x11_->GetDisplay();
  reply.Succeed();
}

void SessionChannelUnix::AnswerAgent(SSHPacket&, RequestReply& reply) {
  if (!MayRunPrograms()) return;
  auto agent = AgentForwarding::Start(*session_, pump_);
  if (!agent) return;
  agent_ = std::move(agent);
  environment_["SSH_AUTH_SOCK"] = agent_->GetPath();
  reply.Succeed();
}

// ---- What runs. ----

// Sends a signal with no more rights than the user has. This process's real user is root, so it
// could also end what the user runs with sudo. It must not change its real user: the user could
// then suspend it (SIGSTOP) while it holds a lock that other sessions wait for. So a child process
// changes its real user, and sends the signal.
static bool SendAsRealUser(pid_t to, int signal) {
  const pid_t child = fork();
  if (child == 0) {
    const uid_t user = geteuid();
    _exit(setresuid(user, user, user) == 0 && kill(to, signal) == 0 ? EXIT_SUCCESS : EXIT_FAILURE);
  }
  int status = 0;
  return child != -1 && RetryInterrupted([&] { return waitpid(child, &status, 0); }) == child &&
         WIFEXITED(status) && WEXITSTATUS(status) == EXIT_SUCCESS;
}

// Client libraries end commands by signals. A command that the user's key prescribes gets none.
void SessionChannelUnix::AnswerSignal(SSHPacket& request, RequestReply& reply) {
  static constexpr struct {
    std::string_view name;
    int number;
  } kSignals[] = {{"ABRT", SIGABRT}, {"ALRM", SIGALRM}, {"HUP", SIGHUP},
                  {"INT", SIGINT},   {"KILL", SIGKILL}, {"QUIT", SIGQUIT},
                  {"TERM", SIGTERM}, {"USR1", SIGUSR1}, {"USR2", SIGUSR2}};
  VString name;
  request.GetString(name);
  const auto* const found = std::ranges::find_if(
      kSignals, [&](const auto& known) { return known.name == std::string_view(name); });
  if (found == std::end(kSignals) || !isRunning_) return;
  if (GetKeyAttribute(L"X-Command") || GetKeyAttribute(L"X-Subsystem")) return;
  RunAsUser(*session_->GetUser(), [&] {
    if (SendAsRealUser(-program_, found->number)) reply.Succeed();
  });
}

// An attribute of the key that the user has logged in with.
std::optional<VString> SessionChannelUnix::GetKeyAttribute(const wchar_t* name) const {
  const SSH2::PublicKey* const key = session_->GetUser()->GetAuthenticatedKey();
  VUnicodeString value;
  if (!key || !key->GetAttribute(name, value)) return {};
  return VString(value);
}

void SessionChannelUnix::DenyByKey(const VString& what, bool tellsUser, RequestReply& reply) {
  const VReportMessageParams refusal = MakeSessionMessage(*session_, msg::AccessDeniedByKey, what);
  LogForSession(*session_, topic::kConnection, refusal);
  if (tellsUser) SendToStderr(refusal.GetText());
  reply.Fail();
  CloseChannel();
}

void SessionChannelUnix::AnswerShell(SSHPacket&, RequestReply& reply) {
  if (IsBusy()) return Log(topic::kConnection, msg::ShellWhileBusy);
  Log(topic::kDebug, msg::ShellRequested);
  const auto forced = GetKeyAttribute(L"X-Command");
  if (!forced && GetKeyAttribute(L"X-Subsystem")) {
    return DenyByKey("shell", /*tellsUser=*/true, reply);
  }
  const bool isRunning = RunShell(forced ? &*forced : nullptr, access_type::kShell, reply);
  if (isRunning && terminal_) GreetUser();
}

// Whether the command has -t or -f, which an scp client adds. Without them, scp is a command like
// any other, which copies from here to somewhere else.
static bool HasOptionOfScpClient(const VArray<VString>& words) {
  constexpr std::string_view kTakesValue = "cDFiJlMoPSX";
  for (size_t i = 1; i < words.GetCount(); ++i) {
    const std::string_view word = words[i];
    if (word.empty()) continue;  // between two blanks
    if (word[0] != '-') return false;
    const size_t value = word.find_first_of(kTakesValue);
    if (word.substr(0, value).find_first_of("tf") != word.npos) return true;
    if (value + 1 == word.size()) ++i;  // the next word is the option's value
  }
  return false;
}

void SessionChannelUnix::AnswerCommand(SSHPacket& request, RequestReply& reply) {
  VString command;
  request.GetString(command);
  if (IsBusy()) return Log(topic::kConnection, msg::CommandWhileBusy, CutForLog(command));
  if (const auto forced = GetKeyAttribute(L"X-Command")) {
    environment_["SSH_ORIGINAL_COMMAND"] = std::exchange(command, *forced);
  } else if (GetKeyAttribute(L"X-Subsystem")) {
    return DenyByKey("exec", /*tellsUser=*/false, reply);
  }
  constexpr size_t kLoggedLength = 10'000;
  Log(topic::kDebug, msg::CommandRequested, CutForLog(command, kLoggedLength));

  VArray<VString> words;
  VSplitStringQuoted(command.c_str(), words, ' ');
  const auto* const factory = HasOptionOfScpClient(words) ? FindExecCommand(words[0]) : nullptr;
  if (!factory) {
    RunShell(&command, access_type::kRemoteExecution, reply);
    return;
  }
  Log(topic::kConnection, msg::SubsystemRequested, command, L"Built-in Subsystem");
  subsystem_ = (*factory)(pump_, *channel_, reply.IsWanted(), VFileNameFromPeer(command));
  if (subsystem_) return reply.LeaveToSubsystem();
  Log(topic::kConnection, msg::SubsystemNotStarted, command);
}

// The command of one of the administrator's own subsystems, which are listed as «name=command».
static std::optional<VString> FindSubsystemCommand(const VString& name) {
  for (const VUnicodeString& entry : GetServerConfig()->SubsystemList.GetValue()) {
    const std::wstring_view text = entry;
    const size_t equals = text.find(L'=');
    if (equals == text.npos || VUnicodeString(name) != VUnicodeString(text.substr(0, equals))) {
      continue;
    }
    return VString(VUnicodeString(text.substr(equals + 1)));
  }
  return {};
}

void SessionChannelUnix::AnswerSubsystem(SSHPacket& request, RequestReply& reply) {
  VString name;
  request.GetString(name);
  const VString shown = SSH2::MakePrintable(name);
  if (IsBusy()) return Log(topic::kConnection, msg::SubsystemWhileBusy, shown);
  const auto allowed = GetKeyAttribute(L"X-Subsystem");
  if (GetKeyAttribute(L"X-Command") || (allowed && *allowed != name)) {
    return DenyByKey(shown, /*tellsUser=*/false, reply);
  }

  if (const auto command = FindSubsystemCommand(name)) {
    Log(topic::kDebug, msg::SubsystemRequested, name, *command);
    RunShell(&*command, access_type::kShell, reply);
    return;
  }
  if (const auto* const factory = FindSubsystem(name)) {
    subsystem_ = (*factory)(pump_, *channel_, reply.IsWanted());
    if (subsystem_) {
      reply.LeaveToSubsystem();
      return channel_->AdjustWindow(GetInputWindow(*session_->GetConfig()));
    }
  }
  Log(topic::kConnection, msg::SubsystemNotStarted, shown);
}
