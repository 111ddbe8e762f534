#include "server/tervoxd/scp/ScpCommandLine.h"

#include <algorithm>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"

// Blanks separate words, however many there are; only quotes make an empty one.
static std::vector<std::wstring> SplitWords(std::wstring_view text) {
  const auto split = [&](bool stripsQuotes) {
    std::vector<std::wstring> fields;
    VTokenizeStdString(text, fields, {L" ", L"\t"}, {L"\"\"", L"''"}, /*skipEmpty=*/false,
                       stripsQuotes);
    return fields;
  };
  const std::vector<std::wstring> written = split(false), meant = split(true);
  std::vector<std::wstring> words;
  for (size_t i = 0; i < meant.size(); ++i) {
    if (i >= written.size() || !written[i].empty()) words.push_back(meant[i]);
  }
  return words;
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
    return std::wstring_view(L"tfdrpv").find(letter) != std::wstring_view::npos;
  };
  for (size_t i = 1; i < words.size(); ++i) {
    const std::wstring& word = words[i];
    if (!takesOptions || !word.starts_with(L'-')) {
      command.paths.push_back(word.empty() ? VString(".") : VUnicodeToUTF8(word));
    } else if (word == L"--") {
      takesOptions = false;
    } else if (word.size() == 1 || !std::all_of(word.begin() + 1, word.end(), takeOption)) {
      return {};
    }
  }
  const size_t count = command.paths.size();
  if (!hasDirection || count == 0 || (command.isUpload && count > 1)) return {};
  return command;
}
