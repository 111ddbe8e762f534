#include "httpsd/methods/PropertyProcessor.h"

#include "httpsd/message/HttpMessages.h"

void PropertyProcessor::ProcessData(HttpData& data) {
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
  packet.SetContent(answer.Finish());
  SendResponse(std::move(packet));
  return true;
}
