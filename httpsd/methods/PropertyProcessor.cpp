#include "httpsd/methods/PropertyProcessor.h"

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "httpsd/message/HttpMessages.h"

static constexpr size_t kPieceSize = 32 * 1024;

void PropertyProcessor::ProcessData(HttpData& data) {
  if (document_) return;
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

bool PropertyProcessor::SendMultiStatus() {
  if (!answer_.MakeRoom()) {
    sink_.LogSendErrorResponse(MakeMessage(msg::MultiStatusTooLarge, method_),
                               method_ + " failure");
    return false;
  }
  HttpPacket packet = CreateResponsePacket(http_status::kMultiStatus);
  packet.SetContentType("text/xml");
  document_ = &answer_.Complete();
  packet.SetContentLength(document_->GetLength());
  sink_.SendResponseHeader(std::move(packet), TakePiece());
  ContinueResponse();
  return true;
}

// At the connection's pace: a client who sends requests ahead and reads nothing holds one answer
// and no copy of it, and one who reads slowly doesn't seem idle.
void PropertyProcessor::ContinueResponse() {
  if (!document_) return;
  while (sent_ < document_->GetLength()) {
    if (!sink_.CanSend()) return;
    const std::string piece = TakePiece();
    if (piece.empty()) return BreakOff();
    sink_.SendBuffer(MakeObject<VBasicBuffer>(piece.data(), piece.size()).Get());
  }
  Finish();
}

std::string PropertyProcessor::TakePiece() {
  std::string piece = document_->Read(sent_, kPieceSize);
  sent_ += piece.size();
  return piece;
}
