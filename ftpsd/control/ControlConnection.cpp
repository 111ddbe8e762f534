#include "ftpsd/control/ControlConnection.h"

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ftpsd/protocol/LineEnds.h"

static constexpr size_t kReadSize = 1024;
static constexpr uint32_t kSecondsForLastReplies = 5;
static constexpr size_t kMostPutBack = 50;

ControlConnection::ControlConnection(ISocket& socket, Owner& owner, Activity& activity)
    : Channel(socket),
      owner_(owner),
      activity_(activity),
      buffer_(MakeObject<VBasicBuffer>(kReadSize, /*secure=*/true)) {
  const int on = 1;  // clients send ABOR as urgent data
  socket.SetOption(SO_OOBINLINE, &on, sizeof on, SOL_SOCKET);
}

// ---- Commands and replies. ----

void ControlConnection::Resume() {
  isPaused_ = false;
  next_.insert(next_.begin(), putBack_.begin(), putBack_.end());
  putBack_.clear();
  Continue();
}

void ControlConnection::PutBack(const CommandLine& line) {
  putBack_.push_back(line);
  if (putBack_.size() == kMostPutBack) Pause();
}

void ControlConnection::Continue() {
  if (std::exchange(isContinuing_, true)) return;  // called by a step of the loop below
  while (writesOutstanding_ == 0 && MakeStep()) {
  }
  isContinuing_ = false;
}

// Returns false if the next step must wait for the client, or for Resume.
bool ControlConnection::MakeStep() {
  if (state_ == State::Draining) {
    state_ = State::ShuttingDown;
    if (GetSocket().Shutdown(SHUT_WR) != msg::IoPending) Close(closeError_);
  }
  if (state_ != State::Open || isSwitching_) return false;
  if (afterReplies_) std::exchange(afterReplies_, {})();
  if (switchTls_) {
    isSwitching_ = true;
    std::exchange(switchTls_, {})();
    return true;
  }
  if (isPaused_) return false;
  if (!next_.empty()) {
    const CommandLine line = std::move(next_.front());
    next_.pop_front();
    owner_.OnCommand(line);
    return true;
  }
  if (isReading_) return false;
  if (const auto line = reader_.Read(input_)) {
    owner_.OnCommand(*line);
  } else {
    isReading_ = true;
    GetSocket().Read(nullptr, buffer_.Get());
  }
  return true;
}

void ControlConnection::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  isReading_ = false;
  if (state_ == State::Closed) return;
  if (status != 0 || buffer->GetDataLength() == 0) return owner_.OnClientLeft(status);
  input_ = AsText(*buffer);
  Continue();
}

void ControlConnection::Send(const std::string& reply) {
  if (IsClosing() || isSwitching_) return;
  ++writesOutstanding_;
  GetSocket().Write(nullptr, MakeObject<VBasicBuffer>(reply.data(), reply.size()).Get());
}

void ControlConnection::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t) {
  --writesOutstanding_;
  activity_.Note();  // input doesn't count: it may be a line that never ends
  if (status != 0) return Close(status);
  Continue();
}

// ---- TLS. ----

void ControlConnection::BeginTls(OpenSSL::VCertificate& certificate, uint32_t flags) {
  input_ = {};  // it came in clear text, where an attacker can insert commands
  switchTls_ = [this, kept = CertificatePointer::Retain(&certificate), flags] {
    StartTls(*kept, flags);
  };
  Continue();
}

void ControlConnection::OnConnect(void*, SocketStatus status) {
  isSwitching_ = false;
  if (IsClosing()) return;
  isProtected_ = status == 0;
  owner_.OnNegotiated(status);
  Continue();
}

void ControlConnection::EndTls() {
  // If lftp reads TLS's close alert together with the reply, it takes that for the end of the
  // connection.
  constexpr uint32_t kMillisecondsAfterReply = 200;
  switchTls_ = [this] {
    alertDelay_.SetMilliseconds(kMillisecondsAfterReply, [this] {
      GetTlsSocket()->ShutdownSsl(nullptr, tls_shutdown::kSendAlert | tls_shutdown::kDropRecords);
    });
  };
  Continue();
}

void ControlConnection::OnSslShutdown(void*, SocketStatus status) {
  isSwitching_ = isProtected_ = false;
  if (status != 0) return Close(status);
  if (!IsClosing()) owner_.OnProtectionDropped();
  Continue();
}

// ---- The end. ----

void ControlConnection::CloseAfterReplies(uint32_t error) {
  if (IsClosing()) return;
  if (isSwitching_) return Close(error);
  state_ = State::Draining;
  closeError_ = error;
  lastReplies_.Set(kSecondsForLastReplies, [this] { Close(closeError_); });
  Continue();
}

void ControlConnection::Close(uint32_t error) {
  const State before = std::exchange(state_, State::Closed);
  if (before == State::Closed) return;
  // Once the server has begun to close, it is no failure if the client closes first.
  if (before == State::Open) closeError_ = error;
  lastReplies_.Cancel();
  CloseAtOnce();
  GetDeferredProcedureDispatcher()->QueueCall(
      [self = VUnknownPointer<ControlConnection>::Retain(this)] {
        self->owner_.OnClosed(self->closeError_);
      });
}
