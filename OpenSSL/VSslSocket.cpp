/*
 * Runs TLS between an owner and a lower socket. Once the lower socket has connected, negotiation
 * starts; the engine puts its records into the buffer from GetOutput, and Send hands that buffer
 * down. Writes to the lower socket have entries in writes_ in the same order, and OnWrite takes
 * the first entry to learn what was completed and whom to tell. The closing alert is queued like a
 * write, and Close leaves the lower socket open until the alert is out or its timer has run down.
 */
#include "OpenSSL/VSslSocket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/VSocketDpc.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "OpenSSL/TlsMessages.h"

// A peer that doesn't read would hold the process for ever.
static constexpr uint32_t kAlertSeconds = 120;
static constexpr size_t kMostSpareOutputs = 4;

// Answers through the dispatcher, so the owner isn't called back from inside its own call.
template <class Dpc>
static void Fail(ISocketSink* sink, void* context, SocketStatus status, IBuffer* buffer) {
  QueueSocketDpc<Dpc>(GetDeferredProcedureDispatcher(), sink, context, status, buffer);
}

VSslSocket::VSslSocket(ISocket* lower, OpenSSL::VSslUserContext::Role role, const VString& host,
                       OpenSSL::VCertificate* certificate, uint32_t flags)
    : lower_(SocketPointer::Retain(lower)), engine_(role, certificate, flags, host) {
  lower_->SetSink(this);
}

void VSslSocket::SetSink(ISocketSink* sink) {
  // sink_ is still there after closing, for calls that are refused; heldSink_ gets the other
  // callbacks and is null once the owner is forgotten.
  sink_ = sink;
  heldSink_ = closed_ ? nullptr : sink;
}

void VSslSocket::SetSslSink(ISslSocketSink* sink) {
  sslSink_ = closed_ ? nullptr : sink;
  engine_.SetSink(sslSink_.Get());
}

bool VSslSocket::IsConfidential() const {
  return phase_ == Phase::Established && engine_.IsConfidential();
}

// ---- Connecting. ----

bool VSslSocket::RefuseConnect(void* context) {
  if (!closed_ && phase_ != Phase::Negotiating && phase_ != Phase::Established) return false;
  const SocketStatus status = closed_ ? msg::SocketClosed : EISCONN;
  GetDeferredProcedureDispatcher()->QueueCall(
      [=, sink = VUnknownPointer<ISocketSink>::Retain(sink_)] {
        if (sink) sink->OnConnect(context, status);
      });
  return true;
}

void VSslSocket::Connect(void* context, IInternetAddress* address) {
  if (!RefuseConnect(context)) lower_->Connect(context, address);
}

void VSslSocket::ConnectToHost(void* context, const char* host, uint16_t port,
                               IHostnameResolverSink* observer) {
  if (!RefuseConnect(context)) lower_->ConnectToHost(context, host, port, observer);
}

void VSslSocket::ConnectByName(void* context, const char* host, uint16_t port,
                               IHostnameResolverSink* observer) {
  if (!RefuseConnect(context)) lower_->ConnectByName(context, host, port, observer);
}

void VSslSocket::OnConnect(void* context, SocketStatus status) {
  // The owner hears nothing yet: a lower connection is only the start of the handshake.
  if (status == 0) return Negotiate(context);
  if (const auto sink = heldSink_) sink->OnConnect(context, status);
}

bool VSslSocket::Renegotiate() {
  if (closed_ || phase_ != Phase::Established || alertMade_) return false;
  OpenSSL::Wire wire{{}, GetOutput()};
  const bool begun = engine_.Renegotiate(wire);
  SendProtocolOutput();
  return begun;
}

void VSslSocket::SendSessionTicket() {
  if (closed_ || phase_ != Phase::Established || alertMade_) return;
  OpenSSL::Wire wire{{}, GetOutput()};
  // Sends nothing itself, unlike Renegotiate: the output stays in the buffer that GetOutput gave.
  engine_.IssueSessionTicket(wire);
}

// ---- Writing. ----

IBuffer* VSslSocket::GetOutput() {
  // The last buffer is the one being filled. Send takes it out of the list, so that a buffer on
  // its way down isn't written to.
  if (outputs_.empty()) outputs_.push_back(MakeObject<VBasicBuffer>(0));
  return outputs_.back().Get();
}

// Hands what the engine has put into GetOutput() to the lower socket.
void VSslSocket::Send(PendingWrite write) {
  const auto output = BufferPointer::Retain(GetOutput());
  outputs_.pop_back();
  // Queued before the call, because OnWrite looks for the entry at the front.
  writes_.push_back(std::move(write));
  lower_->Write(nullptr, output.Get());
}

void VSslSocket::SendProtocolOutput() {
  if (outputs_.empty() || outputs_.back()->GetDataLength() == 0) return;
  // Nothing may follow the closing alert, so later engine output is thrown away.
  if (alertMade_) return outputs_.back()->SetDataLength(0);
  ++protocolWrites_;
  Send({Kind::Protocol});
}

void VSslSocket::Write(void* context, IBuffer* buffer) {
  if (closed_) return Refuse(context, buffer, msg::SocketClosed);
  PendingWrite write{Kind::Owner, context, BufferPointer::Retain(buffer)};
  // After an alert that the handshake has failed, the peer would take clear text for TLS.
  if ((phase_ == Phase::Failed && !alertMade_) || phase_ == Phase::Leaving ||
      phase_ == Phase::Clear) {
    // Clear text: the owner's own buffer goes down, which OnWrite recognises as the plain one and
    // doesn't keep as a spare.
    writes_.push_back(std::move(write));
    return lower_->Write(nullptr, buffer);
  }
  if (phase_ != Phase::Established || alertMade_ || engine_.IsHandshaking()) {
    return Refuse(context, buffer, msg::SocketNotReady);
  }
  OpenSSL::Wire wire{{}, GetOutput()};
  if (engine_.Encrypt(*buffer, wire)) return Send(std::move(write));
  Refuse(context, buffer, msg::EncryptFailed);
  // Set at once, so that further writes are refused. Closing calls the owner and therefore waits
  // for the dispatcher.
  closed_ = true;
  GetDeferredProcedureDispatcher()->QueueCall(
      [self = SelfPointer::Retain(this)] { self->CloseLower(); });
}

void VSslSocket::Refuse(void* context, IBuffer* buffer, SocketStatus status) {
  // Keeps the answers in the order of the writes: with A and B under way and C refused, C is
  // queued as a refusal and answered right after B.
  if (!writes_.empty() && heldSink_) {
    writes_.push_back({Kind::Owner, context, BufferPointer::Retain(buffer), status});
  } else {
    Fail<VOnWriteSocketDpc>(sink_, context, status, buffer);
  }
}

void VSslSocket::OnWrite(void*, SocketStatus status, IBuffer* buffer, uint64_t bytes) {
  const auto self = SelfPointer::Retain(this);
  if (status == 0 && bytes != buffer->GetDataLength()) status = msg::SslWriteIncomplete;
  if (status != 0 && alertTimedOut_) status = ETIMEDOUT;
  // Only the first failure is kept; after one, Close makes no alert.
  if (writeFailure_ == 0) writeFailure_ = status;

  // The front entry has a lower write behind it: refusals are only queued behind other writes, and
  // those that reach the front are removed below.
  const PendingWrite write = std::move(writes_.front());
  writes_.pop_front();
  if (buffer != write.plain.Get() && outputs_.size() < kMostSpareOutputs) {
    buffer->SetDataLength(0);
    outputs_.push_back(BufferPointer::Retain(buffer));
  }
  // Refused writes leave the queue first: the owner may close the socket when it is called.
  std::vector<PendingWrite> refused;
  for (; !writes_.empty() && writes_.front().refusal != 0; writes_.pop_front()) {
    refused.push_back(std::move(writes_.front()));
  }
  // A copy, because CompleteWrite may lead to ForgetOwner, which empties heldSink_ while refusals
  // are still to be answered.
  const auto sink = heldSink_;
  CompleteWrite(write, status);
  for (const PendingWrite& next : refused) {
    if (sink) sink->OnWrite(next.context, next.refusal, next.plain.Get(), 0);
  }
}

// Some clients send the end of their handshake in two pieces, and the second one only when the
// first is acknowledged. The system would put that off for 40 ms.
void VSslSocket::AcknowledgeAtOnce() {
  // Linux doesn't keep this setting for good, so it is made again after each protocol write of the
  // handshake.
  const int on = 1;
  lower_->SetOption(TCP_QUICKACK, &on, sizeof on, IPPROTO_TCP);
}

void VSslSocket::CompleteWrite(const PendingWrite& write, SocketStatus status) {
  if (write.kind == Kind::SslShutdownAlert || write.kind == Kind::FinalAlert) {
    alertTimer_.Cancel();
    unsentAlert_.reset();
  }
  switch (write.kind) {
    case Kind::Owner:
      if (const auto sink = heldSink_) {
        sink->OnWrite(write.context, status, write.plain.Get(),
                      status == 0 ? write.plain->GetDataLength() : 0);
      }
      return;
    case Kind::Abandoned:
      return;
    case Kind::Protocol:
      --protocolWrites_;
      if (status != 0 && phase_ == Phase::Negotiating && !closed_) return EndHandshake(status);
      if (phase_ == Phase::Negotiating) AcknowledgeAtOnce();
      return Pump();
    case Kind::HandshakeAlert:
      if (phase_ == Phase::Negotiating) EndHandshake(tlsFailure_);
      return;
    case Kind::SslShutdownAlert:
      if (const auto sink = sslSink_) sink->OnSslShutdown(write.context, status);
      // Close was called while the alert was under way and left the closing to this point.
      if (closed_) CloseLower();
      return;
    case Kind::FinalAlert:
      return OnFinalAlertWritten(status);
  }
}

void VSslSocket::WriteTo(void* context, IInternetAddress*, IBuffer* buffer) {
  Fail<VOnWriteSocketDpc>(sink_, context, EOPNOTSUPP, buffer);
}

void VSslSocket::ReadFrom(void* context, IBuffer* buffer) {
  Fail<VOnReadFromSocketDpc>(sink_, context, EOPNOTSUPP, buffer);
}

// ---- Closing. ----

// Into GetOutput(). False when there is no session to close.
bool VSslSocket::MakeAlert() {
  if (closed_ || phase_ != Phase::Established || alertMade_) return false;
  OpenSSL::Wire wire{{}, GetOutput()};
  alertMade_ = engine_.Shutdown(wire);
  return alertMade_;
}

void VSslSocket::SendAlert(Kind kind, void* context) {
  unsentAlert_.emplace();
  if (!alertTimer_.IsSet()) {
    alertTimer_.Set(kAlertSeconds, [self = SelfPointer::Retain(this)] {
      self->alertTimedOut_ = true;
      self->CloseLower();
    });
  }
  Send({kind, context});
}

void VSslSocket::ShutdownSsl(void* context, uint32_t how) {
  const bool made = MakeAlert();
  if (made) {
    phase_ = Phase::Leaving;
    dropsRecords_ = how & tls_shutdown::kDropRecords;
    QueuePump();
    if (how & tls_shutdown::kSendAlert) return SendAlert(Kind::SslShutdownAlert, context);
    // Without kSendAlert the alert only ends the engine's session; its bytes are dropped and
    // nothing tells the peer.
    GetOutput()->SetDataLength(0);
  }
  GetDeferredProcedureDispatcher()->QueueCall([=, sink = sslSink_] {
    if (sink) sink->OnSslShutdown(context, made ? 0 : msg::SocketNotReady);
  });
}

SocketStatus VSslSocket::Shutdown(int how) {
  if (shutdownSink_) return msg::IoPending;
  if (closed_) return 0;
  if (alertMade_ || phase_ == Phase::Failed) return lower_->Shutdown(how);
  auto sink =
      VUnknownPointer<IShutdownSocketSink>::Retain(dynamic_cast<IShutdownSocketSink*>(sink_));
  // Tested before the alert is made: without this interface the owner couldn't be told of the end,
  // and the session stays as it was.
  if (!sink) return msg::ParameterIncorrect;
  if (MakeAlert()) {
    shutdownSink_ = std::move(sink);
    shutdownHow_ = how;
    SendAlert(Kind::FinalAlert, nullptr);
  } else {
    GetDeferredProcedureDispatcher()->QueueCall([sink] { sink->OnShutdown(msg::SocketNotReady); });
  }
  return msg::IoPending;
}

void VSslSocket::OnFinalAlertWritten(SocketStatus status) {
  const auto sink = std::move(shutdownSink_);
  // Only an alert from Shutdown has a sink; one that Close made goes straight to closing.
  if (sink && status == 0) status = lower_->Shutdown(shutdownHow_);
  if (closed_) CloseLower();
  if (sink) sink->OnShutdown(status);
}

void VSslSocket::Close() {
  if (closed_) return;
  const auto self = SelfPointer::Retain(this);
  // No new alert is tried after a failed write. unsentAlert_ can also come from an earlier
  // Shutdown or ShutdownSsl, whose alert is then awaited.
  if (writeFailure_ == 0 && MakeAlert()) SendAlert(Kind::FinalAlert, nullptr);
  if (!unsentAlert_) return CloseLower();
  AbortRequests();
  // An owner that waits for OnShutdown also learns what became of its writes. Any other owner is
  // done with the socket, though its writes still go out before the alert.
  if (!shutdownSink_) ForgetOwner();
}

// Fails the owner's writes that are left, and forgets the owner.
void VSslSocket::ForgetOwner() {
  std::vector<PendingWrite> abandoned;
  for (PendingWrite& write : writes_) {
    if (write.kind != Kind::Owner) continue;
    abandoned.push_back(write);
    // The entry stays, since its lower write is still to be completed and OnWrite goes by
    // position. Refusals have no lower write behind them and are erased.
    write.kind = Kind::Abandoned;
  }
  std::erase_if(writes_, [](const PendingWrite& write) { return write.refusal != 0; });
  // Emptied before the owner is called, so that whatever it calls from OnWrite finds the owner
  // already forgotten.
  const auto sink = std::move(heldSink_);
  SetSslSink(nullptr);
  for (const PendingWrite& write : abandoned) {
    if (sink) sink->OnWrite(write.context, msg::SocketClosed, write.plain.Get(), 0);
  }
}

void VSslSocket::AbortRequests() {
  // Set first, so that reads and writes the owner starts from these callbacks find the socket
  // closed.
  closed_ = true;
  if (phase_ == Phase::Negotiating) {
    phase_ = Phase::Failed;
    if (const auto sink = heldSink_) sink->OnConnect(negotiationContext_, msg::OperationAborted);
  }
  while (!reads_.empty()) CompleteRead(msg::SocketClosed, 0);
}

void VSslSocket::CloseLower() {
  // The callbacks may drop the last other reference.
  const auto self = SelfPointer::Retain(this);
  AbortRequests();
  // Comes before ForgetOwner, so that writes completed during this call still reach the owner with
  // their own status; the rest get SocketClosed.
  lower_->Close();
  ForgetOwner();
}
