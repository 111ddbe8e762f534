#include "server/tervoxd/scp/ScpCommandLine.h"

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"

std::optional<ScpCommandLine> ScpCommandLine::Parse(const VUnicodeString& text) {
  // Every blank ends a word, also an empty one: that is a path like others.
  std::vector<std::wstring> words;
  VTokenizeStdString(std::wstring_view(text), words, {L" ", L"\t"}, {L"\"\"", L"''"},
                     /*skipEmpty=*/false, /*stripQuotes=*/true);

  ScpCommandLine command;
  bool hasDirection = false, takesOptions = true;
  for (size_t i = 1; i < words.size(); ++i) {
    const std::wstring& word = words[i];
    if (!takesOptions || !word.starts_with(L'-')) {
      command.paths.push_back(word.empty() ? VString(".") : VUnicodeToUTF8(word));
    } else if (word == L"--") {
      takesOptions = false;
    } else if (word == L"-t" || word == L"-f") {
      hasDirection = true;
      command.isUpload = word == L"-t";
    } else if (word == L"-d") {
      command.needsDirectory = true;
    } else if (word == L"-r") {
      command.isRecursive = true;
    } else if (word == L"-p") {
      command.preserves = true;
    } else if (word != L"-v") {
      return {};
    }
  }
  const size_t count = command.paths.size();
  if (!hasDirection || count == 0 || (command.isUpload && count > 1)) return {};
  return command;
}
