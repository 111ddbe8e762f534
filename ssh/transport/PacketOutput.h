#pragma once

#include <deque>
#include <map>

#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ssh/transport/PacketWriter.h"

namespace SSH2 {

// The send queue. Packets are encoded back to back into buffers, a few of which are being written
// to the socket at a time. During a key exchange the packets of services are held back.
class PacketOutput {
 public:
  // The transport, as far as sending goes.
  class Owner {
   public:
    virtual void OnNewKeysWritten() = 0;  // the last packet under the old keys
    virtual void OnOutputFailed(const VReportMessageParams& error) = 0;

   protected:
    ~Owner() = default;
  };

  PacketOutput(Owner& owner, IDebugOutput& trace) : owner_(owner), trace_(trace) {}

  void SetBufferSize(size_t bytes) { bufferSize_ = bytes; }
  void SetBufferCount(unsigned count) { bufferCount_ = count; }

  void Open(ISocket* socket, std::string_view identification);  // sends this line first
  void ChangeSocket(ISocket* socket);                           // after the socket was wrapped
  void Close();  // drops queued packets, and all that are sent later

  enum class Kind { Own, Answer };  // GetWaitingSize counts only answers
  // The packet with the lowest turn goes out first; of equal ones, the one that was given first.
  void SendServicePacket(ISSHPacket* packet, Kind kind, uint64_t turn);
  uint64_t GetTurn() const { return turn_; }  // of the last that went out
  static constexpr uint64_t kLastTurn = UINT64_MAX;
  void SendTransportPacket(ISSHPacket* packet);  // before those of services
  void HoldServices(bool on);
  // Until Release only full buffers are handed to the socket.
  void Hold() { ++holds_; }
  void Release();
  void OnWritten();  // the first write in flight has ended

  // No write is pending, and no queued packet could be sent now.
  bool IsIdle() const;
  // The memory that waiting answers take, without the channel data in them.
  size_t GetWaitingSize() const { return waitingSize_; }

  PacketWriter& GetWriter() { return writer_; }
  const PacketWriter& GetWriter() const { return writer_; }

 private:
  struct ServicePacket {
    PacketPointer packet;
    size_t countedSize;
  };

  void Pump();
  PacketPointer TakeNext();
  void Write(ISSHPacket& packet);
  size_t GetBufferCapacity() const;
  VBasicBuffer& GetBuffer();
  bool IsBufferFull() const;
  bool Flush();

  Owner& owner_;
  IDebugOutput& trace_;
  size_t bufferSize_ = 32768;
  unsigned bufferCount_ = 2;

  SocketPointer socket_;
  PacketWriter writer_;
  std::deque<PacketPointer> transportQueue_;
  std::multimap<uint64_t, ServicePacket> serviceQueue_;  // by turn
  uint64_t turn_ = 0;
  size_t waitingSize_ = 0;
  bool holdsServices_ = false;
  int holds_ = 0;
  bool pumping_ = false;
  using BufferPointer = VUnknownPointer<VBasicBuffer>;
  BufferPointer buffer_;  // being filled
  std::deque<BufferPointer> inFlight_;
  std::vector<BufferPointer> spare_;
};

}  // namespace SSH2
