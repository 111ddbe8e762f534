/*
 * Decodes Base64 into a buffer made for the longest possible result, then cuts it to the decoded
 * length.
 */
#include "ssh/keys/KeyBytes.h"

#include "Library/VUtils/text/Base64Codec.h"

bool SSH2::DecodeBase64(std::string_view text, SecureBytes& out) {
  size_t length = Base64Codec::MaxDecodedLength(text.size());
  out.New(length);
  const bool isWhole = Base64Codec::Decode(text, out.data(), &length);
  out.resize(length);
  return isWhole;
}
