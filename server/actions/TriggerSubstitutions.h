#pragma once

#include <map>
#include <string_view>

#include "Library/VUtils/system/VTime.h"
#include "Library/VUtils/text/VStringArray.h"
#include "server/interfaces/IClientSession.h"

// A command with the variables replaced.
struct TriggerCommandLine {
  VUnicodeString text;  // for the log; values with blanks are in quotes: --file="/a b"
  VStringArray arguments;
  bool lacksFiles = false;  // one argument couldn't hold the names of all transferred files
};

// What the variables in trigger commands stand for: $User, $Filepath and others, or $U and $P for
// short, in upper or lower case. The caller sets those that apply to its event; all others are left
// in the command unexpanded.
class TriggerSubstitutions {
 public:
  void SetTime(VTime time);  // all variables of date and time
  void SetTimeNow() { SetTime(VTime::Now()); }
  void SetSource(const IInternetAddress* client);              // «Unknown» for null
  void SetUser(const IUser& user, const KovelConfig& config);  // drops double quotes in the name
  void SetProtocol(const VUnicodeString& name);
  void SetFilePath(const VString& path);  // UTF-8, as all paths here
  void SetOldFilePath(const VString& path);
  void SetErrorCode(int code);
  void SetBytes(uint64_t bytes);
  void SetEndOfFile(bool isReached);
  void SetTransferredFiles(const TriggerFileTransferredList& files, const KovelConfig& config);

  // Splits the command at blanks outside double quotes, then replaces the variables in each
  // argument. A value is inserted as it is: it is never split, and variables inside it are not
  // expanded. If an argument would begin with a file name such as «-rf», "./" is put before the
  // name, as the command would take it for an option; in the name of an unknown user, "_" replaces
  // the "-". Double quotes around a whole argument are removed, others are kept.
  TriggerCommandLine SubstituteCommandLine(const VUnicodeString& command) const;

 private:
  struct Value {
    VUnicodeString text;
    VUnicodeString atStart;  // the text to insert at the start of an argument
    bool lacksFiles = false;
  };
  // The next token of a text: a variable that is set, or literal text.
  struct Piece {
    size_t length;
    const Value* value = nullptr;
  };

  void Set(std::wstring_view name, const VUnicodeString& text) { values_[name] = {text, text}; }
  void SetFile(std::wstring_view name, const VUnicodeString& path);
  void SetFileList(std::wstring_view name, const std::vector<VString>& paths, uint64_t count);
  void SetUserName(std::wstring_view name, const VUnicodeString& user, bool isKnown);
  Piece ReadPiece(std::wstring_view text) const;
  VUnicodeString Expand(std::wstring_view text, bool quoteBlanks, bool& lacksFiles) const;

  std::map<std::wstring_view, Value> values_;  // by long name
};
