#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/objects/VUnknownPointer.h"
#include "httpsd/message/HttpStatus.h"

class IReportingSink;

// `isSecure`: whether the client uses TLS, if only to a proxy.
std::string BuildSetCookieValue(std::string_view name, std::string_view value, bool isSecure);

// The head of a response, and a body that goes out with it. The constructor adds the date and the
// security headers, which every response has. Headers are sent group by group, each sorted by name.
class HttpPacket {
 public:
  // Scripts within the page are always permitted, styles only with `allowInlineStyles`.
  // `hasTls`: whether this connection has TLS.
  HttpPacket(HttpStatus status, bool hasTls, bool allowInlineStyles = false);

  enum class Group { General, Response, Entity };
  void AddHeader(Group group, std::string_view name, std::string value);
  void SetHeader(Group group, std::string_view name, std::string value);  // replaces earlier ones

  void SetConnectionClose();
  void SetContentLength(uint64_t length);
  void SetContentRange(uint64_t first, uint64_t last, uint64_t total);
  void SetContentType(std::string_view type);
  void SetLastModified(int64_t time);
  void SetEntityTag(std::string tag);  // does nothing if `tag` is empty
  // Sets the body and its length. Without `writeBody`, as for HEAD, sets only the length.
  void SetContent(std::string body, bool writeBody = true);

  HttpStatus GetStatus() const { return status_; }
  // The buffer has `room` for more bytes after the response.
  VUnknownPointer<IBuffer> ToBuffer(size_t room = 0) const;
  void Trace(IReportingSink& sink) const;

 private:
  struct Field {
    Group group;
    std::string name, value;

    auto GetKey() const { return std::pair<Group, std::string_view>(group, name); }
  };

  HttpStatus status_;
  std::vector<Field> fields_;  // by group and name
  std::string body_;
};
