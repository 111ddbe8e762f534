#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/objects/VUnknownPointer.h"
#include "httpsd/message/HttpStatus.h"

class IReportingSink;

std::string BuildSetCookieValue(std::string_view name, std::string_view value, bool secure);

// The head of a response, and a body that goes out with it. It begins with the date and with the
// security policy that every response carries. Fields are written group by group, each in the order
// of the names.
class HttpPacket {
 public:
  // `allowInline` lets a page have styles of its own.
  HttpPacket(HttpStatus status, bool secure, bool allowInline = false);

  enum class Group { General, Response, Entity };
  void AddHeader(Group group, std::string_view name, std::string value);
  void SetHeader(Group group, std::string_view name, std::string value);  // in place of any before

  void SetConnectionClose();
  void SetContentLength(uint64_t length);
  void SetContentRange(uint64_t first, uint64_t last, uint64_t total);
  void SetContentType(std::string_view type);
  void SetLastModified(int64_t time);
  void SetEntityTag(std::string tag);  // unless it is empty
  // With its length. The answer to HEAD has the length alone.
  void SetContent(std::string body, bool writeBody = true);

  HttpStatus GetStatus() const { return status_; }
  // `room` is left after the bytes.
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
