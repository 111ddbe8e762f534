#include "Library/VUtils/system/VTextFile.h"

#include <cstring>
#include <cwchar>

#include "Library/VUtils/text/Encoding.h"

namespace {

struct Mark {
  TextEncoding encoding;
  std::string_view bytes;
};
constexpr Mark kMarks[] = {
    {TextEncoding::UTF8, "\xEF\xBB\xBF"},
    {TextEncoding::UTF16LittleEndian, "\xFF\xFE"},
    {TextEncoding::UTF16BigEndian, "\xFE\xFF"},
};

constexpr const char* kLineEnds[] = {"\n", "\r", "\n", "\r\n"};  // by LineEnd

// Each answers how many bytes the first character takes; `length` is not 0.

size_t DecodeLocale(const unsigned char* bytes, size_t length, wchar_t& character) {
  const bool isAscii = bytes[0] < 0x80;  // the same in every locale
  mbstate_t state = {};
  const size_t used =
      isAscii ? 0 : mbrtowc(&character, reinterpret_cast<const char*>(bytes), length, &state);
  if (used != 0 && used <= length) return used;
  character = bytes[0];
  return 1;
}

size_t DecodeUTF8(const unsigned char* bytes, size_t length, wchar_t& character) {
  uint32_t value = bytes[0];
  size_t used = 0;
  try {
    used = VDecodeUTF8Char(&value, bytes, length);
  } catch (const IllegalSequence&) {
  }
  character = static_cast<wchar_t>(used ? value : bytes[0]);
  return used ? used : 1;
}

size_t DecodeUTF16(const unsigned char* bytes, size_t length, bool littleEndian,
                   wchar_t& character) {
  const auto unit = [&](size_t at) -> uint32_t {
    return littleEndian ? bytes[at] | bytes[at + 1] << 8 : bytes[at] << 8 | bytes[at + 1];
  };
  if (length < 2) {
    character = bytes[0];
    return 1;
  }
  const uint32_t first = unit(0);
  if (IsHighSurrogate(first) && length >= 4 && IsLowSurrogate(unit(2))) {
    character = static_cast<wchar_t>(0x10000 + ((first - 0xD800) << 10) + (unit(2) - 0xDC00));
    return 4;
  }
  character = static_cast<wchar_t>(first);
  return 2;
}

std::string EncodeUTF16(std::wstring_view text, bool littleEndian) {
  std::string bytes;
  bytes.reserve(text.size() * 2);
  const auto append = [&](uint32_t unit) {
    const char low = static_cast<char>(unit), high = static_cast<char>(unit >> 8);
    bytes += littleEndian ? low : high;
    bytes += littleEndian ? high : low;
  };
  for (const wchar_t ch : text) {
    const auto value = static_cast<uint32_t>(ch);
    if (value > 0xFFFF) {
      append(0xD800 + ((value - 0x10000) >> 10));
      append(0xDC00 + ((value - 0x10000) & 0x3FF));
    } else {
      append(value);
    }
  }
  return bytes;
}

}  // namespace

bool VTextFile::Open(const char* nativePath, uint32_t access, FileDisposition disposition) {
  if (!VFile::Open(nativePath, access, disposition)) return false;
  const int outcome = VGetLastError();
  ResetText(0);
  const bool wasThere = disposition == FileDisposition::OpenExisting ||
                        (disposition == FileDisposition::OpenAlways && outcome == EEXIST);
  if (!wasThere) {
    if (WriteMark()) return true;
    const int error = VGetLastError();
    Close();
    VSetLastError(error);
    return false;
  }
  encoding_ = TextEncoding::Detect;
  FillBuffer();
  VSetLastError(outcome);
  return true;
}

bool VTextFile::Truncate() {
  if (!VFile::Truncate()) return false;
  ResetText(0);
  return WriteMark();
}

bool VTextFile::Seek(int64_t offset, int whence) {
  if (!VFile::Seek(offset, whence)) return false;
  ResetText(static_cast<uint64_t>(Tell()));
  return true;
}

void VTextFile::ResetText(uint64_t offset) {
  base_ = offset;
  fill_ = position_ = 0;
}

bool VTextFile::WriteMark() {
  if (encoding_ == TextEncoding::Detect) encoding_ = TextEncoding::UTF16LittleEndian;
  for (const Mark& mark : kMarks) {
    if (mark.encoding == encoding_) return WriteBytes(mark.bytes);
  }
  return true;
}

void VTextFile::TakeMark() {
  const std::string_view start(reinterpret_cast<const char*>(buffer_), fill_);
  for (const Mark& mark : kMarks) {
    if (!start.starts_with(mark.bytes)) continue;
    encoding_ = mark.encoding;
    position_ = mark.bytes.size();
    return;
  }
  if (encoding_ == TextEncoding::Detect) encoding_ = TextEncoding::Locale;
}

// Makes a whole character available, or what is left of the file; false when nothing is.
bool VTextFile::FillBuffer() {
  if (fill_ - position_ >= kLongestCharacter) return true;
  base_ += position_;
  fill_ -= position_;
  memmove(buffer_, buffer_ + position_, fill_);
  position_ = 0;

  const uint64_t offset = base_ + fill_;
  const size_t room = kBufferSize - fill_;
  if (regionLocking_ && !LockRegion(offset, room, false)) return false;
  size_t count;
  const bool isRead = ReadAt(buffer_ + fill_, room, offset, &count);
  if (regionLocking_) UnlockRegion(offset, room);
  if (!isRead) return false;

  fill_ += count;
  if (base_ == 0) TakeMark();
  if (position_ < fill_) return true;
  VSetLastError(msg::EndOfFile);
  return false;
}

size_t VTextFile::DecodeCharacter(wchar_t& character) const {
  const unsigned char* bytes = buffer_ + position_;
  const size_t length = fill_ - position_;
  switch (encoding_) {
    case TextEncoding::UTF8:
      return DecodeUTF8(bytes, length, character);
    case TextEncoding::UTF16LittleEndian:
    case TextEncoding::UTF16BigEndian:
      return DecodeUTF16(bytes, length, encoding_ == TextEncoding::UTF16LittleEndian, character);
    default:
      return DecodeLocale(bytes, length, character);
  }
}

template <class C, class Decode>
bool VTextFile::ReadLineBy(Decode decode, VBasicString<C>& line) {
  std::basic_string<C> text;
  while (FillBuffer()) {
    C character;
    position_ += decode(character);
    if (character != C('\n') && character != C('\r')) {
      text += character;
      continue;
    }
    if (character == C('\r') && FillBuffer()) {
      const size_t used = decode(character);
      if (character == C('\n')) position_ += used;
    }
    line = VBasicString<C>(text);
    return true;
  }
  line = VBasicString<C>(text);
  return !text.empty() && VGetLastError() == static_cast<int>(msg::EndOfFile);
}

bool VTextFile::ReadLine(VUnicodeString& line) {
  return ReadLineBy([this](wchar_t& character) { return DecodeCharacter(character); }, line);
}

bool VTextFile::ReadLine(VString& line) {
  if (encoding_ == TextEncoding::Locale) {
    const auto takeByte = [this](char& byte) {
      byte = static_cast<char>(buffer_[position_]);
      return 1;
    };
    return ReadLineBy(takeByte, line);
  }
  VUnicodeString wide;
  const bool isRead = ReadLine(wide);
  const int error = VGetLastError();
  line = VString(wide);
  VSetLastError(error);
  return isRead;
}

bool VTextFile::Write(const VUnicodeString& text) {
  switch (encoding_) {
    case TextEncoding::Locale:
      return WriteBytes(VWideToLocale(text));
    case TextEncoding::UTF8: {
      VUnicodeString sound = text;
      VReplaceLoneHighSurrogates(sound);
      return WriteBytes(VUnicodeToUTF8(sound));
    }
    case TextEncoding::UTF16LittleEndian:
    case TextEncoding::UTF16BigEndian:
      return WriteBytes(EncodeUTF16(text, encoding_ == TextEncoding::UTF16LittleEndian));
    case TextEncoding::Detect:
      break;
  }
  // The file is closed, or was there and isn't open for reading, so that its encoding isn't known.
  VSetLastError(EBADF);
  return false;
}

bool VTextFile::Write(const VString& text) {
  if (encoding_ == TextEncoding::Locale) return WriteBytes(text);
  std::wstring wide;
  auto bytes = reinterpret_cast<const unsigned char*>(text.c_str());
  for (size_t left = text.length(), used; left; bytes += used, left -= used) {
    wchar_t character;
    used = DecodeLocale(bytes, left, character);
    wide += character;
  }
  return Write(VUnicodeString(wide));
}

const char* VTextFile::GetLineEndText() const {
  return kLineEnds[static_cast<int>(lineEnd_)];
}

bool VTextFile::WriteLine(const VUnicodeString& text) {
  VUnicodeString line = text;
  line.Append(GetLineEndText());
  return Write(line);
}

bool VTextFile::WriteLine(const VString& text) {
  VString line = text;
  line.Append(GetLineEndText());
  return Write(line);
}

bool VTextFile::WriteBytes(std::string_view bytes) {
  if (bytes.empty()) return true;  // a region lock of length 0 would reach to the end of the file
  const uint64_t offset = base_ + position_;
  if (regionLocking_ && !LockRegion(offset, bytes.size(), true)) return false;
  size_t written = 0;
  for (size_t count; written < bytes.size(); written += count) {
    if (!WriteAt(&bytes[written], bytes.size() - written, offset + written, &count)) break;
  }
  const int error = VGetLastError();
  if (regionLocking_) UnlockRegion(offset, bytes.size());
  VSetLastError(error);
  if (written < bytes.size()) return false;
  ResetText(offset + written);
  return true;
}
