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
    // The client has closed its side, or reading has failed (`status`). Every further read, as
    // after Pause and Resume, calls this again.
    virtual void OnClientLeft(SocketStatus status) = 0;
    virtual void OnClosed(uint32_t error) = 0;  // called once, from the event loop

   protected:
    ~Owner() = default;
  };

  ControlConnection(ISocket& socket, Owner& owner, Activity& activity);

  // Commands are handed over after the first Resume, and not between Pause and Resume.
  void Resume();
  void Pause() { isPaused_ = true; }
  // Keeps a command that must wait. Resume hands it over again, before newer ones. When 50 commands
  // wait, PutBack calls Pause.
  void PutBack(const CommandLine& line);
  // Does nothing while TLS begins or ends, and once the connection is closing.
  void Send(const std::string& reply);
  // Calls `call` when all replies are written, unless the connection closes first.
  void AfterReplies(std::function<void()> call) { afterReplies_ = std::move(call); }

  // TLS begins when all replies are written. Commands that the client has already sent in clear
  // text are dropped.
  void BeginTls(OpenSSL::VCertificate& certificate, uint32_t flags);
  void EndTls();  // when all replies are written; the connection stays open
  bool IsProtected() const { return isProtected_; }

  // Closes when all replies are written, or after some seconds if the client doesn't read them.
  void CloseAfterReplies(uint32_t error);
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
  std::string_view input_;  // the part of the buffer that hasn't been parsed
  CommandReader reader_;
  std::deque<CommandLine> putBack_;  // waits for Resume, which moves it to the front of next_
  std::deque<CommandLine> next_;     // to be handed over before what is read
  bool isPaused_ = true;
  bool isReading_ = false;
  bool isContinuing_ = false;
  int writesOutstanding_ = 0;
  std::function<void()> afterReplies_;

  std::function<void()> switchTls_;  // begins or ends TLS, once the replies are written
  Deadline alertDelay_;              // before TLS's close alert
  bool isSwitching_ = false;
  bool isProtected_ = false;
};
