#include "Library/VUtils/net/InternationalHostName.h"

#include <netdb.h>

#include <algorithm>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Punycode.h"

static bool IsAscii(wchar_t c) {
  return static_cast<uint32_t>(c) < 0x80;
}

static bool IsLabel(std::wstring_view label) {
  const auto isAllowed = [](wchar_t c) {
    return !IsAscii(c) || c == L'-' || (c >= L'0' && c <= L'9') || (c >= L'A' && c <= L'Z') ||
           (c >= L'a' && c <= L'z');
  };
  return !label.empty() && label.front() != L'-' && label.back() != L'-' &&
         std::all_of(label.begin(), label.end(), isAllowed);
}

// Converts label by label; false when one fails, there is none, or no host name is that long.
template <class From, class To, class Convert>
static bool ConvertLabels(std::basic_string_view<From> name, VBasicString<To>& out,
                          Convert convert) {
  if (name.size() >= NI_MAXHOST) return false;
  VBasicString<To> result;
  for (size_t start = 0; start < name.size();) {
    const size_t end = std::min(name.find(From('.'), start), name.size());
    VBasicString<To> label;
    if (!convert(name.substr(start, end - start), label)) return false;
    if (start > 0) result += To('.');
    result += label;
    start = end + 1;
  }
  if (result.IsEmpty()) return false;
  out = result;
  return true;
}

static bool DecodeLabel(std::string_view label, VUnicodeString& out) {
  const bool isEncoded = label.size() > 4 && (label[0] | 0x20) == 'x' && (label[1] | 0x20) == 'n' &&
                         label.substr(2, 2) == "--";
  std::wstring decoded;
  const bool ok = isEncoded ? VPunycodeDecode(label.substr(4), decoded)
                            : VUTF8ToWString(label.data(), label.size(), decoded);
  if (!ok || !IsLabel(decoded)) return false;
  out = VUnicodeString(decoded);
  return true;
}

bool EncodeIdnLabel(std::wstring_view label, VString& out) {
  if (!IsLabel(label)) return false;
  if (std::all_of(label.begin(), label.end(), IsAscii)) return VTryUnicodeToUTF8(label, out);

  std::string encoded;
  if (!VPunycodeEncode(label, encoded)) return false;
  out = VString("xn--" + encoded);
  return true;
}

bool EncodeIdnHostName(std::wstring_view name, VString& out) {
  return ConvertLabels(name, out, EncodeIdnLabel);
}

bool DecodeIdnHostName(std::string_view name, VUnicodeString& out) {
  return ConvertLabels(name, out, DecodeLabel);
}

bool HostNameToAscii(const wchar_t* name, VString& out) {
  if (EncodeIdnHostName(name, out)) return true;
  out = VString(name);
  return false;
}

bool HostNameFromAscii(const char* name, VUnicodeString& out) {
  if (DecodeIdnHostName(name, out)) return true;
  out = VUnicodeString(name);
  return false;
}
