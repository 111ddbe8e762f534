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
  void AcknowledgeAtOnce();  // acknowledges received data without the system's usual delay
  bool HasCloseAlert() const { return hasCloseAlert_; }  // whether the client has sent TLS's alert

  void EndData() { (void)GetSocket().Shutdown(SHUT_WR); }  // tells the client that it has all data
  // Both end the calls to the owner. CloseAfterClient waits until the client has closed its side:
  // if the server closed while the client still sends, the system would reset the connection, and
  // the client could lose data.
  void CloseAfterClient();
  void Abort();  // closes at once

 private:
  void OnConnect(void*, SocketStatus status) override;
  void OnRead(void*, SocketStatus status, IBuffer* block) override;
  void OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) override;
  void OnCloseNotify() override { hasCloseAlert_ = true; }

  Owner* owner_;  // null after CloseAfterClient or Abort
  bool hasCloseAlert_ = false;
  bool isReading_ = false;
  bool hasClientEnded_ = false;
};
