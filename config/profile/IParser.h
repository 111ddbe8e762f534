#pragma once

#include <initializer_list>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/text/VStringArray.h"

// Where a value stands, for messages about it.
struct ConfigPlace {
  VUnicodeString file;  // empty if the value comes from no file
  int line = 0;

  // Puts a message into msg::ConfigFileError, which adds the file and the line.
  VReportMessageParams Describe(const VReportMessageParams& reason) const;
};

// What a configuration item calls while it parses its value: the pieces of syntax that many items
// share, and the position for its messages.
//
// The functions that read have their output as the first argument. If they answer false, they have
// put a message into the report and left the output as it was, but for lists, which become empty.
// All text that they give can be decoded in the process's locale.
class IParser {
 public:
  virtual ~IParser() = default;

  // The text inside the braces that begin in `value`. It may go on over the following lines, and
  // keeps their line feeds. Without an opening brace the message is msg::MissingOpenBrace.
  virtual bool ReadBlock(VString& out, const VString& value, IReportMessageParams& report) = 0;
  // The entries of a block, split at commas and ends of lines, but not at those inside an entry's
  // own braces. An entry also ends behind its braces: «login{…} shell{…}» are two. With
  // `noSplitAfterBraces` it may go on there, as in «ann:perm={read}:home». An entry's braces may
  // begin on the next line.
  virtual bool ReadList(VStringArray& out, const VString& value, IReportMessageParams& report,
                        bool noSplitAfterBraces = false) = 0;
  // A list whose entries have braces of their own, «{ {…} {…} }»: gives what stands inside each.
  // Entries without braces go to `bare`, or are refused if it is null.
  virtual bool ReadBracedItems(VStringArray& out, const VString& value,
                               IReportMessageParams& report, VStringArray* bare = nullptr) = 0;
  virtual bool ParseBool(bool& out, const VString& value, IReportMessageParams& report) = 0;
  virtual bool ParseDuration(int32_t& seconds, const VString& value,
                             IReportMessageParams& report) = 0;

  virtual const VUnicodeString& GetFileName() const = 0;
  virtual int GetLineNumber() const = 0;  // of the last line read, from 1
  // The line of the option's value that has this word, else the last one.
  virtual int FindLine(const VUnicodeString& word) const = 0;
  ConfigPlace FindPlace(const VUnicodeString& word) const {
    return {GetFileName(), FindLine(word)};
  }

  // For refusals: these put a message into the report and answer false. Callers that go on all the
  // same use the message as a warning.
  //
  //   if (!IsValid(value)) return parser.Fail(report, msg::BooleanNotValid);

  // The inserts are the number of the last line read, and the file.
  bool Fail(IReportMessageParams& report, uint32_t id) const;
  // The inserts are the line and file of `place`.
  bool Fail(IReportMessageParams& report, uint32_t id, const ConfigPlace& place) const;
  // The inserts are the refused word, its line and the file.
  bool Fail(IReportMessageParams& report, uint32_t id, const VUnicodeString& word) const;
  // Puts the reason and its place into msg::ConfigFileError. The last insert of most reasons is the
  // refused word: the place is the line that has it, or else the last line read.
  bool Fail(IReportMessageParams& report, const VReportMessageParams& reason) const;

  // Logs a warning about a word that isn't refused. Its inserts are the word and its place, and
  // then the others.
  void Warn(uint32_t id, const VUnicodeString& word,
            std::initializer_list<VUnicodeString> others = {}) const;

 protected:
  void AddPosition(IReportMessageParams& report, int line) const;
};
