#include "httpsd/methods/PropertyProcessor.h"

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "httpsd/message/HttpMessages.h"

static constexpr size_t kPieceSize = 32 * 1024;

void PropertyProcessor::ProcessData(HttpData& data) {
  if (!document_.empty()) return;
  auto body = data.ReadBody();
  if (HasEnded()) return;
  if (!body) return SendContinue(data);
  XmlDocument document;
  if (!document.Load(std::move(*body))) return RefuseMalformed(msg::XmlMalformed);
  ProcessRequest(document.GetRootElement());
}

void PropertyProcessor::RefuseMalformed(uint32_t messageId) {
  sink_.LogSendErrorResponse(MakeMessage(messageId, method_),
                             "The " + method_ + " request was malformed.");
}

bool PropertyProcessor::SendMultiStatus(MultiStatus& answer) {
  if (answer.IsFull()) {
    sink_.LogSendErrorResponse(MakeMessage(msg::MultiStatusTooLarge, method_),
                               method_ + " failure");
    return false;
  }
  HttpPacket packet = CreateResponsePacket(http_status::kMultiStatus);
  packet.SetContentType("text/xml");
  document_ = answer.Finish();
  packet.SetContentLength(document_.size());
  sink_.SendResponseHeader(std::move(packet), TakePiece());
  ContinueResponse();
  return true;
}

// At the connection's pace: a client who sends requests ahead and reads nothing holds one answer in
// memory and no copy of it, and one who reads slowly doesn't seem idle.
void PropertyProcessor::ContinueResponse() {
  if (document_.empty()) return;
  while (sent_ < document_.size()) {
    if (!sink_.CanSend()) return;
    const std::string_view piece = TakePiece();
    sink_.SendBuffer(MakeObject<VBasicBuffer>(piece.data(), piece.size()).Get());
  }
  Finish();
}

std::string_view PropertyProcessor::TakePiece() {
  const std::string_view piece = std::string_view(document_).substr(sent_, kPieceSize);
  sent_ += piece.size();
  return piece;
}
