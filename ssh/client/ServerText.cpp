/*
 * Decodes a server's bytes and blanks unwanted control characters. Decoding comes first, so that
 * the filter judges whole characters and not the single bytes of a UTF-8 sequence.
 */
#include "ssh/client/ServerText.h"

#include "Library/VUtils/text/Encoding.h"
#include "ssh/packet/ControlCharacters.h"

namespace SSH2 {

VUnicodeString DecodeServerText(std::string_view bytes) {
  std::wstring text;
  VUTF8ToWString(bytes.data(), bytes.size(), text, BadUTF8::KeepAsCharacters);
  for (wchar_t& c : text) {
    if (IsControl(c) && c != L'\r' && c != L'\n' && c != L'\t') c = L' ';
  }
  return text.c_str();
}

VUnicodeString ReadServerText(SSHPacket& packet) {
  VString bytes;
  packet.GetString(bytes);
  return DecodeServerText(bytes);
}

}  // namespace SSH2
