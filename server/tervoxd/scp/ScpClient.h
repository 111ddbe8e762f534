#pragma once

#include <string>

#include "server/interfaces/SessionLog.h"
#include "server/vfs/Status.h"
#include "ssh/connection/ConsumedData.h"

// The status byte that answers a record. A line of text follows kScpWarning and kScpFatal.
enum ScpStatus : char { kScpOk = 0, kScpWarning = 1, kScpFatal = 2 };

// The client of a transfer, reached through its channel. It gets answers, data and error lines in
// the order in which they are sent here, and the exit status last.
class ScpClient {
 public:
  // `sender` is notified when the transport has written a packet of file data.
  ScpClient(IClientSession& session, SSH2::IChannel& channel, SSH2::IPacketSender& sender);

  // ---- Input. ----
  void WidenWindow(uint32_t size);  // to `size` bytes in all; called before any input
  void ReopenWindow(size_t size);   // lets the client send as many bytes again

  // ---- Output. ----
  // What exceeds the client's window is queued until SendWaiting.
  void Send(std::string_view text);
  void SendOk() { Send({"", 1}); }
  // Whether nothing waits for the window, and the transport's queue is short. Check this before
  // sending more.
  bool HasRoom() const { return waiting_.empty() && unsent_ < kMostUnsent; }
  // As IChannel::CreateDataPacket, for file data. Null also if there is no room.
  SSH2::SSHPacketPointer CreateDataPacket(uint32_t* length);
  void SendPacket(const SSH2::SSHPacketPointer& packet) { channel_->SendPacket(packet); }

  void SendWaiting();  // call it when the window has grown
  void OnPacketSent(uint64_t size) { unsent_ -= size; }

  // ---- Failures. ----
  // Warn and Fail tell the client, log the message, and make the exit status a failure. Fail also
  // ends the transfer.
  template <class... Inserts>
  void Warn(uint32_t message, const Inserts&... inserts) {
    Report(kScpWarning, MakeMessage(message, inserts...));
  }
  template <class... Inserts>
  void Fail(uint32_t message, const Inserts&... inserts) {
    Fail(MakeMessage(message, inserts...));
  }
  void Fail(const VReportMessageParams& message);
  void SetFailed() { hasFailed_ = true; }

  // Gives the exit status and closes, once all is sent.
  void End();
  void OnClose();  // the channel has closed
  bool IsEnding() const { return isEnding_; }

 private:
  static constexpr size_t kMostUnsent = 256 * 1024;

  template <class... Inserts>
  VReportMessageParams MakeMessage(uint32_t id, const Inserts&... inserts) const {
    VReportMessageParams message = MakeSessionMessage(session_, id);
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
  SSH2::ConsumedData consumed_;
  std::string waiting_;
  size_t unsent_ = 0;  // bytes in the transport's queue

  bool hasFailed_ = false;
  bool isEnding_ = false;
};
