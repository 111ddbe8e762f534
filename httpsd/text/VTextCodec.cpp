#include "httpsd/text/VTextCodec.h"

#include <iconv.h>

static constexpr char kUtf8[] = "UTF-8";

static std::optional<std::string> Convert(const char* from, const char* to, std::string_view text) {
  const iconv_t conversion = iconv_open(to, from);
  if (conversion == reinterpret_cast<iconv_t>(-1)) return std::nullopt;

  constexpr size_t kMostBytesForOne = 6, kFailure = -1;
  std::string input(text), output(kMostBytesForOne * (text.size() + 1), '\0');
  char *in = input.data(), *out = output.data();
  size_t inLeft = input.size(), outLeft = output.size();
  const bool isConverted = iconv(conversion, &in, &inLeft, &out, &outLeft) != kFailure &&
                           iconv(conversion, nullptr, nullptr, &out, &outLeft) != kFailure;
  iconv_close(conversion);
  output.resize(output.size() - outLeft);
  const bool hasNoText = output.empty() && !text.empty();  // only an escape sequence or a BOM
  if (!isConverted || hasNoText) return std::nullopt;
  return output;
}

std::optional<VTextCodec> VTextCodec::Create(std::string_view characterSet) {
  // Korean systems send the older name of this character set.
  VTextCodec codec(characterSet == "KS_C_5601-1987" ? "EUC-KR" : characterSet);
  if (characterSet.empty() || !codec.Encode("")) return std::nullopt;
  return codec;
}

std::optional<std::string> VTextCodec::Decode(std::string_view bytes) const {
  return Convert(name_.c_str(), kUtf8, bytes);
}

std::optional<std::string> VTextCodec::Encode(std::string_view utf8) const {
  return Convert(kUtf8, name_.c_str(), utf8);
}
