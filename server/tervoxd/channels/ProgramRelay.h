#pragma once

#include <functional>
#include <vector>

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "server/users/ProcessPipes.h"
#include "ssh/connection/IChannel.h"
#include "ssh/transport/IPacketPump.h"

namespace Interface {
class ProgramRelay : public ISelectable, public SSH2::IPacketSender {};
}  // namespace Interface

// Carries what the client sends to a program's input, and the program's output to the client, as
// fast as each side takes it. Neither end can make the session wait or fill its memory: the client
// may send on only when the program reads, and the program's output stays where it is while the
// client, or the line to him, has enough.
class ProgramRelay final : public VUnknown<Interface::ProgramRelay> {
 public:
  using Bytes = SSH2::SSHPacket::Bytes;

  // The streams are the relay's from here. A terminal is both input and output. `window` is what
  // the client may send ahead.
  ProgramRelay(SSH2::IPacketPump& pump, SSH2::IChannel& channel, const ProcessPipes& streams,
               uint32_t window);

  void TakeInput(Bytes data);
  void EndInput();  // after what is still to be written; a terminal stays open
  void OnWindowAdjust();
  // Of ours: before anything that the program writes from here.
  void SendText(Bytes text);

  // The program has ended. `onFinished` is called once all of its output is sent, perhaps at once.
  void OnProgramExit(std::function<void()> onFinished);
  // The channel is over. What the client sent before still goes to the program.
  void Close();

 private:
  void OnCanRead(int stream) override;
  void OnCanWrite(int stream) override;
  void OnPacketSent(SSH2::SSHPacket* packet, uint64_t size) override;

  bool HasTerminal() const { return streams_.input != -1 && streams_.input == streams_.output; }
  void CloseStream(int stream);

  size_t Write(Bytes data);
  void Acknowledge(size_t size);

  size_t GetReadSize() const;
  void Send(uint32_t type, Bytes data);
  void SendKept();
  void ResumeOutput();
  void EmptyTerminal();
  void FinishIfDone();

  SSH2::IPacketPump& pump_;
  VUnknownPointer<SSH2::IChannel> channel_;  // null once it is over
  ProcessPipes streams_;

  // Input.
  const uint32_t window_;
  uint32_t consumed_ = 0;         // and not acknowledged
  std::vector<uint8_t> waiting_;  // for the program to read
  size_t written_ = 0;            // of that
  bool hasEof_ = false;

  // Output.
  size_t unsent_ = 0;          // what the transport has, but has yet to write
  std::vector<uint8_t> kept_;  // for the client to take, before any other
  std::function<void()> onFinished_;
};
