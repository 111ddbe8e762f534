#include "server/tervoxd/scp/ScpClient.h"

#include "Library/VUtils/text/Encoding.h"
#include "server/interfaces/LogTopics.h"
#include "server/vfs/SystemPath.h"
#include "ssh/packet/ConnectionMessages.h"

ScpClient::ScpClient(IClientSession& session, SSH2::IChannel& channel, SSH2::IPacketSender& sender)
    : session_(session),
      channel_(VUnknownPointer<SSH2::IChannel>::Retain(&channel)),
      sender_(sender) {}

// ---- Input. ----

void ScpClient::WidenWindow(uint32_t size) {
  if (size <= window_) return;
  channel_->AdjustWindow(size - window_);
  window_ = size;
}

void ScpClient::ReopenWindow(size_t size) {
  consumed_.Add(size);
  consumed_.EnlargeWindowIfDue(channel_.Get(), window_);
}

// ---- Output. ----

void ScpClient::Send(std::string_view text) {
  constexpr size_t kMostWaiting = 1 << 20;
  if (!channel_) return;
  waiting_ += text;
  SendWaiting();
  if (waiting_.size() <= kMostWaiting) return;
  // The client goes on sending records without reading the answers, which would fill the memory.
  waiting_.clear();
  SetFailed();
  End();
}

void ScpClient::SendWaiting() {
  if (!channel_ || waiting_.empty()) return;
  const auto* const bytes = reinterpret_cast<const uint8_t*>(waiting_.data());
  waiting_.erase(0, channel_->SendData({bytes, waiting_.size()}));
  CloseIfDone();
}

SSH2::SSHPacketPointer ScpClient::CreateDataPacket(uint32_t* length) {
  if (!HasRoom()) return {};
  SSH2::SSHPacketPointer packet = channel_->CreateDataPacket(length, /*type=*/0);
  if (!packet) return {};
  packet->SetSender(&sender_, *length);
  unsent_ += *length;
  return packet;
}

// ---- Failures. ----

void ScpClient::Fail(const VReportMessageParams& message) {
  Report(kScpFatal, message);
  End();
}

void ScpClient::Report(char kind, const VReportMessageParams& message) {
  SetFailed();
  LogForSession(session_, topic::kFiles, message);
  VString text = VUnicodeToUTF8(message.GetSingleLineText());
  text.Replace('\n', ' ');  // in a file name: the client would take the rest for a record
  Send(kind + std::string("scp: ") + text.c_str() + "\n");
}

void ScpClient::AddInsert(VReportMessageParams& message, const VString& text) {
  message.AddInsert(PathToText(text));
}

void ScpClient::AddInsert(VReportMessageParams& message, const Status& failure) {
  message.AddInsert(failure.GetReport().GetSingleLineTextTrimmed());
}

// ---- The end. ----

void ScpClient::End() {
  isEnding_ = true;
  CloseIfDone();
}

void ScpClient::OnClose() {
  isEnding_ = true;
  channel_.Release();
}

void ScpClient::CloseIfDone() {
  if (!isEnding_ || !channel_ || !waiting_.empty()) return;
  const auto channel = std::move(channel_);
  const SSH2::SSHPacketPointer status = SSH2::SSHPacket::Message(SSH2::SSH_MSG_CHANNEL_REQUEST);
  status->PutUInt32(channel->GetRemoteChannel());
  status->PutString("exit-status");
  status->PutBoolean(false);
  status->PutUInt32(hasFailed_ ? 1 : 0);  // not 255: scripts take that for a broken connection
  channel->SendPacket(status);
  channel->SendEof();
  channel->Close(/*detach=*/false, /*sendExitStatus=*/false);
}
