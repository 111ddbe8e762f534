#pragma once

#include <optional>
#include <string>
#include <string_view>

// Converts between UTF-8 and a character set that a client names.
class VTextCodec {
 public:
  // Returns nothing if the system doesn't know the character set.
  static std::optional<VTextCodec> Create(std::string_view characterSet);

  // These return nothing unless all of the text can be converted.
  std::optional<std::string> Decode(std::string_view bytes) const;  // to UTF-8
  std::optional<std::string> Encode(std::string_view utf8) const;

 private:
  explicit VTextCodec(std::string_view name) : name_(name) {}

  std::string name_;
};
