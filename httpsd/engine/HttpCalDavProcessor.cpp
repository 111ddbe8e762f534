#include "httpsd/engine/HttpCalDavProcessor.h"

#include <algorithm>

#include "httpsd/text/XmlWriter.h"

static constexpr std::string_view kRefusedMethods[] = {"HEAD", "PUT", "POST", "DELETE", "OPTIONS"};

static constexpr char kPage[] =
    "<HTML><HEAD><TITLE>Your Calendar Data</TITLE></HEAD><BODY><H1>Your "
    "Calendar</H1></BODY></HTML>";
static constexpr char kDiscovery[] =
    R"(<ns0:multistatus xmlns:ns0="DAV:" xmlns:ns1="urn:ietf:params:xml:ns:caldav">)"
    "<ns0:response><ns0:href>/qorn/</ns0:href><ns0:propstat><ns0:prop>"
    "<ns0:resourcetype><ns1:calendar /></ns0:resourcetype><ns0:owner>qorn</ns0:owner>"
    "</ns0:prop><ns0:status>HTTP/1.1 200 OK</ns0:status></ns0:propstat></ns0:response>"
    "</ns0:multistatus>";

bool HttpCalDavProcessor::OnRequest(const RequestLine& request, HttpData& data) {
  if (request.method == "GET") {
    if (request.target.path != "/index.html") return true;
    SendLastResponse(HttpPacket(http_status::kOk, IsSecure()), "text/html", kPage);
  } else if (request.method == "PROPFIND") {
    data.Skip(data.Peek().size());
    if (request.target.path != "/qorn/" || !data.IsBodyReceived()) return true;
    HttpPacket packet({http_status::kMultiStatus.code, "Multistatus"}, IsSecure());
    packet.SetHeader(HttpPacket::Group::General, "DAV", "1, calendar-access");
    SendLastResponse(std::move(packet), kXmlContentType, kDiscovery);
  } else if (std::ranges::count(kRefusedMethods, request.method) != 0) {
    RefuseMethod(AfterError::KeepOpen);
  } else {
    return false;
  }
  return true;
}

void HttpCalDavProcessor::SendLastResponse(HttpPacket packet, std::string_view type,
                                           std::string body) {
  packet.SetConnectionClose();
  packet.SetContentType(type);
  packet.SetContent(std::move(body));
  SendPacket(std::move(packet));
  CloseConnection();
}
