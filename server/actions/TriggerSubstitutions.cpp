#include "server/actions/TriggerSubstitutions.h"

#include <algorithm>
#include <cwchar>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"
#include "server/actions/TriggerFileTransferredList.h"

namespace {

struct VariableName {
  std::wstring_view name;
  std::wstring_view shortName = {};
};

// If one name begins with another, the longer one comes first.
constexpr VariableName kVariables[] = {
    {L"$Time", L"$T"},
    {L"$Date", L"$D"},
    {L"$Year"},
    {L"$Month"},
    {L"$Day"},
    {L"$Hour"},
    {L"$Minute"},
    {L"$Seconds"},
    {L"$Milliseconds"},
    {L"$SourceIP", L"$I"},
    {L"$SourcePort", L"$G"},
    {L"$User", L"$U"},
    {L"$ShortUsername", L"$A"},
    {L"$SessionID", L"$S"},
    {L"$Protocol", L"$R"},
    {L"$Filepath", L"$P"},
    {L"$FilenameBase", L"$N"},
    {L"$FilenameExtension", L"$X"},
    {L"$Filename", L"$F"},
    {L"$OldFilepath", L"$O"},
    {L"$ErrorCode", L"$C"},
    {L"$Bytes", L"$B"},
    {L"$EOF", L"$E"},
    {L"$NumFilesDownloaded"},
    {L"$FilesDownloadedList"},
    {L"$NumFilesUploaded"},
    {L"$FilesUploadedList"},
};

bool BeginsWith(std::wstring_view text, std::wstring_view name) {
  return !name.empty() && text.size() >= name.size() &&
         wcsncasecmp(text.data(), name.data(), name.size()) == 0;
}

VUnicodeString ToText(uint64_t number) {
  return std::to_wstring(number).c_str();
}

VUnicodeString DecodePath(const VString& utf8) {
  VUnicodeString path;
  if (VUTF8ToUnicodeStrict(utf8.c_str(), utf8.length(), path)) return path;
  // Bytes that aren't UTF-8 are kept: without them, the path could be that of another file.
  return VFileNameFromNative(utf8);
}

VUnicodeString JoinPaths(const std::vector<VString>& paths) {
  VUnicodeString list;
  for (const VString& path : paths) {
    if (&path != &paths.front()) list += L'\n';
    list += DecodePath(path);
  }
  return list;
}

VUnicodeString WithoutQuotes(VUnicodeString name) {
  name.Remove(L'"');
  return name;
}

bool IsLikeOption(std::wstring_view text) {
  return text.starts_with(L'-');
}

}  // namespace

void TriggerSubstitutions::SetFile(std::wstring_view name, const VUnicodeString& path) {
  values_[name] = {path, IsLikeOption(path) ? L"./" + path : path};
}

// An unknown name may be an attack: a client can try to log in as «--file=/etc/shadow».
void TriggerSubstitutions::SetUserName(std::wstring_view name, const VUnicodeString& user,
                                       bool isKnown) {
  values_[name] = {user, IsLikeOption(user) && !isKnown ? L"_" + user.Mid(1) : user};
}

void TriggerSubstitutions::SetTime(VTime time) {
  Set(L"$Time", time.Format(L"%H:%M:%S"));
  Set(L"$Date", time.Format(L"%Y-%m-%d"));
  Set(L"$Year", time.Format(L"%Y"));
  Set(L"$Month", time.Format(L"%m"));
  Set(L"$Day", time.Format(L"%d"));
  Set(L"$Hour", time.Format(L"%H"));
  Set(L"$Minute", time.Format(L"%M"));
  Set(L"$Seconds", time.Format(L"%S"));
  Set(L"$Milliseconds", L"000");  // VTime has whole seconds
}

void TriggerSubstitutions::SetSource(const IInternetAddress* client) {
  Set(L"$SourceIP", client ? client->ToString(/*withPort=*/false) : L"Unknown");
  Set(L"$SourcePort", client ? ToText(client->GetPort()) : L"Unknown");
}

void TriggerSubstitutions::SetUser(const IUser& user, const KovelConfig& config) {
  const VUnicodeString shortName = WithoutQuotes(user.GetUserName());
  const bool isKnown = user.Exists();
  SetUserName(L"$User",
              config.UseShortUsernameForTriggers ? shortName : WithoutQuotes(user.GetDisplayName()),
              isKnown);
  SetUserName(L"$ShortUsername", shortName, isKnown);
  VUnicodeString session;
  session.FormatMessage(L"%1!05d!", user.GetSessionId());
  Set(L"$SessionID", session);
}

void TriggerSubstitutions::SetProtocol(const VUnicodeString& name) {
  Set(L"$Protocol", name);
}

void TriggerSubstitutions::SetFilePath(const VString& utf8) {
  const VUnicodeString path = DecodePath(utf8);
  VUnicodeString name;
  VSplitPath(path, name);
  const std::wstring_view extension = VGetExtension(name, /*withDot=*/true);
  SetFile(L"$Filepath", path);
  SetFile(L"$Filename", name);
  SetFile(L"$FilenameBase", name.Left(name.length() - extension.size()));
  Set(L"$FilenameExtension", VUnicodeString(extension));
}

void TriggerSubstitutions::SetOldFilePath(const VString& path) {
  SetFile(L"$OldFilepath", DecodePath(path));
}

void TriggerSubstitutions::SetErrorCode(int code) {
  Set(L"$ErrorCode", std::to_wstring(code).c_str());
}

void TriggerSubstitutions::SetBytes(uint64_t bytes) {
  Set(L"$Bytes", ToText(bytes));
}

void TriggerSubstitutions::SetEndOfFile(bool isReached) {
  Set(L"$EOF", isReached ? L"1" : L"0");
}

void TriggerSubstitutions::SetFileList(std::wstring_view name, const std::vector<VString>& paths,
                                       uint64_t count) {
  SetFile(name, JoinPaths(paths));
  values_[name].lacksFiles = paths.size() < count;
}

void TriggerSubstitutions::SetTransferredFiles(const TriggerFileTransferredList& files,
                                               const KovelConfig& config) {
  const uint64_t downloaded = files.CountDownloadedFiles(config);
  Set(L"$NumFilesDownloaded", ToText(downloaded));
  SetFileList(L"$FilesDownloadedList", files.GetDownloadedFiles(config), downloaded);
  const uint64_t uploaded = files.CountUploadedFiles(config);
  Set(L"$NumFilesUploaded", ToText(uploaded));
  SetFileList(L"$FilesUploadedList", files.GetUploadedFiles(config), uploaded);
}

TriggerSubstitutions::Piece TriggerSubstitutions::ReadPiece(std::wstring_view text) const {
  const auto makePiece = [this](const VariableName& variable, size_t length) {
    const auto value = values_.find(variable.name);
    return Piece{length, value == values_.end() ? nullptr : &value->second};
  };
  for (const VariableName& variable : kVariables) {
    if (BeginsWith(text, variable.name)) return makePiece(variable, variable.name.size());
  }
  for (const VariableName& variable : kVariables) {
    if (BeginsWith(text, variable.shortName)) return makePiece(variable, variable.shortName.size());
  }
  return {std::min(text.find(L'$', 1), text.size())};
}

VUnicodeString TriggerSubstitutions::Expand(std::wstring_view text, bool quoteBlanks,
                                            bool& lacksFiles) const {
  VUnicodeString expanded;
  while (!text.empty()) {
    const auto [length, value] = ReadPiece(text);
    if (!value) {
      expanded.Append(text.substr(0, length));
    } else {
      lacksFiles |= value->lacksFiles;
      const bool isStart = expanded.IsEmpty() || expanded == L"\"";
      const VUnicodeString& inserted = isStart ? value->atStart : value->text;
      expanded += quoteBlanks ? VQuoteString(inserted, L"\"\"", L" \t") : inserted;
    }
    text.remove_prefix(length);
  }
  return expanded;
}

TriggerCommandLine TriggerSubstitutions::SubstituteCommandLine(
    const VUnicodeString& command) const {
  static const VStringArray kBlanks = {L" ", L"\t"};
  static const VStringArray kQuotes = {L"\"\""};
  VArray<VUnicodeString> words;
  command.Tokenize(words, kBlanks, kQuotes, /*skipEmpty=*/true, /*stripQuotes=*/false);

  TriggerCommandLine line;
  for (const VUnicodeString& word : words) {
    if (!line.text.IsEmpty()) line.text += L' ';
    line.text += Expand(word, /*quoteBlanks=*/word.find(L'"') == word.npos, line.lacksFiles);
    // Quotes around a word only hold it together. Quotes within it are for the program, as in JSON.
    const std::wstring_view text = word;
    const bool isQuoted = text.size() > 1 && text.front() == L'"' && text.back() == L'"';
    line.arguments.Add(Expand(isQuoted ? text.substr(1, text.size() - 2) : text,
                              /*quoteBlanks=*/false, line.lacksFiles));
  }
  return line;
}
