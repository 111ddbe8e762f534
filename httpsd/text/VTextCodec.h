#pragma once

#include <optional>
#include <string>
#include <string_view>

// Converts between UTF-8 and a character set that a client names.
class VTextCodec {
 public:
  // Nothing for a set that the system doesn't know.
  static std::optional<VTextCodec> Create(std::string_view characterSet);

  // Nothing unless all of the text converts.
  std::optional<std::string> Decode(std::string_view bytes) const;  // to UTF-8
  std::optional<std::string> Encode(std::string_view utf8) const;

 private:
  explicit VTextCodec(std::string_view name) : name_(name) {}

  std::string name_;
};
