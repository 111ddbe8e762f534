#include "config/profile/IniValues.h"

#include <algorithm>
#include <cwctype>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/FormatText.h"
#include "Library/VUtils/text/Hex.h"

static constexpr size_t kBytesPerLine = 32;

// The value of this name stands for an object of the running process, so it is never written.
static constexpr wchar_t kProcessValue[] = L"Proxy ObjectID";

static bool IsStorableText(std::wstring_view text) {
  VString utf8;
  return text.find_first_of(L"\r\n") == text.npos && VTryUnicodeToUTF8(text, utf8);
}

bool IsIniStorable(const VUnicodeString& name, const IniValue& value) {
  if (name.IsEmpty() || name.find(L'"') != VUnicodeString::npos || !IsStorableText(name))
    return false;
  if (const auto* text = std::get_if<VUnicodeString>(&value)) return IsStorableText(*text);
  if (const auto* list = std::get_if<VStringArray>(&value)) {
    return std::all_of(list->begin(), list->end(), IsStorableText);
  }
  return true;
}

// ---- Writing ----

namespace {

struct EntryWriter {
  VUnicodeString& out;
  const VUnicodeString& name;

  void operator()(uint32_t number) { WriteHeader('D', number); }
  void operator()(const VUnicodeString& text) {
    WriteHeader('S');
    out += text;
    out += L'\n';
  }
  void operator()(const std::vector<uint8_t>& bytes) {
    WriteHeader('B', bytes.size());
    for (size_t i = 0; i < bytes.size(); ++i) {
      out.Append(VFormatText(0, L" %1!02x!", bytes[i]));
      if ((i + 1) % kBytesPerLine == 0 || i + 1 == bytes.size()) out += L'\n';
    }
  }
  void operator()(const VStringArray& list) {
    WriteHeader('Z', list.GetCount());
    for (const VUnicodeString& item : list) {
      out += L' ';
      out += item;
      out += L'\n';
    }
  }

 private:
  void WriteHeader(char type) {
    out += type;
    out += L":\"";
    out += name;
    out += L"\"=";
  }
  void WriteHeader(char type, size_t number) {
    WriteHeader(type);
    out.Append(VFormatText(0, L"%1!08x!\n", number));
  }
};

}  // namespace

VUnicodeString FormatIniValues(const IniValues& values) {
  VUnicodeString text;
  for (const auto& [name, value] : values) {
    if (name != kProcessValue) std::visit(EntryWriter{text, name}, value);
  }
  return text;
}

// ---- Reading ----

namespace {

class EntryReader {
 public:
  explicit EntryReader(VTextFile& file) : file_(file) {}

  bool ReadLine() {
    if (!file_.ReadLine(line_)) return false;
    ++lineNumber_;
    return true;
  }
  uint32_t GetLineNumber() const { return lineNumber_; }
  bool IsBlank() const { return line_.IsEmpty(); }

  // The entry that begins on the present line.
  bool ReadEntry(VUnicodeString& name, IniValue& value) {
    const std::wstring_view line = line_;
    if (line.size() < 5 || line.substr(1, 2) != L":\"") return false;
    const size_t quote = line.find(L'"', 3);
    if (quote == line.npos || line.substr(quote + 1, 1) != L"=") return false;
    name = VUnicodeString(line.substr(3, quote - 3));
    const std::wstring_view payload = line.substr(quote + 2);
    if (line[0] == L'S') {
      value = VUnicodeString(payload);
      return true;
    }
    uint8_t bytes[4];
    if (payload.size() != 8 || !VHexToBytes(payload, bytes)) return false;
    const uint32_t number = uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    switch (line[0]) {
      case L'D':
        value = number;
        return true;
      case L'B':
        return ReadBytes(number, value.emplace<std::vector<uint8_t>>());
      case L'Z':
        return ReadItems(number, value.emplace<VStringArray>());
      default:
        return false;
    }
  }

 private:
  // The counts may be wrong, so no memory is reserved for them.
  bool ReadBytes(uint32_t count, std::vector<uint8_t>& bytes) {
    while (bytes.size() < count) {
      if (!ReadLine()) return false;
      const size_t before = bytes.size();
      const std::wstring_view line = line_;
      for (size_t at = 0; at < line.size(); ++at) {
        if (iswspace(static_cast<wint_t>(line[at]))) continue;
        uint8_t byte;
        if (bytes.size() == count || !VHexToBytes(line.substr(at++, 2), &byte)) return false;
        bytes.push_back(byte);
      }
      if (bytes.size() == before) return false;
    }
    return true;
  }

  bool ReadItems(uint32_t count, VStringArray& items) {
    while (items.GetCount() < count) {
      if (!ReadLine() || line_[0] != L' ') return false;
      items.Add(line_.Mid(1));
    }
    return true;
  }

  VTextFile& file_;
  VUnicodeString line_;
  uint32_t lineNumber_ = 0;
};

}  // namespace

uint32_t ReadIniValues(VTextFile& file, IniValues& out) {
  EntryReader reader(file);
  uint32_t blankLine = 0;
  while (reader.ReadLine()) {
    if (reader.IsBlank()) {
      if (blankLine == 0) blankLine = reader.GetLineNumber();
      continue;
    }
    if (blankLine != 0) return blankLine;
    VUnicodeString name;
    IniValue value;
    if (!reader.ReadEntry(name, value)) return reader.GetLineNumber();
    if (!name.IsEmpty()) out[name] = std::move(value);
  }
  const bool isEnd = VGetLastError() == static_cast<int>(msg::EndOfFile);
  return isEnd ? 0 : reader.GetLineNumber() + 1;
}
