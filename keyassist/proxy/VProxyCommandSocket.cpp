#include "keyassist/proxy/VProxyCommandSocket.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Encoding.h"
#include "keyassist/proxy/ProxyCommandLine.h"
#include "keyassist/proxy/ProxyMessages.h"

static constexpr int kLevelErrors = 0, kLevelEvents = 7;

static bool MustComeAgain(ssize_t result) {
  return result == -1 && (errno == EAGAIN || errno == EINTR);
}

VProxyCommandSocket::VProxyCommandSocket(ProxySettings settings, VSelector* selector, Trace trace)
    : settings_(std::move(settings)), selector_(selector), trace_(std::move(trace)) {}

void VProxyCommandSocket::SetSink(ISocketSink* sink) {
  lastSink_ = sink;
  sink_ = isClosed_ ? nullptr : sink;
}

void VProxyCommandSocket::Report(const VReportMessageParams& event) const {
  if (!trace_) return;
  trace_(kLevelEvents, VUnicodeString(L"[PROXY] : ") + event.GetSingleLineTextTrimmed() + L"\n");
}

// ---- Connecting. ----

SocketStatus VProxyCommandSocket::Create(IInternetAddress* address) {
  address_ = address;
  return 0;
}

void VProxyCommandSocket::Connect(void* context, IInternetAddress* address) {
  const VString host = address ? address->ToNarrowString(/*withPort=*/false) : VString();
  ConnectToHost(context, host.c_str(), address ? address->GetPort() : 0, nullptr);
}

void VProxyCommandSocket::ConnectByName(void* context, const char* host, uint16_t port,
                                        IHostnameResolverSink*) {
  address_ = IsNumericAddress(host) ? CreateInternetAddressFromText(host, port)
                                    : CreateInternetAddressOfFamily(AF_INET);
  ConnectToHost(context, host, port, nullptr);
}

void VProxyCommandSocket::ConnectToHost(void* context, const char* host, uint16_t port,
                                        IHostnameResolverSink*) {
  // The command would take such a host for one of its options.
  const SocketStatus status =
      host[0] == '-'
          ? msg::ProxyTargetInvalid
          : StartCommand(settings_.command, ExpandConnectCommand(settings_.command, host, port));
  selector_->QueueCall([self = Self::Retain(this), context, status,
                        sink = VUnknownPointer<ISocketSink>::Retain(lastSink_)] {
    if (!sink) return;
    sink->OnConnect(context, status == 0 && self->isClosed_ ? msg::OperationAborted : status);
  });
}

// ---- The command. ----

// `words` were made of the template `text`.
SocketStatus VProxyCommandSocket::StartCommand(const VString& text,
                                               std::vector<std::string> words) {
  if (isClosed_) return msg::SocketClosed;
  if (!commandLine_.IsEmpty()) return EISCONN;
  if (words.empty()) {
    startFailure_ = VReportMessageParams(msg::ProxyCommandUnusable).With(text);
    return msg::ParameterIncorrect;
  }
  if (std::string path = FindProgramWithLoginShell(words[0]); !path.empty()) words[0] = path;
  commandLine_ = JoinWords(words);
  Report(VReportMessageParams(msg::ProxyCommandStarting).With(commandLine_));
  signal(SIGPIPE, SIG_IGN);

  Pipe* const pipes[] = {&input_, &output_, &errors_};
  std::array<int, 3> childEnds = {-1, -1, -1};
  int error = 0;
  for (size_t i = 0; i < childEnds.size() && error == 0; ++i) {
    error = OpenPipe(*pipes[i], childEnds[i]);
  }
  startFailure_.Reset(error);
  if (error == 0) error = process_.Start(std::move(words), childEnds, startFailure_);
  for (const int end : childEnds) {
    if (end != -1) close(end);
  }
  if (error != 0 && trace_) {
    trace_(kLevelErrors, VUnicodeString(L"[PROXY] : Error: ") + startFailure_.GetText());
  }
  for (Pipe* pipe : pipes) {
    if (error != 0 || pipe->hasEnded) {
      End(*pipe);
    } else {
      Watch(*pipe);
    }
  }
  return error;
}

int VProxyCommandSocket::OpenPipe(Pipe& pipe, int& childEnd) {
  const int error =
      &pipe == &input_ ? OpenProxyPipe(childEnd, pipe.fd) : OpenProxyPipe(pipe.fd, childEnd);
  if (error != 0) return error;
  return selector_->Register(pipe.fd, this) ? 0 : errno;
}

void VProxyCommandSocket::EndCommand() {
  constexpr std::chrono::seconds kPatience{3};
  for (Pipe* pipe : {&input_, &output_, &errors_}) End(*pipe);
  if (!process_.IsRunning()) return;
  VReportMessageParams outcome(msg::ProxyCommandAbandoned);
  exitStatus_ = process_.WaitForExit(kPatience);
  if (exitStatus_) {
    outcome.Reset(msg::ProxyCommandExited);
    outcome.AddFormattedInsert(L"0x%1!08x!", WEXITSTATUS(*exitStatus_));
  }
  process_.Stop();
  Report(outcome);
}

VReportMessageParams VProxyCommandSocket::Explain(const VReportMessageParams& loss) const {
  if (startFailure_ != 0) return startFailure_;
  if (commandLine_.IsEmpty()) return loss;
  const auto tell = [&](uint32_t id) {
    return VReportMessageParams(id).With(commandLine_).With(loss.GetTextTrimmed());
  };
  if (!exitStatus_) return tell(msg::ProxyCommandStopped);
  return WIFSIGNALED(*exitStatus_)
             ? tell(msg::ProxyCommandKilled).With(std::to_string(WTERMSIG(*exitStatus_)))
             : tell(msg::ProxyCommandEnded).With(std::to_string(WEXITSTATUS(*exitStatus_)));
}

SocketStatus VProxyCommandSocket::Shutdown(int how) {
  const Self self = Self::Retain(this);
  if (how == SHUT_WR || how == SHUT_RDWR) End(input_);
  if (how == SHUT_RD || how == SHUT_RDWR) End(output_);
  return 0;
}

void VProxyCommandSocket::Close() {
  if (std::exchange(isClosed_, true)) return;
  const Self self = Self::Retain(this);
  const auto sink = std::move(sink_);
  EndCommand();
  if (listener_) listener_->Close();
  listenSink_.Release();
  Fail(input_, sink.Get());
  Fail(output_, sink.Get());
}

// ---- Requests. ----

void VProxyCommandSocket::Add(Pipe& pipe, void* context, IBuffer* buffer) {
  pipe.requests.push_back({context, VUnknownPointer<IBuffer>::Retain(buffer)});
  if (pipe.hasEnded) {
    FailLater(pipe);
  } else {
    Watch(pipe);
  }
}

void VProxyCommandSocket::Watch(Pipe& pipe) {
  const bool isInput = &pipe == &input_;
  const bool isWanted = !pipe.requests.empty() || &pipe == &errors_ || (listener_ && !isInput);
  selector_->SetReadInterest(pipe.fd, isWanted && !isInput);
  selector_->SetWriteInterest(pipe.fd, isWanted && isInput);
}

void VProxyCommandSocket::End(Pipe& pipe) {
  pipe.hasEnded = true;
  if (!pipe.requests.empty() && !isClosed_) FailLater(pipe);
  if (pipe.fd == -1) return;
  selector_->Unregister(pipe.fd);
  close(std::exchange(pipe.fd, -1));
}

void VProxyCommandSocket::FailLater(Pipe& pipe) {
  selector_->QueueCall(
      [self = Self::Retain(this), &pipe, sink = VUnknownPointer<ISocketSink>::Retain(lastSink_)] {
        self->Fail(pipe, sink.Get());
      });
}

// Requests that the sink makes meanwhile have a later turn of their own.
void VProxyCommandSocket::Fail(Pipe& pipe, ISocketSink* sink) {
  for (size_t left = pipe.requests.size(); left > 0 && !pipe.requests.empty(); --left) {
    if (&pipe == &output_) pipe.requests.front().buffer->SetDataLength(0);
    CompleteFirst(pipe, sink, msg::SocketClosed);
  }
}

void VProxyCommandSocket::CompleteFirst(Pipe& pipe, ISocketSink* sink, SocketStatus status) {
  const auto held = VUnknownPointer<ISocketSink>::Retain(sink);
  const auto [context, buffer, written] = std::move(pipe.requests.front());
  pipe.requests.pop_front();
  Watch(pipe);
  if (!sink) return;
  if (&pipe == &input_) {
    sink->OnWrite(context, status, buffer.Get(), written);
  } else {
    sink->OnRead(context, status, buffer.Get());
  }
}

void VProxyCommandSocket::OnCanRead(int fd) {
  if (fd == errors_.fd) return Drain(errors_);
  if (output_.requests.empty()) {
    Drain(output_);
  } else {
    ReadOutput();
  }
}

void VProxyCommandSocket::ReadOutput() {
  IBuffer& buffer = *output_.requests.front().buffer;
  const ssize_t count = read(output_.fd, buffer.GetData(), buffer.GetCapacity());
  if (MustComeAgain(count)) return;
  const SocketStatus status = count == -1 ? errno : 0;
  buffer.SetDataLength(count == -1 ? 0 : count);
  if (count == 0) End(output_);
  CompleteFirst(output_, sink_.Get(), status);
}

// Unread output would fill the pipe and stop the command.
void VProxyCommandSocket::Drain(Pipe& pipe) {
  char text[4096];
  const ssize_t count = read(pipe.fd, text, sizeof text);
  if (MustComeAgain(count)) return;
  if (count <= 0) return End(pipe);
  if (&pipe != &errors_ || !trace_) return;
  trace_(kLevelEvents,
         L"[PROXY] : stderr: " + VFileNameFromNative({text, static_cast<size_t>(count)}));
}

void VProxyCommandSocket::OnCanWrite(int) {
  Request& request = input_.requests.front();
  const size_t length = request.buffer->GetDataLength();
  const auto* data = static_cast<const char*>(request.buffer->GetData());
  const ssize_t count = write(input_.fd, data + request.written, length - request.written);
  if (MustComeAgain(count)) return;
  const SocketStatus status = count == -1 ? errno : 0;
  if (status == 0 && (request.written += count) < length) return;
  if (status != 0 && trace_) {
    VReportMessageParams truncated(msg::ProxyCommandDataTruncated);
    truncated.With(std::to_string(length)).With(std::to_string(request.written));
    trace_(kLevelEvents, truncated.GetSingleLineText());
  }
  CompleteFirst(input_, sink_.Get(), status);
}

// ---- Settings and addresses. ----

SocketStatus VProxyCommandSocket::SetInheritable(bool inheritable) {
  for (const int fd : {input_.fd, output_.fd, errors_.fd}) {
    fcntl(fd, F_SETFD, inheritable ? 0 : FD_CLOEXEC);
  }
  return 0;
}

SocketStatus VProxyCommandSocket::GetPeerAddress(IInternetAddress** out) {
  *out = nullptr;
  return msg::PeerHiddenByProxy;
}

SocketStatus VProxyCommandSocket::GetLocalAddress(IInternetAddress** out) {
  *out = AddressPointer(listener_ ? remoteAddress_ : address_).Detach();
  return *out ? 0 : EINVAL;
}
