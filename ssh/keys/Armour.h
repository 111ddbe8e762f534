#pragma once

#include "ssh/keys/KeyAttributes.h"
#include "ssh/keys/KeyBytes.h"

namespace SSH2 {

// Two marker lines, and between them headers «Tag: value» and bytes in Base64: RFC 4716, PEM and
// what looks like them.
struct Armour {
  std::string_view begin, end;
  enum class Headers { None, BeforeBody, BeforeEmptyLine } headers;
};

struct ArmouredBlock {
  KeyAttributes headers;
  SecureBytes body;
  std::string_view text;  // all of it as it stands, markers included
};

// Whether the text's first line is `armour.begin`.
bool BeginsWith(std::string_view text, const Armour& armour);
// Takes the next block off the text. False when there is none, or it isn't whole.
bool ReadArmour(std::string_view& text, const Armour& armour, ArmouredBlock& block);
void AppendArmour(VString& out, const Armour& armour, const KeyAttributes& headers,
                  SSHPacket::Bytes body);

// Takes the next line off the text, without its end; false when nothing is left.
bool NextLine(std::string_view& text, std::string_view& line);
std::string_view Trim(std::string_view text);
// Decodes UTF-8; each invalid byte becomes the character with its value.
VUnicodeString DecodeText(std::string_view text);

}  // namespace SSH2
