#pragma once

#include <functional>
#include <vector>

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "server/interfaces/IClientSession.h"
#include "server/users/ProcessPipes.h"
#include "ssh/connection/ConsumedData.h"
#include "ssh/transport/IPacketPump.h"

namespace Interface {
class ProgramRelay : public ISelectable, public SSH2::IPacketSender {};
}  // namespace Interface

// Carries what the client sends to a program's input, and the program's output to the client, as
// fast as each side takes it. Neither end can block the session or fill its memory: the client may
// send more only as the program reads, and the program's output is not read while the client's
// window or the transport's queue is full.
class ProgramRelay final : public VUnknown<Interface::ProgramRelay> {
 public:
  using Bytes = SSH2::SSHPacket::Bytes;

  // Takes ownership of the descriptors and opens the channel's window. A terminal is both input
  // and output.
  ProgramRelay(IClientSession& session, SSH2::IPacketPump& pump, SSH2::IChannel& channel,
               const ProcessPipes& streams);

  void TakeInput(Bytes data);
  void EndInput();  // closes the program's input once all is written; a terminal stays open
  void OnWindowAdjust();
  // Sends the server's own text, ahead of any further output of the program.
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
  void LogFailure(const wchar_t* label) const;  // with errno; the label is only for the log

  size_t Write(Bytes data, const wchar_t* label);
  void ReopenWindow(size_t size);

  size_t GetReadSize() const;
  void Send(uint32_t type, Bytes data);
  void SendKept();
  void ResumeOutput();
  void EmptyTerminal();
  void FinishIfDone();

  const SessionPointer session_;
  SSH2::IPacketPump& pump_;
  VUnknownPointer<SSH2::IChannel> channel_;  // null once it has closed
  ProcessPipes streams_;

  // Input.
  const uint32_t window_;
  SSH2::ConsumedData consumed_;
  std::vector<uint8_t> waiting_;  // until the program reads
  size_t written_ = 0;            // of waiting_
  bool hasEof_ = false;

  // Output.
  size_t unsent_ = 0;          // memory that our messages take in the transport's queue
  std::vector<uint8_t> kept_;  // waits for the client's window, and is sent before other output
  std::function<void()> onFinished_;
};
