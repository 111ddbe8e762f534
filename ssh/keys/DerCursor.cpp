/*
 * Walks DER by shrinking a view, rest_, from the front. ReadElement parses one header and moves
 * past the element; the reads for a certain type go through Read, which puts rest_ back when the
 * tag or the content is refused, so a caller can try another type at the same place. Output
 * parameters may have been overwritten by a read that fails.
 */
#include "ssh/keys/DerCursor.h"

#include <ctime>

#include "Library/VUtils/system/TimeText.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/ObjectIdentifier.h"

namespace SSH2 {

// `take` judges and takes the next element; the position moves on only when it answers true.
template <class Take>
bool DerCursor::Read(Take take) {
  const Bytes before = rest_;
  Element element;
  if (ReadElement(element) && take(element)) return true;
  // Needed when take refuses: ReadElement has already moved past the element.
  rest_ = before;
  return false;
}

bool DerCursor::ReadElement(Element& out) {
  if (rest_.size() < 2) return false;
  size_t length = rest_[1], header = 2;
  if (length >= 0x80) {
    const size_t count = length & 0x7F;
    // A count of 0 would mean an indefinite length, which DER doesn't have. Four bytes at most
    // keep the length within 32 bits.
    if (count == 0 || count > 4 || count > rest_.size() - header) return false;
    length = 0;
    // For 82 01 00, count is 2, length becomes 0x0100 = 256 and header ends at 4.
    for (; header < 2 + count; ++header) length = length << 8 | rest_[header];
  }
  // Subtracts rather than adds, as header + length could overflow a size_t of 32 bits.
  if (length > rest_.size() - header) return false;
  out = {rest_[0], rest_.subspan(header, length), rest_.first(header + length)};
  rest_ = rest_.subspan(header + length);
  return true;
}

bool DerCursor::ReadContent(uint8_t tag, Bytes& content) {
  return Read([&](const Element& element) {
    content = element.content;
    return element.tag == tag;
  });
}

bool DerCursor::Enter(uint8_t tag, DerCursor& inside) {
  Bytes content;
  if (!ReadContent(tag, content)) return false;
  inside.Assign(content);
  return true;
}

bool DerCursor::ReadObjectIdentifier(VString& out) {
  Bytes content;
  if (!ReadContent(kOid, content)) return false;
  out = VOidToText(content.data(), content.size(), false);
  return true;
}

// The bytes 00 80 come out as 80, and the number 0 as an empty view.
bool DerCursor::ReadUnsignedIntegerBytes(Bytes& out) {
  if (!ReadIntegerBytes(out)) return false;
  while (!out.empty() && out[0] == 0) out = out.subspan(1);
  return true;
}

static bool DecodeUtf32(DerCursor::Bytes content, VUnicodeString& out) {
  if (content.size() % 4 != 0) return false;
  out.Empty();
  for (size_t i = 0; i < content.size(); i += 4) {
    // Highest byte first: 00 00 00 41 gives U+0041.
    const uint32_t character =
        uint32_t{content[i]} << 24 | content[i + 1] << 16 | content[i + 2] << 8 | content[i + 3];
    if (character > kLastCodePoint) return false;
    out.Append(static_cast<wchar_t>(character));
  }
  return true;
}

bool DerCursor::ReadString(VUnicodeString& out) {
  constexpr uint8_t kUtf8 = 0x0C, kPrintable = 0x13, kIa5 = 0x16, kUniversal = 0x1C;
  return Read([&](const Element& element) {
    const Bytes content = element.content;
    if (element.tag == kUniversal) return DecodeUtf32(content, out);
    if (element.tag != kUtf8 && element.tag != kPrintable && element.tag != kIa5) return false;
    return VUTF8ToUnicodeStrict(reinterpret_cast<const char*>(content.data()), content.size(), out);
  });
}

bool DerCursor::ReadTime(int64_t& out) {
  constexpr uint8_t kUtcTime = 0x17, kGeneralizedTime = 0x18;
  return Read([&](const Element& element) {
    if (element.tag != kUtcTime && element.tag != kGeneralizedTime) return false;
    // The formats differ in the year alone: two digits against four.
    const wchar_t* format = element.tag == kUtcTime ? L"%y%m%d%H%M%SZ" : L"%Y%m%d%H%M%SZ";
    const std::wstring text(element.content.begin(), element.content.end());
    VSystemTime time;
    VReportMessageParams error;
    if (!VParseTime(format, text.c_str(), &time, error)) return false;
    tm parts = VSystemTimeToTm(time);
    // timegm takes the parts as UTC, where mktime would apply the local time zone.
    out = timegm(&parts);
    return true;
  });
}

bool DerCursor::Skip(size_t bytes) {
  if (bytes > rest_.size()) return false;
  rest_ = rest_.subspan(bytes);
  return true;
}

}  // namespace SSH2
