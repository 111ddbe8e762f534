/*
 * Turns a template into a file name in three passes: environment variables, then a leading tilde,
 * then the percent codes. Each pass reads the result of the one before, so a variable's value may
 * itself bring in a tilde or codes. The first two leave what they can't resolve as it stands; the
 * last one keeps it or gives up with an empty result, depending on the lenient flag.
 */
#include "Library/VUtils/system/FileNameTemplate.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/Encoding.h"

// The name is empty for "%%", which is thus left for the code pass. A variable that is set but
// empty counts as found and expands to nothing.
static std::optional<VUnicodeString> GetVariable(std::wstring_view name) {
  std::string native;
  if (name.empty() || !VFileNameToNative(name, native)) return {};
  const char* value = getenv(native.c_str());
  if (!value) return {};
  return VFileNameFromNative(value);
}

VUnicodeString VExpandEnvironmentStrings(std::wstring_view text) {
  VUnicodeString out;
  while (!text.empty()) {
    if (text[0] == L'%') {
      const size_t end = text.find(L'%', 1);
      if (end != text.npos) {
        if (const auto value = GetVariable(text.substr(1, end - 1))) {
          out += *value;
          text.remove_prefix(end + 1);
          continue;
        }
      }
    }
    // The search starts at 1 so that a "%" that opened no known variable is copied and the loop
    // moves on. Its partner may still open the next name: in "%A%B%" with A unset, "%A" is copied
    // and "%B%" is looked up.
    const size_t plain = std::min(text.find(L'%', 1), text.size());
    out.Append(text.substr(0, plain));
    text.remove_prefix(plain);
  }
  return out;
}

static VUnicodeString ExpandHome(const VUnicodeString& text) {
  const std::wstring_view path = text;
  if (!path.starts_with(L'~')) return text;
  const size_t slash = std::min(path.find(L'/'), path.size());
  // For "~ann/logs" the slash is at 4 and the user is "ann"; for "~" alone it is taken as 1, which
  // gives an empty name and so the current user.
  const VUnicodeString user(path.substr(1, slash - 1));
  VUnicodeString home;
  const bool isFound = user.IsEmpty() ? VGetCurrentUserHomeDirectory(home)
                                      : VGetUserHomeDirectory(user.c_str(), home);
  if (!isFound) return text;
  return slash == path.size() ? home : VCombinePath(home, path.substr(slash));
}

static std::wstring ToDigits(unsigned value, size_t width) {
  const std::wstring digits = std::to_wstring(value);
  // The minimum keeps the unsigned difference from wrapping: 7 in three digits gives "007", while
  // a number wider than asked for stays whole.
  return std::wstring(width - std::min(width, digits.size()), L'0') + digits;
}

// What "%" and the code stand for; nothing when that isn't known.
static std::optional<std::wstring> ExpandCode(wchar_t code, const VSystemTime& when,
                                              const FileNameTemplateValues& values) {
  const std::wstring_view namePath = values.namePath ? values.namePath : L"";
  const std::wstring_view folderPath = values.folderPath ? values.folderPath : L"";
  switch (code) {
    case L'Y':
      return ToDigits(when.year, 4);
    case L'y':
      return ToDigits(when.year % 100, 2);
    case L'M':
      return ToDigits(when.month, 2);
    case L'D':
      return ToDigits(when.day, 2);
    case L'h':
      return ToDigits(when.hour, 2);
    case L'm':
      return ToDigits(when.minute, 2);
    case L's':
      return ToDigits(when.second, 2);
    case L't':
      return ToDigits(when.milliseconds, 3);
    case L'e':
      if (values.lenient) return L"\n";
      break;
    case L'P':
      if (values.number) return std::to_wstring(values.number);
      // Without a slash, npos + 1 wraps to 0 and the whole text is the name.
      if (!namePath.empty()) return std::wstring(namePath.substr(namePath.rfind(L'/') + 1));
      break;
    case L'F':
      // Here the same wrap gives an empty folder: "/a/b" yields "/a/", but "b" yields nothing.
      // That still counts as known.
      return std::wstring(folderPath.substr(0, folderPath.rfind(L'/') + 1));
    case L'S':
      if (values.sText) return values.sText;
      break;
    case L'H':
      if (values.hText) return std::wstring(VReplaceCharacters(values.hText, L":").c_str());
      break;
    case L'C':
      return values.cText ? values.cText : L"";
    case L'%':
      return L"%";
  }
  return {};
}

VUnicodeString ExpandFileNameTemplate(const VUnicodeString& text,
                                      const FileNameTemplateValues& values,
                                      IReportMessageParams* error) {
  // Read once, so that all codes in one name show the same moment.
  const VSystemTime when = values.when ? *values.when : VGetSystemTime();
  const VUnicodeString path = ExpandHome(VExpandEnvironmentStrings(text));
  VUnicodeString out;
  for (std::wstring_view rest = path; !rest.empty();) {
    const size_t plain = std::min(rest.find(L'%'), rest.size());
    out.Append(rest.substr(0, plain));
    rest.remove_prefix(plain);
    if (rest.empty()) break;

    // A "%" at the very end has no code; `written` then holds one character instead of two, which
    // selects the message below.
    const auto value = rest.size() > 1 ? ExpandCode(rest[1], when, values) : std::nullopt;
    const std::wstring_view written = rest.substr(0, 2);
    if (value) {
      // The value isn't scanned again, so a "%" in it, or one that came from "%%", stays literal.
      out.Append(std::wstring_view(*value));
    } else {
      if (error && written.size() == 1) error->Reset(msg::UnmatchedPercent);
      if (error && written.size() == 2) {
        // An environment variable that isn't set is shown whole.
        const size_t end = rest.find(L'%', 1);
        error->Reset(msg::TemplateVariableNotValid);
        error->AddInsert(
            VUnicodeString(end == rest.npos ? written : rest.substr(0, end + 1)).c_str());
      }
      // The error is filled in lenient mode too, so it doesn't by itself mean that the result is
      // empty.
      if (!values.lenient) return {};
      out.Append(written);
    }
    rest.remove_prefix(written.size());
  }
  return out;
}

bool MatchesFileNameTemplate(const VUnicodeString& text, const wchar_t* name,
                             FileNameTemplateValues values) {
  // A template that can't be expanded gives an empty text and so matches no name but an empty one.
  values.lenient = false;
  return ExpandFileNameTemplate(text, values).CompareNoCase(name) == 0;
}
