/*
 * Turns the words of a command into a function that changes the user database. ParseCommand finds
 * the command in a table, and its parser walks through the words with Arguments, returning either
 * a function or an empty one with the reason in the error. The database isn't touched while
 * parsing, so a malformed command is refused before anything is opened for it. The function for
 * «args» reads a file when it runs, and puts each line through the same parser as «add».
 */
#include "tools/userloom/Commands.h"

#include <cwchar>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/system/VTextFile.h"
#include "tools/userloom/UserloomMessages.h"

namespace {

template <class Insert>
bool Fail(IReportMessageParams& error, uint32_t id, const Insert& insert) {
  VReportMessageParams message(id);
  message.AddInsert(insert);
  error.CopyFrom(&message);
  return false;
}

// The words behind a command's name, taken one after the other. Each step answers false, with the
// reason in the error, when what it wants isn't there.
class Arguments {
 public:
  // Keeps references to the words and the error, so it mustn't outlive them. The parsers therefore
  // copy what they take into strings of their own, which the returned functions capture by value.
  Arguments(const VArray<VUnicodeString>& words, size_t next, const wchar_t* command,
            IReportMessageParams& error)
      : words_(words), next_(next), command_(command), error_(error) {}

  bool IsAtEnd() const { return next_ == words_.GetCount(); }

  // Takes the option if it is there; its absence is no error.
  bool Skip(const wchar_t* option) {
    // When the option isn't there, neither the position nor the error changes, so the caller can
    // try something else on the same word.
    if (IsAtEnd() || words_[next_] != option) return false;
    ++next_;
    return true;
  }
  bool Expect(const wchar_t* option) {
    if (Skip(option)) return true;
    // At the end of the words the message names the command; otherwise it shows the word found in
    // the option's place.
    return IsAtEnd() ? Fail(error_, msg::ArgumentMissing, command_)
                     : Fail(error_, msg::UserloomArgumentNotValid, words_[next_]);
  }
  bool Take(VUnicodeString& value) {
    if (IsAtEnd()) return Fail(error_, msg::ArgumentMissing, command_);
    value = words_[next_++];
    return true;
  }
  // Names the command and not the surplus word, which may belong to a password with blanks in it.
  bool Finish() { return IsAtEnd() || Fail(error_, msg::TooManyArguments, command_); }

 private:
  const VArray<VUnicodeString>& words_;
  size_t next_;
  const wchar_t* const command_;
  IReportMessageParams& error_;
};

Command ParseAdd(Arguments& arguments) {
  // Tried without an error, since -g is the other choice; if neither is there, Expect gives the
  // reason.
  const bool isUser = arguments.Skip(L"-u");
  if (!isUser && !arguments.Expect(L"-g")) return {};
  VUnicodeString name, text, password(L"", StringMode::Secure);
  if (!arguments.Take(name)) return {};
  if (isUser && !(arguments.Expect(L"-p") && arguments.Take(password))) return {};
  // Any other word may be a part of the password, and isn't shown.
  const bool hasText = arguments.Skip(isUser ? L"-n" : L"-d");
  // A word other than the expected option isn't skipped above, so Finish finds it left over and
  // refuses the command.
  if ((hasText && !arguments.Take(text)) || !arguments.Finish()) return {};
  if (isUser) {
    return [=](UserDatabaseFile& database, IReportMessageParams& error) {
      UserDatabaseUser user;
      // The chain stops at the first value refused, so a user is added only when name, password
      // and full name were all accepted. Without -n the full name is empty.
      return user.SetName(name, error) && user.SetPassword(password, error) &&
             user.SetFullName(text, error) && database.AddUser(user, error);
    };
  }
  return [=](UserDatabaseFile& database, IReportMessageParams& error) {
    UserDatabaseGroup group;
    return group.SetName(name, error) && group.SetDescription(text, error) &&
           database.AddGroup(group, error);
  };
}

// At each blank. Quotes around a whole word keep its blanks, and come off as in a shell; within a
// word they stand for themselves. False when one is left open.
bool SplitLine(std::wstring_view line, VArray<VUnicodeString>& words) {
  // The added blank gives the last word an end like the others, so an unquoted word always finds
  // one.
  const std::wstring text = std::wstring(line) + L' ';
  for (size_t at = 0; (at = text.find_first_not_of(L' ', at)) != text.npos;) {
    const bool isQuoted = text[at] == L'"' || text[at] == L'\'';
    // A quoted word ends at its own quote followed by a blank. So «"ann b" it's» gives «ann b» and
    // «it's», and «""» gives an empty word.
    const std::wstring end = isQuoted ? std::wstring{text[at], L' '} : L" ";
    at += isQuoted;
    const size_t length = text.find(end, at) - at;
    // When no end is found, npos minus the position is still far larger than the text. That can
    // happen just to a quoted word.
    if (length > text.size()) return false;
    words.Add(VUnicodeString(text.data() + at, length));
    at += length + end.size();
  }
  return true;
}

// One line of a file: only users and groups can be added there.
bool RunLine(const VUnicodeString& line, uint32_t number, UserDatabaseFile& database,
             IReportMessageParams& error) {
  const auto fail = [&](uint32_t id, const wchar_t* text) {
    VReportMessageParams message(id);
    message.AddFormattedInsert(L"%1!u!", number);
    message.AddInsert(text);
    error.CopyFrom(&message);
    return false;
  };
  VArray<VUnicodeString> words;
  // wcslen stops at the first NUL, so a smaller count than the length means that one is inside the
  // line. Uses through c_str() would lose what follows it.
  const uint32_t flaw = wcslen(line.c_str()) != line.length() ? msg::ArgsLineHasNul
                        : SplitLine(line, words)              ? 0
                                                              : msg::ArgsQuoteOpen;
  if (flaw != 0) {
    return fail(msg::ArgsLineNotValid, VReportMessageParams(flaw).GetSingleLineTextTrimmed());
  }
  // A line of blanks has no words and is passed over.
  if (words.IsEmpty()) return true;
  if (words[0].CompareNoCase(L"add") != 0) return fail(msg::ArgsCommandNotValid, words[0].c_str());

  // Collects the reason by itself, so that it can be wrapped in a message with the line number.
  VReportMessageParams cause;
  Arguments arguments(words, 1, L"add", cause);
  const Command add = ParseAdd(arguments);
  if (!add) return fail(msg::ArgsLineNotValid, cause.GetSingleLineTextTrimmed());
  return add(database, cause) || fail(msg::ArgsLineFailed, cause.GetSingleLineTextTrimmed());
}

bool RunFile(const VUnicodeString& path, UserDatabaseFile& database, IReportMessageParams& error) {
  const auto fail = [&](uint32_t cause) {
    VReportMessageParams message(msg::ArgsFileNotOpened);
    message.AddInsert(path);
    message.AddInsert(VReportMessageParams(cause).GetSingleLineTextTrimmed());
    error.CopyFrom(&message);
    return false;
  };
  // Opening a pipe would block until its other end is opened.
  const VFileStatus status(path.c_str());
  // A path that doesn't exist goes on to Open, which supplies the reason.
  if (status.Exists() && !status.IsRegularFile()) return fail(msg::FileNotValid);
  VTextFile file;
  if (!file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting)) {
    return fail(VGetLastError());
  }
  VUnicodeString line;
  // Empty lines are skipped but counted, so the numbers in messages match the file. The first bad
  // line ends the run; earlier lines have by then changed the database in memory, which the caller
  // must not save.
  for (uint32_t number = 1; file.ReadLine(line); ++number) {
    if (!line.IsEmpty() && !RunLine(line, number, database, error)) return false;
  }
  // ReadLine answers false both at the end and on an error, and the last error tells them apart.
  // It has to be read before another call can change it.
  const uint32_t end = VGetLastError();
  return end == msg::EndOfFile || fail(end);
}

Command ParseArgs(Arguments& arguments) {
  VUnicodeString path;
  if (!arguments.Expect(L"-f") || !arguments.Take(path) || !arguments.Finish()) return {};
  return [=](UserDatabaseFile& database, IReportMessageParams& error) {
    return RunFile(path, database, error);
  };
}

// Takes no notice of further words. The function leaves the database as it is, so there is nothing
// to save.
Command ParseHelp(Arguments&) {
  return [](UserDatabaseFile&, IReportMessageParams&) {
    ReportMessage(topic::kInformation, MakeUsage());
    return true;
  };
}

// The order is fixed, as in «mod -a -g staff ann»: the group follows -g, and the user comes last.
Command ParseMod(Arguments& arguments) {
  VUnicodeString group, user;
  if (!arguments.Expect(L"-a") || !arguments.Expect(L"-g") || !arguments.Take(group) ||
      !arguments.Take(user) || !arguments.Finish()) {
    return {};
  }
  return [=](UserDatabaseFile& database, IReportMessageParams& error) {
    return database.AddGroupMember(group, user, error);
  };
}

Command ParsePassword(Arguments& arguments) {
  VUnicodeString name, password(L"", StringMode::Secure);
  if (!arguments.Expect(L"-u") || !arguments.Take(name) || !arguments.Expect(L"-p") ||
      !arguments.Take(password) || !arguments.Finish()) {
    return {};
  }
  return [=](UserDatabaseFile& database, IReportMessageParams& error) {
    const UserDatabaseUser* const present = database.GetUser(name, &error);
    if (!present) return false;
    // The password is set on a copy, and UpdateUser is reached only if it was accepted. The rest
    // of the user's data is carried over.
    UserDatabaseUser user = *present;
    return user.SetPassword(password, error) && database.UpdateUser(name, user, error);
  };
}

Command ParseRm(Arguments& arguments) {
  const bool isUser = arguments.Skip(L"-u");
  if (!isUser && !arguments.Expect(L"-g")) return {};
  VUnicodeString name;
  if (!arguments.Take(name) || !arguments.Finish()) return {};
  return [=](UserDatabaseFile& database, IReportMessageParams& error) {
    // Deleting gives no reason when it fails, so the message is made here from the name.
    return isUser ? database.DeleteUser(name) || Fail(error, msg::UserNotFound, name)
                  : database.DeleteGroup(name) || Fail(error, msg::GroupNotFound, name);
  };
}

// Each has its lines in the message UserloomUsage.
constexpr struct {
  const wchar_t* name;
  Command (*parse)(Arguments& arguments);
} kCommands[] = {
    {L"add", ParseAdd}, {L"args", ParseArgs},         {L"help", ParseHelp},
    {L"mod", ParseMod}, {L"password", ParsePassword}, {L"rm", ParseRm},
};

}  // namespace

// `first` must be the index of an existing word, as it is read without a check. Command names
// match in any letter case, and messages then show the table's spelling.
Command ParseCommand(const VArray<VUnicodeString>& words, size_t first,
                     IReportMessageParams& error) {
  for (const auto& [name, parse] : kCommands) {
    if (words[first].CompareNoCase(name) != 0) continue;
    Arguments arguments(words, first + 1, name, error);
    return parse(arguments);
  }
  Fail(error, msg::UserloomArgumentNotValid, words[first]);
  return {};
}

VReportMessageParams MakeUsage() {
  return VReportMessageParams(msg::UserloomUsage).With(FormatVersionText(kProductVersion));
}
