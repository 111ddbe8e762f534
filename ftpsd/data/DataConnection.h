#pragma once

#include "ftpsd/data/Channel.h"

// One data connection. Its owner hears nothing more once he has ended it.
class DataConnection final : public Channel {
 public:
  class Owner {
   public:
    virtual void OnConnected(SocketStatus status) = 0;  // Connect or StartTls has ended
    virtual void OnRead(SocketStatus status, IBuffer& block) = 0;
    virtual void OnWritten(SocketStatus status, uint64_t bytes) = 0;
    virtual void OnFinished() = 0;  // Finish has ended

   protected:
    ~Owner() = default;
  };

  DataConnection(ISocket& socket, Owner& owner) : Channel(socket), owner_(&owner) {}

  void Connect(IInternetAddress& address) { GetSocket().Connect(nullptr, &address); }
  void Read(IBuffer& block);
  void Write(IBuffer& block) { GetSocket().Write(nullptr, &block); }
  // Of what was written before Finish: the client's side was reset too early. Many clients reset it
  // once they have all.
  bool HasLostData() const { return hasLostData_; }
  bool HasCloseAlert() const { return hasCloseAlert_; }  // TLS's, which came with the last read

  // Tells the client that he has all the data, and ends when he has closed his side. The socket
  // stays until then, or until Abort: closed under what he still sends, it would drop what the
  // system hasn't sent yet.
  void Finish();
  void Leave() { owner_ = nullptr; }  // which is of no interest to its owner
  // For a client whose data can't be stored. He may send it to its end, and then reads why: hung up
  // on, most clients tell of that alone.
  void Discard(IBuffer& block);
  void Abort();

 private:
  void OnConnect(void*, SocketStatus status) override;
  void OnRead(void*, SocketStatus status, IBuffer* block) override;
  void OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) override;
  void OnShutdown(SocketStatus) override;
  void OnCloseNotify() override { hasCloseAlert_ = true; }
  void CloseWhenDone();

  Owner* owner_;
  bool hasCloseAlert_ = false;
  bool hasLostData_ = false;
  bool isReading_ = false;
  bool isFinishing_ = false;
  bool isShutDown_ = false;
  bool isClosed_ = false;
};
