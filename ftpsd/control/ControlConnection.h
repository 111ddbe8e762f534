#pragma once

#include <deque>

#include "Library/VUtils/loop/Deadline.h"
#include "ftpsd/data/Channel.h"
#include "ftpsd/protocol/CommandReader.h"

// The control connection: commands in, replies out. The next command is handed over when all
// replies are written, and nothing is read until then, so a client that sends ahead without reading
// fills no memory here.
class ControlConnection final : public Channel {
 public:
  class Owner {
   public:
    virtual void OnCommand(const CommandLine& line) = 0;
    virtual void OnNegotiated(SocketStatus status) = 0;
    virtual void OnProtectionDropped() = 0;
    virtual void OnClientLeft(SocketStatus status) = 0;  // has ended its side; again at each read
    virtual void OnClosed(uint32_t error) = 0;           // once, and from the event loop

   protected:
    ~Owner() = default;
  };

  ControlConnection(ISocket& socket, Owner& owner, Activity& activity);

  // No commands come at first, nor between Pause and Resume.
  void Resume();
  void Pause() { isPaused_ = true; }
  // Keeps a command that must wait. After Resume it is handed over again, before newer ones. When
  // there are many, nothing more is read until then.
  void PutBack(const CommandLine& line);
  void Send(const std::string& reply);  // dropped during a handshake, and once it is closing

  // Takes effect when the replies are written. What the client has sent in clear before is dropped.
  void BeginTls(OpenSSL::VCertificate& certificate, uint32_t flags);
  void EndTls();  // behind the replies; the connection stays
  bool IsProtected() const { return isProtected_; }

  // Or after some seconds if the client doesn't read them.
  void CloseBehindReplies(uint32_t error);
  void Close(uint32_t error);
  bool IsClosing() const { return state_ != State::Open; }

 private:
  enum class State { Open, Draining, ShuttingDown, Closed };

  void Continue();
  bool MakeStep();

  void OnRead(void*, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) override;
  void OnConnect(void*, SocketStatus status) override;
  void OnSslShutdown(void*, SocketStatus status) override;
  void OnShutdown(SocketStatus) override { Close(closeError_); }

  Owner& owner_;
  Activity& activity_;
  State state_ = State::Open;
  uint32_t closeError_ = 0;
  Deadline lastReplies_;

  const VUnknownPointer<IBuffer> buffer_;
  std::string_view input_;  // what is left of the buffer
  CommandReader reader_;
  std::deque<CommandLine> putBack_, next_;  // waiting for Resume, and to be handed over now
  bool isPaused_ = true;
  bool isReading_ = false;
  bool isContinuing_ = false;
  int writesOutstanding_ = 0;

  std::function<void()> switchTls_;  // begins or ends TLS, once the replies are written
  Deadline closingAlert_;
  bool isSwitching_ = false;
  bool isProtected_ = false;
};
