/*
 * Reads and writes Base64 blocks between marker lines, with optional headers. ReadArmour takes
 * lines off the caller's view until it meets the first marker, then sends lines with a colon
 * through JoinHeader and TakeHeader and gathers the others for decoding. AppendArmour goes the
 * opposite way. The text isn't copied for block.text, which is a view and needs the caller's
 * buffer to stay alive.
 */
#include "ssh/keys/Armour.h"

#include "Library/VUtils/text/Base64Codec.h"
#include "Library/VUtils/text/Encoding.h"

namespace SSH2 {

static constexpr std::string_view kBlanks = " \t\r\n";
static constexpr wchar_t kComment[] = L"Comment";

bool NextLine(std::string_view& text, std::string_view& line) {
  if (text.empty()) return false;
  // Without a line end this is npos, and substr takes all that is left.
  const size_t length = text.find_first_of("\r\n");
  line = text.substr(0, length);
  text.remove_prefix(line.size());
  // Removes one line end, so that empty lines survive: "a\r\n\r\nb" gives "a", "" and "b". At the
  // end of the text there is nothing to remove.
  text.remove_prefix(text.starts_with("\r\n") ? 2 : !text.empty());
  return true;
}

std::string_view Trim(std::string_view text) {
  const size_t start = text.find_first_not_of(kBlanks);
  if (start == text.npos) return {};
  return text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

VUnicodeString DecodeText(std::string_view text) {
  std::wstring wide;
  VUTF8ToWString(text.data(), text.size(), wide, BadUTF8::KeepAsCharacters);
  return VUnicodeString(wide.c_str());
}

bool BeginsWith(std::string_view text, const Armour& armour) {
  std::string_view line;
  return NextLine(text, line) && Trim(line) == armour.begin;
}

// Only the Comment's value stands in quotes. Quotes inside the value belong to it.
static void TakeHeader(std::string_view header, KeyAttributes& headers) {
  const size_t colon = header.find(':');
  const VUnicodeString name = DecodeText(Trim(header.substr(0, colon)));
  std::string_view value = Trim(header.substr(colon + 1));
  // The size is checked so that a single quote mark isn't taken for both the opening and the
  // closing one.
  if (name.CompareNoCase(kComment) == 0 && value.size() >= 2 && value.starts_with('"') &&
      value.ends_with('"')) {
    value = value.substr(1, value.size() - 2);
  }
  headers.Set(name.c_str(), DecodeText(value).c_str());
}

// A line that ends in "\" goes on in the next.
static std::string JoinHeader(std::string_view line, std::string_view& text) {
  std::string header;
  for (;;) {
    const bool goesOn = line.ends_with('\\');
    // goesOn counts as 1 here and cuts off the "\". If the text ends after it, the header is
    // returned as far as it got, and ReadArmour then fails for want of an end marker.
    header += line.substr(0, line.size() - goesOn);
    if (!goesOn || !NextLine(text, line)) return header;
  }
}

bool ReadArmour(std::string_view& text, const Armour& armour, ArmouredBlock& block) {
  // Every header is looked up among those before it: a file of nothing but headers would take
  // minutes.
  constexpr size_t kMostHeaders = 100;
  std::string_view line;
  std::string_view start;
  do {
    // Saved before the line is taken, so that after the loop it points at the marker line itself.
    start = text;
    if (!NextLine(text, line)) return false;
  } while (Trim(line) != armour.begin);

  block.headers = {};
  VString body("", StringMode::Secure);
  while (NextLine(text, line)) {
    if (Trim(line) == armour.end) {
      // Both views end at the same place, so the difference of their sizes is what was consumed:
      // 100 bytes at the start and 30 left make a block of 70, with the line end after the last
      // marker.
      block.text = start.substr(0, start.size() - text.size());
      return DecodeBase64(body, block.body);
    }
    // Base64 has no colon, so one is enough to tell a header from the body. Empty lines add
    // nothing to the body.
    if (line.find(':') == line.npos) {
      body.Append(Trim(line));
    } else if (block.headers.GetCount() == kMostHeaders) {
      return false;
    } else {
      TakeHeader(JoinHeader(line, text), block.headers);
    }
  }
  return false;
}

// A line has 72 bytes at most, with the "\" that continues it. A value that ends in "\" is followed
// by another "\" and an empty line, or the next header would be taken for its continuation.
static void AppendHeader(VString& out, const KeyAttributes::Item& item) {
  constexpr size_t kLongest = 72;
  const bool isQuoted = item.first.CompareNoCase(kComment) == 0;
  VString header = VUnicodeToUTF8(item.first) + ": ";
  if (isQuoted) header += '"';
  header += VUnicodeToUTF8(item.second);
  if (isQuoted) header += '"';

  std::string_view rest = header;
  // A header of 100 bytes becomes 71 and a "\", then 29. A cut may fall inside a UTF-8 character,
  // which does no harm here: JoinHeader puts the bytes together before TakeHeader decodes them.
  while (rest.size() > kLongest || rest.ends_with('\\')) {
    const std::string_view line = rest.substr(0, kLongest - 1);
    out.Append(line);
    out.Append("\\\n");
    rest.remove_prefix(line.size());
  }
  out.Append(rest);
  out.Append('\n');
}

void AppendArmour(VString& out, const Armour& armour, const KeyAttributes& headers,
                  SSHPacket::Bytes body) {
  out.Append(armour.begin);
  out.Append('\n');
  if (armour.headers != Armour::Headers::None && headers.GetCount() > 0) {
    for (const KeyAttributes::Item& item : headers) AppendHeader(out, item);
    if (armour.headers == Armour::Headers::BeforeEmptyLine) out.Append('\n');
  }
  constexpr size_t kLineLength = 64;
  // The Base64 text may spell out a private key, so it takes over the mode of the output.
  const VString text = Base64Codec::EncodeToString(body.data(), body.size(), out.GetMode());
  // 100 bytes make 136 characters, in lines of 64, 64 and 8.
  for (size_t i = 0; i < text.length(); i += kLineLength) {
    out.Append(std::string_view(text).substr(i, kLineLength));
    out.Append('\n');
  }
  out.Append(armour.end);
  out.Append('\n');
}

}  // namespace SSH2
