#pragma once

#include <string>

#include "server/interfaces/IClientSession.h"
#include "server/vfs/Status.h"
#include "ssh/connection/IChannel.h"

// The client of a transfer: what he is told, in its order, and how it ends for him.
class ScpClient {
 public:
  // `sender` hears of every packet with a file's data that has gone out.
  ScpClient(IClientSession& session, SSH2::IChannel& channel, SSH2::IPacketSender& sender);

  // ---- Input. ----
  void OpenWindow(uint32_t size);  // so much he may send ahead
  void Acknowledge(size_t size);   // of that, this is dealt with

  // ---- Output. ----
  // What he doesn't take yet waits for OnWindowAdjust.
  void Send(std::string_view text);
  void SendOk() { Send({"", 1}); }
  // Whether he and the line take more; there is no other bound to what may wait.
  bool HasRoom() const { return waiting_.empty() && unsent_ < kMostUnsent; }
  // Files' data, as IChannel has it. Null also when there is no room.
  SSH2::SSHPacketPointer CreateDataPacket(uint32_t* length);
  void SendPacket(const SSH2::SSHPacketPointer& packet) { channel_->SendPacket(packet); }

  void OnWindowAdjust();
  void OnPacketSent(uint64_t size) { unsent_ -= size; }

  // ---- How it goes. ----
  // Both go to the log, too, and make the exit status a failure. Nothing follows a fatal one.
  template <class... Inserts>
  void Warn(uint32_t message, const Inserts&... inserts) {
    Report(kWarning, MakeMessage(message, inserts...));
  }
  template <class... Inserts>
  void Fail(uint32_t message, const Inserts&... inserts) {
    Fail(MakeMessage(message, inserts...));
  }
  void Fail(const VReportMessageParams& message);
  void SetFailed() { hasFailed_ = true; }

  // Gives the exit status and closes, once all is sent.
  void End();
  void OnClose();  // he is gone
  bool IsEnding() const { return isEnding_; }

 private:
  static constexpr size_t kMostUnsent = 256 * 1024;
  static constexpr char kWarning = 1, kFatal = 2;

  template <class... Inserts>
  VReportMessageParams MakeMessage(uint32_t id, const Inserts&... inserts) const {
    VReportMessageParams message(id);
    session_.InsertSessionId(message);
    (AddInsert(message, inserts), ...);
    return message;
  }
  static void AddInsert(VReportMessageParams& message, const VString& text);
  static void AddInsert(VReportMessageParams& message, const Status& failure);

  void Report(char kind, const VReportMessageParams& message);
  void CloseIfDone();

  IClientSession& session_;
  VUnknownPointer<SSH2::IChannel> channel_;  // null once it is closed
  SSH2::IPacketSender& sender_;

  uint32_t window_ = 0;
  size_t consumed_ = 0;  // and not acknowledged
  std::string waiting_;
  size_t unsent_ = 0;  // what the transport has, but has yet to write

  bool hasFailed_ = false;
  bool isEnding_ = false;
};
