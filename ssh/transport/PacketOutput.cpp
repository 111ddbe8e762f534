#include "ssh/transport/PacketOutput.h"

#include <cassert>
#include <utility>

#include "CommonCrypto/CryptoMessages.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/SSHPacket.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/TransportMessages.h"

namespace SSH2 {

static size_t GetCountedSize(const ISSHPacket& packet) {
  constexpr size_t kOverhead = 256, kOverheadOfData = 16;
  const uint8_t number = packet.GetMessageNumber();
  // The peer's windows limit the data, but not the number of messages that carry it. Each counts
  // little: if we stopped reading early, the user couldn't interrupt the program that sends them.
  if (number == SSH_MSG_CHANNEL_DATA || number == SSH_MSG_CHANNEL_EXTENDED_DATA) {
    return kOverheadOfData;
  }
  const auto* const message = dynamic_cast<const SSHPacket*>(&packet);
  return kOverhead + (message ? message->GetLength() : 0);
}

void PacketOutput::Open(ISocket* socket, std::string_view identification) {
  socket_ = socket;
  GetBuffer().Append(identification.data(), identification.size());
  Pump();
}

void PacketOutput::ChangeSocket(ISocket* socket) {
  if (socket_) socket_ = socket;
}

void PacketOutput::Close() {
  socket_.Release();
  buffer_.Release();
  spare_.clear();
  waitingSize_ = 0;
  // Destroying a packet may call its sender, who may call this object again: the queues are empty
  // by then.
  const auto transportPackets = std::exchange(transportQueue_, {});
  const auto servicePackets = std::exchange(serviceQueue_, {});
}

void PacketOutput::SendServicePacket(ISSHPacket* packet, Kind kind, uint64_t turn) {
  if (!socket_) return;
  const size_t size = kind == Kind::Answer ? GetCountedSize(*packet) : 0;
  serviceQueue_.emplace(turn, ServicePacket{PacketPointer::Retain(packet), size});
  waitingSize_ += size;
  Pump();
}

void PacketOutput::SendTransportPacket(ISSHPacket* packet) {
  if (!socket_) return;
  transportQueue_.push_back(PacketPointer::Retain(packet));
  Pump();
}

void PacketOutput::HoldServices(bool on) {
  holdsServices_ = on;
  Pump();
}

void PacketOutput::Release() {
  assert(holds_ > 0);
  if (--holds_ == 0) Pump();
}

void PacketOutput::OnWritten() {
  spare_.push_back(std::move(inFlight_.front()));
  inFlight_.pop_front();
  Pump();
}

bool PacketOutput::IsIdle() const {
  return inFlight_.empty() && (!buffer_ || buffer_->GetDataLength() == 0) &&
         transportQueue_.empty() && (serviceQueue_.empty() || holdsServices_);
}

// A sender that is told here that its packet went out may send the next one, which is only queued.
void PacketOutput::Pump() {
  if (std::exchange(pumping_, true)) return;
  do {
    while (socket_ && !IsBufferFull()) {
      const PacketPointer packet = TakeNext();
      if (!packet) break;
      Write(*packet);
    }
  } while (socket_ && Flush());
  pumping_ = false;
}

PacketPointer PacketOutput::TakeNext() {
  PacketPointer packet;
  if (!transportQueue_.empty()) {
    packet = std::move(transportQueue_.front());
    transportQueue_.pop_front();
  } else if (!serviceQueue_.empty() && !holdsServices_) {
    const auto next = serviceQueue_.extract(serviceQueue_.begin());
    turn_ = next.key();
    packet = std::move(next.mapped().packet);
    waitingSize_ -= next.mapped().countedSize;
  }
  return packet;
}

void PacketOutput::Write(ISSHPacket& packet) {
  packet.Trace(kLevelPackets, L"[SEND] : \r\n", trace_);
  const size_t length = packet.Prepare();
  if (length == 0) return;
  const bool isNewKeys = packet.GetMessageNumber() == SSH_MSG_NEWKEYS;

  const size_t size = writer_.Prepare(packet, length);
  if (size == 0) return owner_.OnOutputFailed(VReportMessageParams(msg::CompressionError));
  auto* room = static_cast<uint8_t*>(GetBuffer().Append(nullptr, size));
  if (!writer_.Write(packet, room)) {
    return owner_.OnOutputFailed(VReportMessageParams(msg::RandomSourceFailed));
  }
  if (isNewKeys) owner_.OnNewKeysWritten();
  packet.Send();  // only notifies its sender
}

// A packet is never divided: the last one may pass the buffer's size.
size_t PacketOutput::GetBufferCapacity() const {
  return bufferSize_ + kStandardPacketSize;
}

// Memory that was written to lately is the fastest.
VBasicBuffer& PacketOutput::GetBuffer() {
  if (!buffer_ && !spare_.empty()) {
    buffer_ = std::move(spare_.back());
    spare_.pop_back();
    buffer_->SetDataLength(0);
  }
  if (!buffer_) buffer_ = MakeObject<VBasicBuffer>(GetBufferCapacity());
  return *buffer_;
}

bool PacketOutput::IsBufferFull() const {
  return buffer_ && buffer_->GetDataLength() >= bufferSize_;
}

// Small packets share a write when the socket is busy, or more of them are about to come.
bool PacketOutput::Flush() {
  if (!buffer_ || buffer_->GetDataLength() == 0 || inFlight_.size() >= bufferCount_) return false;
  if (!IsBufferFull() && (holds_ > 0 || inFlight_.size() > 1)) return false;
  inFlight_.push_back(std::move(buffer_));
  socket_->Write(nullptr, inFlight_.back().Get());
  return true;
}

}  // namespace SSH2
