#pragma once

#include "ftpsd/data/Channel.h"

// One data connection. A DataConnector makes it, and a transfer uses it. Neither is called any more
// once it has ended the connection.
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
    virtual void OnFinished() = 0;  // Finish has ended

   protected:
    ~User() = default;
  };

  DataConnection(ISocket& socket, Maker& maker) : Channel(socket), maker_(&maker) {}
  void SetUser(User& user) { user_ = &user; }

  void Connect(IInternetAddress& address) { GetSocket().Connect(nullptr, &address); }
  void Read(IBuffer& block);
  void Write(IBuffer& block) { GetSocket().Write(nullptr, &block); }
  // The client reset the connection before it had all that was written. Many clients reset it once
  // they have all.
  bool HasLostData() const { return hasLostData_; }
  bool HasCloseAlert() const { return hasCloseAlert_; }  // TLS's, which came with the last read

  // Tells the client that it has all the data, and ends when the client has closed its side. The
  // socket stays until then, or until Abort: closed under what the client still sends, it would
  // drop what the system hasn't sent yet.
  void Finish();
  void Leave() { user_ = nullptr; }  // the user wants to hear nothing more
  // For a client whose data can't be stored. It may send all of it, and then reads why: if the
  // connection is reset, most clients tell of that alone.
  void Discard(IBuffer& block);
  void Abort();

 private:
  void OnConnect(void*, SocketStatus status) override;
  void OnRead(void*, SocketStatus status, IBuffer* block) override;
  void OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) override;
  void OnShutdown(SocketStatus) override;
  void OnCloseNotify() override { hasCloseAlert_ = true; }
  void CloseWhenDone();

  Maker* maker_;
  User* user_ = nullptr;
  bool hasCloseAlert_ = false;
  bool hasLostData_ = false;
  bool isReading_ = false;
  bool isFinishing_ = false;
  bool isShutDown_ = false;
  bool isClosed_ = false;
};
