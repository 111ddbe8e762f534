/*
 * Keeps what the answer to a failed request needs, and makes the packet only when GetPacket is
 * called. The message's text is converted to UTF-8 at construction, while added header fields and
 * the wish for the index page are just remembered. GetPacket changes nothing in the object, and
 * takes from the sink what depends on the connection: TLS, the page, and whether a body is sent.
 */
#include "httpsd/message/ErrorResponse.h"

#include "config/ServerConfig.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/text/XmlWriter.h"

using Group = HttpPacket::Group;

ErrorResponse::ErrorResponse(const IReportMessageParams& message, std::string_view title,
                             AfterError after)
    : ErrorResponse(LookupStatus(message.GetMessageId()), message, title, after) {}

ErrorResponse::ErrorResponse(HttpStatus status, const IReportMessageParams& message,
                             std::string_view title, AfterError after)
    : status_(status), title_(title), text_(Str::ToUtf8(message.GetTextTrimmed())), after_(after) {}

// Makes a quoted string for a header. A quote inside would otherwise end the string, and a
// backslash would change the next character: a"b becomes "a\"b".
static std::string Quote(std::string_view text) {
  std::string quoted = "\"";
  for (const char ch : text) {
    if (ch == '"' || ch == '\\') quoted += '\\';
    quoted += ch;
  }
  return quoted + '"';
}

ErrorResponse ErrorResponse::AuthFailure(const IErrorResponseSink& sink, HttpStatus status,
                                         const IReportMessageParams& message, AfterError after,
                                         Page page) {
  const std::string title =
      status.code == http_status::kUnauthorized.code
          ? Str::ToUtf8(VReportMessageParams(msg::AuthorizationRequired).GetText())
          : status.reason;
  ErrorResponse response(status, message, title, after);

  // With "Basic", a browser would show its own dialog before the browser client's page.
  const std::string scheme = sink.GetsBasicChallenge() ? "Basic" : "Marvoss-Software-Tervox";
  const VUnicodeString realm = GetServerConfig()->HTTPSRealmName;
  response.AddHeader(Group::Response, "WWW-Authenticate",
                     scheme + " realm=" + Quote(Str::ToUtf8(realm)));
  if (page == Page::ForBrowsers && sink.IsBrowser()) response.AttachIndexPage();
  return response;
}

ErrorResponse ErrorResponse::DisabledMethod(std::string_view method) {
  return {http_status::kForbidden, MakeMessage(msg::HttpMethodDisabled, method),
          "Disabled HTTP Method"};
}

void ErrorResponse::AddHeader(Group group, std::string name, std::string value) {
  fields_.push_back({group, std::move(name), std::move(value)});
}

HttpPacket ErrorResponse::GetPacket(IErrorResponseSink& sink) const {
  HttpPacket packet(status_, sink.IsSecure());
  if (IsCloseRequested()) packet.SetConnectionClose();
  for (const Field& field : fields_) packet.AddHeader(field.group, field.name, field.value);

  // If the page isn't wanted or can't be read, the XML body takes its place, and the content type
  // follows the same choice.
  const auto page = hasIndexPage_ ? sink.ReadIndexPage() : std::nullopt;
  packet.SetContentType(page ? "text/html" : kXmlContentType);
  // A body that isn't allowed is left out, but Content-Length still tells its size.
  packet.SetContent(page ? *page : MakeXmlResponseBody({{"Title", title_}, {"Message", text_}}),
                    sink.IsBodyAllowed());
  return packet;
}
