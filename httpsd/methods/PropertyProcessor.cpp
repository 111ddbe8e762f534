#include "httpsd/methods/PropertyProcessor.h"

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "httpsd/message/HttpMessages.h"

static constexpr size_t kPieceSize = 32 * 1024;
// Answers up to this length are made before anything is sent, so that the client can still get an
// error instead.
static constexpr size_t kLongestWhole = 256 * 1024;

void PropertyProcessor::ProcessData(HttpData& data) {
  if (isAnswering_) return;
  auto body = data.ReadBody();
  if (HasEnded()) return;
  if (!body) return SendContinue(data);
  XmlDocument document;
  if (!document.Load(std::move(*body))) return RefuseMalformed(msg::XmlMalformed);
  ProcessRequest(document.GetRootElement());
}

void PropertyProcessor::RefuseMalformed(uint32_t messageId) {
  sink_.LogAndSendError(MakeMessage(messageId, method_),
                        "The " + method_ + " request was malformed.");
}

void PropertyProcessor::RefuseTooMany() {
  sink_.LogAndSendError(MakeMessage(msg::MultiStatusTooLarge, method_), method_ + " failure");
}

Status PropertyProcessor::SendMultiStatus() {
  if (const Status status = Fill(kLongestWhole); !status) return status;
  HttpPacket packet = CreateResponsePacket(http_status::kMultiStatus);
  packet.SetContentType(kXmlContentType);
  isAnswering_ = true;
  isChunked_ = HasMore();
  std::string first;
  if (isChunked_) {
    packet.SetHeader(HttpPacket::Group::General, "Transfer-Encoding", "chunked");
  } else {
    packet.SetContentLength(answer_.GetWrittenLength());
    first = answer_.TakeWritten(kPieceSize);
  }
  sink_.SendPacket(std::move(packet), first);
  ContinueResponse();
  return {};
}

// Adds to the answer until `length` bytes wait to be sent, or until it is complete.
Status PropertyProcessor::Fill(size_t length) {
  while (HasMore() && answer_.GetWrittenLength() < length) {
    if (const Status status = AddMore(); !status) return status;
  }
  if (!HasMore()) answer_.CloseAll();
  return {};
}

// Sends the answer in pieces, so that a client that reads slowly doesn't seem idle.
void PropertyProcessor::ContinueResponse() {
  while (isAnswering_ && !HasEnded() && sink_.CanSend()) {
    if (!Fill(kPieceSize)) return BreakOff();
    const std::string piece = answer_.TakeWritten(kPieceSize);
    if (isChunked_) {
      SendChunk(piece);
    } else if (!piece.empty()) {
      sink_.SendBuffer(MakeObject<VBasicBuffer>(piece.data(), piece.size()).Get());
    }
    if (!piece.empty()) continue;
    OnAnswered();
    Finish();
  }
}
