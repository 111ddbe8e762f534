/*
 * Collects the status, header fields and body of an answer, and joins them into one buffer in
 * ToBuffer. The constructor adds the fields that don't depend on the content, such as the date and
 * the rules for browsers. AddHeader keeps fields_ sorted by group and name, whatever the order of
 * calls. The setters for single fields go through SetHeader, so calling one twice leaves one
 * field.
 */
#include "httpsd/message/HttpPacket.h"

#include <algorithm>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/message/IReportingSink.h"
#include "httpsd/text/HttpDate.h"

std::string BuildSetCookieValue(std::string_view name, std::string_view value, bool isSecure) {
  // Browsers accept cookies with this prefix only if they are marked as secure.
  isSecure |= name.starts_with("__Host-");
  // Path=/ and the lack of a Domain are conditions of that prefix, too.
  return std::string(name).append("=").append(value).append("; Path=/; SameSite=strict; HttpOnly") +
         (isSecure ? "; Secure" : "");
}

static std::string BuildSecurityPolicy(bool hasTls, bool allowInlineStyles) {
  // There is no style-src, so styles follow default-src, which is why the flag changes that one.
  // Inline scripts are allowed in both cases.
  std::string policy =
      allowInlineStyles ? "default-src 'self' 'unsafe-inline'" : "default-src 'self'";
  policy +=
      "; script-src 'self' 'unsafe-inline'; img-src 'self'; connect-src 'self'"
      "; frame-ancestors 'none'";
  // Without TLS, this would make browsers ask for the page's scripts and images by HTTPS, which
  // may not be there.
  if (hasTls) policy += "; upgrade-insecure-requests";
  return policy;
}

HttpPacket::HttpPacket(HttpStatus status, bool hasTls, bool allowInlineStyles) : status_(status) {
  // The constructor adds up to 8 fields, which leaves room for 5 more before the vector grows.
  constexpr size_t kUsualFields = 13;
  fields_.reserve(kUsualFields);
  AddHeader(Group::General, "Date", FormatHttpDate(VTime::Now().GetTime()));
  AddHeader(Group::Response, "Cache-Control", "private, no-cache");
  AddHeader(Group::Response, "Content-Security-Policy",
            BuildSecurityPolicy(hasTls, allowInlineStyles));
  AddHeader(Group::Response, "Cross-Origin-Resource-Policy", "same-origin");
  AddHeader(Group::Response, "Permissions-Policy",
            "bluetooth=(), camera=(), display-capture=(), microphone=()");
  AddHeader(Group::Response, "Referrer-Policy", "no-referrer");
  AddHeader(Group::Response, "X-Content-Type-Options", "nosniff");
  if (hasTls) {
    AddHeader(Group::Response, "strict-transport-security", "max-age=31536000; includeSubDomains");
  }
}

void HttpPacket::AddHeader(Group group, std::string_view name, std::string value) {
  // A line end would begin another field. The value of the cookie "home-directory" is a path, and
  // file names can hold line ends.
  std::erase_if(value, [](char ch) { return ch == '\r' || ch == '\n'; });
  // upper_bound places the field behind those with the same key, so repeated fields keep the order
  // of the calls.
  const auto next = std::ranges::upper_bound(fields_, std::pair(group, name), {}, &Field::GetKey);
  fields_.insert(next, {group, std::string(name), std::move(value)});
}

void HttpPacket::SetHeader(Group group, std::string_view name, std::string value) {
  // Only fields of the same group are replaced; one with this name in another group stays.
  std::erase_if(fields_, [key = std::pair(group, name)](const Field& field) {
    return field.GetKey() == key;
  });
  AddHeader(group, name, std::move(value));
}

void HttpPacket::SetConnectionClose() {
  SetHeader(Group::General, "Connection", "close");
}

void HttpPacket::SetContentLength(uint64_t length) {
  SetHeader(Group::Entity, "Content-Length", std::to_string(length));
}

// Both ends are included: the first 500 bytes of 1234 are "bytes 0-499/1234".
void HttpPacket::SetContentRange(uint64_t first, uint64_t last, uint64_t total) {
  SetHeader(
      Group::Entity, "Content-Range",
      "bytes " + std::to_string(first) + "-" + std::to_string(last) + "/" + std::to_string(total));
}

void HttpPacket::SetContentType(std::string_view type) {
  SetHeader(Group::Entity, "Content-Type", std::string(type));
}

void HttpPacket::SetLastModified(int64_t time) {
  SetHeader(Group::Entity, "Last-Modified", FormatHttpDate(time));
}

void HttpPacket::SetEntityTag(std::string tag) {
  if (!tag.empty()) SetHeader(Group::Response, "ETag", std::move(tag));
}

void HttpPacket::SetContent(std::string body, bool writeBody) {
  // The size is told even if the body isn't written, as in the answer to a HEAD request.
  SetContentLength(body.size());
  if (writeBody) body_ = std::move(body);
}

VUnknownPointer<IBuffer> HttpPacket::ToBuffer(size_t room) const {
  constexpr size_t kUsualSize = 1024;
  std::string head;
  head.reserve(kUsualSize);
  head.append(FormatStatusLine(status_)).append("\r\n");
  for (const Field& field : fields_) {
    head.append(field.name).append(": ").append(field.value).append("\r\n");
  }
  head += "\r\n";

  // The buffer gets spare capacity of this many bytes behind the body, so that content can be
  // appended without a new one.
  auto buffer = MakeObject<VBasicBuffer>(head.size() + body_.size() + room);
  buffer->Append(head.data(), head.size());
  buffer->Append(body_.data(), body_.size());
  return buffer;
}

void HttpPacket::Trace(IReportingSink& sink) const {
  sink.Log(topic::kDebug, msg::HttpLine, FormatStatusLine(status_));
  if (!sink.TracesHeaders()) return;
  for (const Field& field : fields_) sink.TraceHeader("SEND", field.name, field.value);
}
