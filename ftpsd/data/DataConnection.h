#pragma once

#include "ftpsd/data/Channel.h"

// One data connection. The DataConnector makes it, and hands it to the transfer that uses it. When
// the transfer has ended, the connection stays by itself until the client has closed its side.
class DataConnection final : public Channel {
 public:
  class Owner {
   public:
    virtual void OnConnected(SocketStatus) {}  // Connect or StartTls has ended
    virtual void OnRead(SocketStatus, IBuffer&) {}
    virtual void OnWritten(SocketStatus, uint64_t /*bytes*/) {}

   protected:
    ~Owner() = default;
  };

  DataConnection(ISocket& socket, Owner& owner) : Channel(socket), owner_(&owner) {}
  void SetOwner(Owner& owner) { owner_ = &owner; }

  void Connect(IInternetAddress& address) { GetSocket().Connect(nullptr, &address); }
  void Read(IBuffer& block);
  void Write(IBuffer& block) { GetSocket().Write(nullptr, &block); }
  void AcknowledgeAtOnce();                              // what has come so far
  bool HasCloseAlert() const { return hasCloseAlert_; }  // TLS's, which came with the last read

  void Finish() { (void)GetSocket().Shutdown(SHUT_WR); }  // tells the client that it has all
  // The owner is done with it, and isn't called any more. If the socket closed under what the
  // client still sends, it would drop what the system hasn't sent yet.
  void Leave();
  void Abort();  // the same, but it closes at once

 private:
  void OnConnect(void*, SocketStatus status) override;
  void OnRead(void*, SocketStatus status, IBuffer* block) override;
  void OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) override;
  void OnCloseNotify() override { hasCloseAlert_ = true; }

  Owner* owner_;  // null once it has left
  bool hasCloseAlert_ = false;
  bool isReading_ = false;
  bool hasClientEnded_ = false;
};
