#include "httpsd/engine/HttpRedirectProcessor.h"

#include "httpsd/message/HttpMessages.h"
#include "httpsd/text/XmlWriter.h"

bool HttpRedirectProcessor::OnRequest(const RequestLine& request, HttpData&) {
  const AddressPointer local = session_.GetClientSession().GetServerAddress();
  LogReport(MakeMessage(msg::HttpRedirected, std::to_string(local->GetPort()),
                        local->ToString(/*withPort=*/false), port_, host_),
            topic::kHttps);

  const std::string host = host_.find(':') == host_.npos ? host_ : "[" + host_ + "]";
  // Any other target, such as "*", would become a part of the port.
  const std::string path = request.target.path.starts_with('/') ? request.target.path : "/";
  const std::string location = "https://" + host + ":" + port_ + PercentEncode(path);

  // After 302, some clients send a GET whatever the method was, and take its answer for that of
  // their request.
  const bool isRead = request.method == "GET" || request.method == "HEAD";
  const HttpStatus status = isRead ? http_status::kFound : http_status::kTemporaryRedirect;
  const std::string reason = status.reason, title = std::to_string(status.code) + " " + reason;
  HttpPacket packet(status, /*secure=*/false);
  packet.SetHeader(HttpPacket::Group::General, "Location", location);
  packet.SetConnectionClose();
  packet.SetContent(R"(<!DOCTYPE HTML PUBLIC "-//IETF//DTD HTML 2.0//EN">)"
                    "<html><head><title>" +
                        title + "</title></head><body><h1>" + reason + "</h1>" +
                        R"(<p>The Tervox server is located <a href=")" + EscapeHtml(location) +
                        R"(">here</a>.</p></body></html>)",
                    IsBodyAllowed());
  SendPacket(std::move(packet));
  CompleteResponse();
  CloseConnection();
  return true;
}
