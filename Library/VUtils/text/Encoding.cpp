#include "Library/VUtils/text/Encoding.h"

#include <langinfo.h>

#include <climits>
#include <clocale>
#include <cstring>
#include <cwchar>
#include <stdexcept>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"

bool UseProgramLocale() {
  const bool adopted = setlocale(LC_CTYPE, "") != nullptr;
  const std::string_view encoding = nl_langinfo(CODESET);
  // Only the encoding counts. In Turkish, «i» and «I» are different letters, and so would be names
  // in rules.
  const bool isUtf8 = !adopted || encoding == kNoEncoding || encoding == "UTF-8";
  if (isUtf8) setlocale(LC_CTYPE, "C.UTF-8");
  return adopted;
}

// Most text is ASCII, which every encoding here writes alike: one byte for each character.
static bool IsAscii(std::wstring_view text) {
  uint32_t bits = 0;
  for (const wchar_t ch : text) bits |= static_cast<uint32_t>(ch);
  return bits < 0x80;
}

// ---- The locale's encoding ----

// Bytes of the first character; 0 when none is whole and legal there. ASCII, NUL included, stands
// for itself in every locale.
static size_t DecodeLocaleChar(wchar_t* out, const char* text, size_t length) {
  if (static_cast<uint8_t>(*text) < 0x80) {
    *out = *text;
    return 1;
  }
  mbstate_t state{};
  const size_t used = mbrtowc(out, text, length, &state);  // failures are values above any length
  return used <= length && static_cast<uint32_t>(*out) <= kLastCodePoint ? used : 0;
}

// Bytes written; 0 for a character that the locale lacks.
static size_t EncodeLocaleChar(char (&out)[MB_LEN_MAX], wchar_t ch) {
  if (static_cast<uint32_t>(ch) < 0x80) {
    out[0] = static_cast<char>(ch);
    return 1;
  }
  mbstate_t state{};
  const size_t used = wcrtomb(out, ch, &state);
  return used <= MB_LEN_MAX ? used : 0;
}

// The same with '?' for such a character.
static size_t EncodeLocaleCharOrMark(char (&out)[MB_LEN_MAX], wchar_t ch) {
  const size_t used = EncodeLocaleChar(out, ch);
  if (used > 0) return used;
  out[0] = '?';
  return 1;
}

size_t VCountFromLocale(const char* text, size_t length) {
  size_t count = 0;
  wchar_t ch;
  for (size_t pos = 0; pos < length; ++count) {
    const size_t used = DecodeLocaleChar(&ch, text + pos, length - pos);
    if (used == 0) return 0;
    pos += used;
  }
  return count;
}

size_t VConvertFromLocale(wchar_t* out, size_t outCount, const char* text, size_t length) {
  size_t count = 0;
  for (size_t pos = 0; pos < length; ++count) {
    wchar_t ch;
    const size_t used = count < outCount ? DecodeLocaleChar(&ch, text + pos, length - pos) : 0;
    if (used == 0) throw std::overflow_error("VConvertFromLocale");
    out[count] = ch;
    pos += used;
  }
  return count;
}

size_t VCountToLocale(const wchar_t* text, size_t count) {
  size_t bytes = 0;
  char encoded[MB_LEN_MAX];
  for (size_t i = 0; i < count; ++i) bytes += EncodeLocaleCharOrMark(encoded, text[i]);
  return bytes;
}

size_t VConvertToLocale(char* out, size_t outSize, const wchar_t* text, size_t count) {
  size_t written = 0;
  char encoded[MB_LEN_MAX];
  for (size_t i = 0; i < count; ++i) {
    const size_t used = EncodeLocaleCharOrMark(encoded, text[i]);
    if (used > outSize - written) throw std::overflow_error("VConvertToLocale");
    memcpy(out + written, encoded, used);
    written += used;
  }
  return written;
}

std::wstring VLocaleToUnicode(std::string_view text) {
  std::wstring wide(VCountFromLocale(text.data(), text.size()), 0);
  VConvertFromLocale(wide.data(), wide.size(), text.data(), text.size());
  return wide;
}

std::string VWideToLocale(std::wstring_view text) {
  if (IsAscii(text)) return {text.begin(), text.end()};
  std::string narrow(VCountToLocale(text.data(), text.size()), 0);
  VConvertToLocale(narrow.data(), narrow.size(), text.data(), text.size());
  return narrow;
}

std::string VUnicodeToLocale(const wchar_t* text) {
  return text ? VWideToLocale(text) : std::string();
}

std::string VUnicodeToLocale(const wchar_t* text, size_t count) {
  return text ? VWideToLocale({text, wcsnlen(text, count)}) : std::string();
}

std::wstring VLocaleToWString(const char* text) {
  return VLocaleToWString(text, text ? strlen(text) : 0);
}

std::wstring VLocaleToWString(const char* text, size_t length) {
  return VUnicodeString(text, length).c_str();
}

// ---- File names ----

static constexpr wchar_t kByteEscape = 0xDC00;

VUnicodeString VFileNameFromNative(std::string_view native) {
  VUnicodeString name;
  wchar_t* out = name.GetBuffer(native.size());
  size_t count = 0;
  for (size_t pos = 0; pos < native.size(); ++count) {
    const char* at = native.data() + pos;
    size_t used = DecodeLocaleChar(&out[count], at, native.size() - pos);
    // In some encodings several byte sequences mean one character. Only the one that
    // EncodeLocaleChar writes leads back to the file.
    char encoded[MB_LEN_MAX];
    if (used == 0 || EncodeLocaleChar(encoded, out[count]) != used || memcmp(encoded, at, used)) {
      out[count] = kByteEscape + static_cast<uint8_t>(*at);
      used = 1;
    }
    pos += used;
  }
  name.SetLength(count);
  return name;
}

static bool IsEscapedByte(wchar_t ch) {
  return ch >= kByteEscape + 0x80 && ch <= kByteEscape + 0xFF;
}

bool VFileNameToNative(std::wstring_view name, std::string& native) {
  std::string bytes;
  bytes.reserve(name.size());
  for (const wchar_t ch : name) {
    char encoded[MB_LEN_MAX] = {static_cast<char>(ch)};
    bytes.append(encoded, IsEscapedByte(ch) ? 1 : EncodeLocaleChar(encoded, ch));
  }
  // The comparison finds characters that can't be encoded, and escapes that together make a
  // character. The system would end the name at a NUL.
  if (name.find(L'\0') != name.npos || VFileNameFromNative(bytes).Compare(name) != 0) {
    VSetLastError(msg::NoUnicodeMapping);
    return false;
  }
  native = std::move(bytes);
  return true;
}

// Makes this thread's locale C.UTF-8.
class Utf8Scope {
 public:
  Utf8Scope() : previous_(uselocale(GetLocale())) {}
  ~Utf8Scope() { uselocale(previous_); }
  Utf8Scope(const Utf8Scope&) = delete;
  Utf8Scope& operator=(const Utf8Scope&) = delete;

 private:
  static locale_t GetLocale() {
    static const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return utf8;
  }

  const locale_t previous_;
};

VUnicodeString VFileNameFromPeer(std::string_view bytes) {
  const Utf8Scope scope;
  return VFileNameFromNative(bytes);
}

bool VFileNameToPeer(std::wstring_view name, std::string& bytes) {
  const Utf8Scope scope;
  return VFileNameToNative(name, bytes);
}

// ---- UTF-8 ----

static constexpr size_t kIllegal = SIZE_MAX;

// Bytes of the first character, 0 when the data ends inside it, or kIllegal.
static size_t DecodeChar(uint32_t* out, const unsigned char* data, size_t length) {
  if (length == 0) return 0;
  const unsigned char first = data[0];
  if (first < 0xC0) {  // a lone continuation byte counts as the character of its value
    *out = first;
    return 1;
  }
  const size_t needed = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  if (length < needed) return 0;
  if (first >= 0xF8) return kIllegal;
  uint32_t value = first & (0x7F >> needed);
  for (size_t i = 1; i < needed; ++i) {
    if ((data[i] & 0xC0) != 0x80) return kIllegal;
    value = value << 6 | (data[i] & 0x3F);
  }
  if (value > kLastCodePoint) return kIllegal;
  *out = value;
  return needed;
}

// The whole, legal characters at the start of a text.
struct DecodedPrefix {
  size_t characters = 0;
  size_t bytes = 0;
  bool illegalNext = false;
};

// Only counts them when `out` is null.
static DecodedPrefix DecodePrefix(wchar_t* out, size_t outMax, const char* data, size_t length) {
  const auto* bytes = reinterpret_cast<const unsigned char*>(data);
  DecodedPrefix prefix;
  while (prefix.characters < outMax && prefix.bytes < length) {
    uint32_t ch;
    const size_t used = DecodeChar(&ch, bytes + prefix.bytes, length - prefix.bytes);
    prefix.illegalNext = used == kIllegal;
    if (used == 0 || prefix.illegalNext) break;
    if (out) out[prefix.characters] = static_cast<wchar_t>(ch);
    ++prefix.characters;
    prefix.bytes += used;
  }
  return prefix;
}

size_t VDecodeUTF8Char(uint32_t* out, const unsigned char* data, size_t length) {
  const size_t used = DecodeChar(out, data, length);
  if (used == kIllegal) throw IllegalSequence();
  return used;
}

void VDecodeUTF8(wchar_t* out, size_t outMax, size_t* outCount, const char* data, size_t length,
                 size_t* consumed) {
  const DecodedPrefix prefix = outMax == 0 ? DecodePrefix(nullptr, SIZE_MAX, data, length)
                                           : DecodePrefix(out, outMax, data, length);
  *outCount = prefix.characters;
  if (consumed) *consumed = prefix.bytes;
  if (prefix.illegalNext) throw IllegalSequence();
  if (prefix.bytes != length) throw std::overflow_error("VDecodeUTF8");
}

// Replaces `out`, which keeps its mode.
static DecodedPrefix AssignUTF8(VUnicodeString& out, const char* data, size_t length) {
  const DecodedPrefix prefix = DecodePrefix(nullptr, SIZE_MAX, data, length);
  DecodePrefix(out.GetBuffer(prefix.characters), prefix.characters, data, prefix.bytes);
  out.SetLength(prefix.characters);
  return prefix;
}

void VUTF8ToUnicode(VUnicodeString& out, const char* data, size_t length, size_t* consumed) {
  const DecodedPrefix prefix = AssignUTF8(out, data, length);
  if (consumed) *consumed = prefix.bytes;
}

bool VUTF8ToUnicodeStrict(const char* data, size_t length, VUnicodeString& out) {
  if (DecodePrefix(nullptr, SIZE_MAX, data, length).bytes != length) return false;
  AssignUTF8(out, data, length);
  return true;
}

uint32_t DecodeUtf8Text(VUnicodeString& out, const unsigned char* data, size_t length,
                        size_t* consumed) {
  const DecodedPrefix prefix = AssignUTF8(out, reinterpret_cast<const char*>(data), length);
  if (consumed) *consumed = prefix.bytes;
  if (prefix.bytes == length) return 0;
  if (prefix.characters > 0) return msg::DataAreaTooSmall;
  return prefix.illegalNext ? msg::NoUnicodeMapping : 0;
}

bool VUTF8ToWString(const char* data, size_t length, std::wstring& out, BadUTF8 badBytes) {
  out.clear();
  const auto* bytes = reinterpret_cast<const unsigned char*>(data);
  for (size_t pos = 0; pos < length;) {
    uint32_t ch;
    size_t used = DecodeChar(&ch, bytes + pos, length - pos);
    if (used == 0 || used == kIllegal) {
      if (badBytes == BadUTF8::Refuse) {
        if (used == 0) return true;
        out.clear();
        return false;
      }
      ch = bytes[pos];
      used = 1;
    }
    out += static_cast<wchar_t>(ch);
    pos += used;
  }
  return true;
}

static size_t EncodeChar(char (&out)[4], uint32_t ch) {
  if (ch < 0x80) {
    out[0] = static_cast<char>(ch);
    return 1;
  }
  const size_t size = ch < 0x800 ? 2 : ch < 0x10000 ? 3 : 4;
  for (size_t i = size - 1; i > 0; --i, ch >>= 6) out[i] = static_cast<char>(0x80 | (ch & 0x3F));
  const unsigned marker = 0xF00 >> size;  // as many leading ones as there are bytes
  out[0] = static_cast<char>(marker | (ch & (0x7F >> size)));
  return size;
}

size_t VEncodeUTF8(char* out, size_t outSize, const wchar_t* text, size_t count, size_t* consumed) {
  size_t written = 0;
  size_t pos = 0;
  while (pos < count) {
    uint32_t ch = static_cast<uint32_t>(text[pos]);
    if (ch < 0x80 && (outSize == 0 || written < outSize)) {
      if (outSize > 0) out[written] = static_cast<char>(ch);
      ++written;
      ++pos;
      continue;
    }
    size_t taken = 1;
    if (IsHighSurrogate(ch)) {
      if (pos + 1 == count || !IsLowSurrogate(text[pos + 1])) throw IllegalSequence();
      ch = 0x10000 + ((ch - 0xD800) << 10) + (text[pos + 1] - 0xDC00);
      taken = 2;
    }
    char encoded[4];
    const size_t size = EncodeChar(encoded, ch);
    if (outSize > 0) {
      if (size > outSize - written) break;
      memcpy(out + written, encoded, size);
    }
    written += size;
    pos += taken;
  }
  if (consumed) *consumed = pos;
  return written;
}

void VReplaceLoneHighSurrogates(VUnicodeString& text) {
  for (size_t i = 0; i < text.length(); ++i) {
    if (IsHighSurrogate(text[i]) && !IsLowSurrogate(text[i + 1])) text.SetAt(i, L'\xFFFD');
  }
}

size_t VEncodeUTF8String(char* out, size_t outSize, const wchar_t* text, size_t* consumed) {
  try {
    return VEncodeUTF8(out, outSize, text, wcslen(text), consumed);
  } catch (const IllegalSequence&) {
    return 0;
  }
}

VString VUnicodeToUTF8(std::wstring_view text) {
  VString utf8;
  VTryUnicodeToUTF8(text, utf8);
  return utf8;
}

// Bytes needed; false when the text can't be encoded.
static bool MeasureUTF8(std::wstring_view text, size_t* size) {
  if (IsAscii(text)) {
    *size = text.size();
    return true;
  }
  try {
    *size = VEncodeUTF8(nullptr, 0, text.data(), text.size(), nullptr);
    return true;
  } catch (const IllegalSequence&) {
    return false;
  }
}

bool VTryUnicodeToUTF8(std::wstring_view text, VString& out) {
  size_t size;
  if (!MeasureUTF8(text, &size)) return false;
  VEncodeUTF8(out.GetBuffer(size), size, text.data(), text.size(), nullptr);
  out.SetLength(size);
  return true;
}

bool VTryUnicodeToUTF8(std::wstring_view text, std::string& out) {
  size_t size;
  if (!MeasureUTF8(text, &size)) return false;
  out.resize(size);
  VEncodeUTF8(out.data(), size, text.data(), text.size(), nullptr);
  return true;
}

void VLocaleToUTF8(VString& out, std::string_view text) {
  const VUnicodeString wide(text.data(), text.size(), out.GetMode());
  if (!VTryUnicodeToUTF8(wide, out)) out.Empty();
}
