#pragma once

#include "server/tervoxd/scp/ScpClient.h"
#include "server/vfs/VirtualFileSystem.h"

// One direction of scp. Both ends speak in turns, on the bytes of one channel.
class ScpTransfer {
 public:
  using Bytes = SSH2::SSHPacket::Bytes;

  virtual ~ScpTransfer() = default;

  virtual void Start() = 0;
  virtual void Receive(Bytes data) = 0;
  virtual void Continue() {}  // the window or the transport's queue has room again
  virtual void OnEof();
  // No more input comes. A file whose data isn't complete is closed as a failure.
  virtual void Abandon() = 0;

 protected:
  ScpTransfer(ScpClient& client, VirtualFileSystem& files) : client_(client), files_(files) {}

  // Moves the beginning of `data` to `line_`, up to a line feed. True once `line_` holds the whole
  // line, without the line feed.
  bool TakeLine(Bytes& data);
  void RefuseLine(std::string_view line);

  // Reads the client's status byte and, for a refusal, its text, which is reported.
  enum class Answer { Incomplete, Success, Refusal };
  Answer TakeAnswer(Bytes& data, const VString& path);

  // If it fails, it has fired the trigger for a failed upload or download.
  Status OpenFile(const VString& path, const OpenRequest& request,
                  VUnknownPointer<IFileHandle>& file);

  ScpClient& client_;
  VirtualFileSystem& files_;
  std::string line_;
};
