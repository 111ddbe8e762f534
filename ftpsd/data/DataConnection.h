#pragma once

#include "ftpsd/data/Channel.h"

// One data connection. A DataConnector makes it, and a transfer uses it. Neither is called any more
// once it has left or ended the connection.
class DataConnection final : public Channel {
 public:
  class Maker {
   public:
    virtual void OnConnected(SocketStatus status) = 0;  // Connect or StartTls has ended

   protected:
    ~Maker() = default;
  };
  class User {
   public:
    virtual void OnRead(SocketStatus status, IBuffer& block) = 0;
    virtual void OnWritten(SocketStatus status, uint64_t bytes) = 0;

   protected:
    ~User() = default;
  };

  DataConnection(ISocket& socket, Maker& maker) : Channel(socket), maker_(&maker) {}
  void SetUser(User& user) { user_ = &user; }

  void Connect(IInternetAddress& address) { GetSocket().Connect(nullptr, &address); }
  void Read(IBuffer& block);
  void Write(IBuffer& block) { GetSocket().Write(nullptr, &block); }
  void AcknowledgeAtOnce();                              // what has come so far
  bool HasCloseAlert() const { return hasCloseAlert_; }  // TLS's, which came with the last read

  void Finish() { (void)GetSocket().Shutdown(SHUT_WR); }  // tells the client that it has all
  // For the end of a transfer. The socket stays until the client has closed its side, too: closed
  // under what the client still sends, it would drop what the system hasn't sent yet.
  void Leave();
  void Abort();  // at once

 private:
  void OnConnect(void*, SocketStatus status) override;
  void OnRead(void*, SocketStatus status, IBuffer* block) override;
  void OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) override;
  void OnCloseNotify() override { hasCloseAlert_ = true; }

  Maker* maker_;
  User* user_ = nullptr;
  bool hasCloseAlert_ = false;
  bool isReading_ = false;
};
