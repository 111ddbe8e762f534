#include "server/tervoxd/scp/ScpCommandLine.h"

#include <algorithm>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Wildcard.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/SystemPath.h"

static bool IsBlank(wchar_t ch) {
  return ch == L' ' || ch == L'\t';
}

// No shell expands «~» here. It stands for the folder where relative paths begin.
static std::wstring ExpandHome(const std::wstring& word) {
  return word == L"~" || word.starts_with(L"~/") ? L"." + word.substr(1) : word;
}

// Whether the text begins with a backslash that, as in a shell, makes the next character an
// ordinary one. `quote` is the open quote, or 0.
static bool IsEscape(std::wstring_view text, wchar_t quote) {
  if (text[0] != L'\\' || text.size() == 1 || quote == L'\'') return false;
  return quote == 0 || std::wstring_view(L"\"\\$`").find(text[1]) != text.npos;
}

// Takes the next word as a shell would: characters in quotes or behind a backslash are ordinary
// ones. Where they would have a meaning in a pattern, they get a backslash for VMatchWildcard.
static std::wstring TakeWord(std::wstring_view& text) {
  const bool isPlainTilde = text[0] == L'~';
  std::wstring word;
  wchar_t quote = 0;  // the open one
  for (; !text.empty() && (quote != 0 || !IsBlank(text[0])); text.remove_prefix(1)) {
    const wchar_t ch = text[0];
    if (quote != 0 ? ch == quote : ch == L'"' || ch == L'\'') {
      quote = quote != 0 ? 0 : ch;
      continue;
    }
    const bool isEscaped = IsEscape(text, quote);
    if (isEscaped) text.remove_prefix(1);
    const bool isPlain = isEscaped || quote != 0 || ch == L'\\';
    if (isPlain && std::wstring_view(L"*?[\\").find(text[0]) != text.npos) word += L'\\';
    word += text[0];
  }
  return isPlainTilde ? ExpandHome(word) : word;
}

static ScpPath MakePath(const std::wstring& word) {
  if (word.empty()) return {".", {}};
  const VUnicodeString path = PathToText(PathFromUserLocale(VUnicodeToUTF8(word)));
  VUnicodeString name;
  VSplitPath(path, name);
  const bool isPattern = VFindWildcardChar(name) != std::wstring_view::npos;
  return {VUnicodeToUTF8(VRemoveWildcardEscapes(path)), isPattern ? name : VUnicodeString()};
}

// Several blanks count as one. Only quotes make an empty word.
static std::vector<std::wstring> SplitWords(std::wstring_view text) {
  std::vector<std::wstring> words;
  for (;;) {
    while (!text.empty() && IsBlank(text[0])) text.remove_prefix(1);
    if (text.empty()) return words;
    words.push_back(TakeWord(text));
  }
}

std::optional<ScpCommandLine> ScpCommandLine::Parse(const VUnicodeString& text) {
  const std::vector<std::wstring> words = SplitWords(text);
  ScpCommandLine command;
  bool hasDirection = false, takesOptions = true;
  const auto takeOption = [&](wchar_t letter) {
    if (letter == L't' || letter == L'f') {
      hasDirection = true;
      command.isUpload = letter == L't';
    }
    command.needsDirectory |= letter == L'd';
    command.isRecursive |= letter == L'r';
    command.preserves |= letter == L'p';
    return std::wstring_view(L"tfdrpvq").find(letter) != std::wstring_view::npos;
  };
  for (size_t i = 1; i < words.size(); ++i) {
    const std::wstring& word = words[i];
    if (!takesOptions || !word.starts_with(L'-')) {
      command.paths.push_back(MakePath(word));
    } else if (word == L"--") {
      takesOptions = false;
    } else if (word.starts_with(L"-l")) {  // a speed limit, which the client applies itself
      if (word.size() == 2) ++i;
    } else if (word.size() == 1 || !std::all_of(word.begin() + 1, word.end(), takeOption)) {
      return {};
    }
  }
  const size_t count = command.paths.size();
  if (!hasDirection || count == 0 || (command.isUpload && count > 1)) return {};
  return command;
}
