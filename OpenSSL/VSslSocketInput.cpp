// The way in: the handshake, and the owner's reads.

#include <openssl/ssl3.h>

#include <cstring>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/VSocketDpc.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "OpenSSL/TlsMessages.h"
#include "OpenSSL/VSslSocket.h"

using Result = OpenSSL::VSslUserContext::Result;

// A connection gets the large buffer once it has filled the small one.
static constexpr size_t kSmallInput = 16 * 1024;
static constexpr size_t kLargeInput = 256 * 1024;
// If the peer provokes answers and doesn't read them, nothing more is read from it.
static constexpr size_t kMostProtocolWrites = 8;

// ---- The lower socket. ----

void VSslSocket::ReadLower() {
  if (reading_ || closed_ || lowerEnd_ || !input_.empty()) return;
  if (!inputBuffer_) {
    inputBuffer_ = MakeObject<VBasicBuffer>(kSmallInput);
  } else if (inputBuffer_->GetCapacity() == kSmallInput &&
             inputBuffer_->GetDataLength() == kSmallInput) {
    inputBuffer_ = MakeObject<VBasicBuffer>(kLargeInput);
  }
  reading_ = true;
  lower_->Read(nullptr, inputBuffer_.Get());
}

void VSslSocket::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  reading_ = false;
  input_ = {static_cast<const uint8_t*>(buffer->GetData()), buffer->GetDataLength()};
  // The system reports a reset only once, and that may have been to a write.
  if (input_.empty()) lowerEnd_ = status != 0 ? status : writeFailure_;
  Pump();
}

void VSslSocket::QueuePump() {
  if (pumping_ || std::exchange(pumpQueued_, true)) return;
  GetDeferredProcedureDispatcher()->QueueCall([self = SelfPointer::Retain(this)] {
    self->pumpQueued_ = false;
    self->Pump();
  });
}

void VSslSocket::Pump() {
  if (std::exchange(pumping_, true)) return;
  const auto self = SelfPointer::Retain(this);
  while (!closed_ && (phase_ == Phase::Negotiating ? AdvanceHandshake() : ServeRead())) {
  }
  pumping_ = false;
  ReadLower();
}

// ---- The handshake. ----

void VSslSocket::Negotiate(void* context) {
  if (RefuseConnect(context)) return;
  if (phase_ == Phase::Leaving) engine_.EndSession();
  phase_ = Phase::Negotiating;
  negotiationContext_ = context;
  tlsFailure_ = 0;
  peerClosed_ = closeNotifyDue_ = alertMade_ = false;
  QueuePump();
}

// Whether it has ended.
bool VSslSocket::AdvanceHandshake() {
  if (tlsFailure_ != 0) return false;  // the alert is on its way
  OpenSSL::Wire wire{input_, GetOutput()};
  Result result;
  do {
    result = engine_.ContinueHandshake(wire);
  } while (result == Result::NeedsInput && !wire.input.empty());
  input_ = wire.input;
  if (result == Result::Failed) {
    tlsFailure_ = engine_.GetLastError().GetMessageId();
    alertMade_ = wire.output->GetDataLength() != 0;
    if (alertMade_) {
      Send({Kind::HandshakeAlert});
    } else {
      EndHandshake(tlsFailure_);
    }
    return !alertMade_;
  }
  SendProtocolOutput();
  if (result == Result::Done) {
    EndHandshake(0);
  } else if (lowerEnd_) {
    EndHandshake(*lowerEnd_ != 0 ? *lowerEnd_ : msg::SslNegotiationIncomplete);
  }
  return result == Result::Done || lowerEnd_;
}

void VSslSocket::EndHandshake(SocketStatus status) {
  const auto sink = heldSink_;
  phase_ = status == 0 ? Phase::Established : Phase::Failed;
  tlsFailure_ = status;
  if (status != 0) {
    engine_.EndSession();
    if (!sslSink_ || writeFailure_ != 0) CloseLower();
  }
  if (sink) sink->OnConnect(negotiationContext_, status);
}

// ---- The owner's reads. ----

void VSslSocket::Read(void* context, IBuffer* buffer) {
  if (closed_ || phase_ == Phase::Created || phase_ == Phase::Negotiating) {
    buffer->SetDataLength(0);
    return QueueSocketDpc<VOnReadSocketDpc>(GetDeferredProcedureDispatcher(), sink_, context,
                                            closed_ ? msg::SocketClosed : msg::SocketNotReady,
                                            buffer);
  }
  reads_.push_back({context, BufferPointer::Retain(buffer)});
  if (!input_.empty() || engine_.IsInsideRecord() || closeNotifyDue_ || GetEndOfInput()) {
    QueuePump();
  }
}

// Whether the owner was called.
bool VSslSocket::ServeRead() {
  if (reads_.empty() || protocolWrites_ >= kMostProtocolWrites) return false;
  IBuffer& buffer = *reads_.front().buffer;
  const size_t capacity = buffer.GetCapacity();
  std::span room(static_cast<uint8_t*>(buffer.GetData()), capacity);
  while (!room.empty() && Fill(room)) {
  }
  SendProtocolOutput();

  if (room.size() < capacity || capacity == 0) {
    CompleteRead(0, capacity - room.size());
  } else if (std::exchange(closeNotifyDue_, false)) {
    if (const auto sink = sslSink_) sink->OnCloseNotify();
  } else if (const auto end = GetEndOfInput()) {
    CompleteRead(*end, 0);
  } else {
    return false;
  }
  return true;
}

// Whether to go on. The owner learns of a close alert before it gets what follows.
bool VSslSocket::Fill(std::span<uint8_t>& room) {
  if (tlsFailure_ != 0 || closeNotifyDue_) return false;
  if (phase_ == Phase::Established) return !peerClosed_ && DecryptRecord(room);
  if (phase_ == Phase::Leaving) return LeaveTls(room);
  const size_t count = std::min(room.size(), input_.size());
  if (count != 0) memcpy(room.data(), input_.data(), count);
  room = room.subspan(count);
  input_ = input_.subspan(count);
  return false;
}

bool VSslSocket::DecryptRecord(std::span<uint8_t>& room) {
  OpenSSL::Wire wire{input_, GetOutput()};
  const Result result = engine_.Decrypt(wire, room);
  input_ = wire.input;
  if (result == Result::PeerClosed) peerClosed_ = closeNotifyDue_ = true;
  if (result == Result::Failed) tlsFailure_ = engine_.GetLastError().GetMessageId();
  return result == Result::Done;
}

// Clear text begins behind the peer's close alert or, as some peers send none, with the first byte
// that begins no record. In TLS 1.3 the alert looks like data.
bool VSslSocket::LeaveTls(std::span<uint8_t>& room) {
  if (!peerClosed_ && !engine_.IsInsideRecord() && input_.empty()) return false;
  if (peerClosed_ || !(engine_.IsInsideRecord() || input_[0] == SSL3_RT_ALERT ||
                       input_[0] == SSL3_RT_APPLICATION_DATA)) {
    engine_.EndSession();
    phase_ = Phase::Clear;
    return true;
  }
  std::span scratch = room;
  return DecryptRecord(dropsRecords_ ? scratch : room);
}

// The status of a read that finds nothing, once nothing more can come.
std::optional<SocketStatus> VSslSocket::GetEndOfInput() const {
  if (tlsFailure_ != 0) return tlsFailure_;
  // What follows the alert isn't authenticated.
  if (peerClosed_ && phase_ == Phase::Established) return 0;
  if (lowerEnd_ == 0u && engine_.IsInsideRecord()) return msg::MessageIncomplete;
  return lowerEnd_;
}

void VSslSocket::CompleteRead(SocketStatus status, size_t length) {
  const PendingRead read = std::move(reads_.front());
  reads_.pop_front();
  read.buffer->SetDataLength(length);
  if (const auto sink = heldSink_) sink->OnRead(read.context, status, read.buffer.Get());
}
