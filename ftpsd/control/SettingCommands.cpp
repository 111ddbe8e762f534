// The commands that set the session's parameters, and those that only inform.

#include "Library/VUtils/text/FormatText.h"
#include "ftpsd/control/FtpCommandProcessor.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "ftpsd/protocol/Words.h"

static constexpr char kLanguage[] = "EN";

// ---- Parameters. ----

void FtpCommandProcessor::ProcessType() {
  std::string type = ToUpper(SkipSpace(argument_));
  if (type == "L 8") type = "I";  // old clients call it so
  if (!type.starts_with('A') && !type.starts_with('I')) return Reply(msg::FtpTypeInvalid);
  // What follows the letter is the format, and it must be empty or N: "A N" leaves N and is
  // accepted, while "A T" leaves T and "IMAGE" leaves MAGE, and both are refused. isText_ then
  // keeps its value.
  VString format(type.substr(1));
  format.Trim();
  if (!format.IsEmpty() && format != "N") return Reply(msg::FtpTypeFormatInvalid);
  isText_ = type.starts_with('A');
  Reply(msg::FtpTypeSet, type);
}

void FtpCommandProcessor::ProcessStru() {
  const std::string structure = ToUpper(argument_);
  // Nothing is stored, since F is the only structure accepted; ProcessMode does the same with S.
  Reply(structure == "F" ? msg::FtpStructureSet : msg::FtpStructureNotSupported, structure);
}

void FtpCommandProcessor::ProcessMode() {
  const std::string mode = ToUpper(argument_);
  Reply(mode == "S" ? msg::FtpModeSet : msg::FtpModeNotSupported, mode);
}

void FtpCommandProcessor::ProcessRest() {
  const auto offset = ParseNumber(argument_);
  // A bad number leaves an earlier offset in force: after REST 100 and REST x, the next RETR still
  // starts at 100. RunTransferCommand uses the offset up.
  if (offset) restartOffset_ = *offset;
  Reply(offset ? msg::FtpRestarting : msg::FtpRestartInvalid, argument_);
}

void FtpCommandProcessor::ProcessLang() {
  std::string_view rest = SkipSpace(argument_);
  if (rest.empty()) return Reply(msg::FtpLanguage, kLanguage);
  // "EN-US" is cut into EN and US; neither part may be empty, but only the first is compared.
  // Without a hyphen, language has no value and the whole of rest is compared.
  const auto language = TakeUpTo(rest, '-');
  if (language && (language->empty() || SkipSpace(rest).empty())) {
    return Reply(msg::FtpLanguageSyntaxInvalid);
  }
  if (!IsWord(language.value_or(rest), kLanguage)) {
    return Reply(msg::FtpLanguageNotAvailable, kLanguage);
  }
  encoding_.SetUtf8(true);  // clients that know LANG speak UTF-8 (RFC 2640)
  Reply(msg::FtpLanguage, kLanguage);
}

void FtpCommandProcessor::ProcessOpts() {
  static constexpr struct {
    const char* name;
    void (FtpCommandProcessor::*set)(std::string_view option, std::string_view value);
  } kOptions[] = {{"MLST", &FtpCommandProcessor::SetMlstFacts},
                  {"UTF-8", &FtpCommandProcessor::TurnUtf8On},
                  {"UTF8", &FtpCommandProcessor::SetUtf8}};

  std::string_view value = SkipSpace(argument_);
  if (value.empty()) return Reply(msg::FtpOptionSyntaxInvalid);
  const std::string_view name = TakeField(value, ' ');
  for (const auto& option : kOptions) {
    if (IsWord(name, option.name)) return (this->*option.set)(name, value);
  }
  Reply(msg::FtpOptionUnknown);
}

void FtpCommandProcessor::SetUtf8(std::string_view, std::string_view value) {
  if (!IsWord(value, "ON") && !IsWord(value, "OFF")) return Reply(msg::FtpOptionSyntaxInvalid);
  encoding_.SetUtf8(IsWord(value, "ON"));
  Reply(msg::FtpOptionOkay);
}

// Takes NLST as its argument and can only turn UTF-8 on. ProcessOpts sends the spelling without a
// hyphen to SetUtf8, which can also turn it off.
void FtpCommandProcessor::TurnUtf8On(std::string_view, std::string_view value) {
  if (value.empty()) return Reply(msg::FtpOptionArgumentMissing);
  if (!IsWord(value, "NLST")) return Reply(msg::FtpOptionSyntaxInvalid);
  encoding_.SetUtf8(true);
  Reply(msg::FtpOptionOkay);
}

void FtpCommandProcessor::SetMlstFacts(std::string_view option, std::string_view names) {
  // The names add to an empty set, so OPTS MLST without names deselects all facts.
  facts_ = 0;
  std::string selected;
  for (names = SkipSpace(names); !names.empty();) {
    const auto name = TakeUpTo(names, ';');
    if (!name) return Reply(msg::FtpOptionSyntaxInvalid);
    for (const FactInfo& info : kFactTable) {
      // A name that isn't in the table is passed over without an error; the reply tells the client
      // which facts were taken.
      if (!IsWord(*name, info.name)) continue;
      facts_ |= info.flag;
      selected += ListFactNames(info.flag);
    }
  }
  Reply(msg::FtpFactsSelected, std::string(option) + " OPTS " + selected);
}

// ---- Information. ----

void FtpCommandProcessor::ProcessSyst() {
  if (!argument_.IsEmpty()) return Reply(msg::FtpSystSyntaxInvalid);
  const VUnicodeString configured = GetServerConfig()->FTPSSYSTResponse;
  if (configured.IsEmpty()) return Reply(msg::FtpSystemType);
  Reply(msg::FtpConfiguredSystemType, configured);
}

// Clients send NOOP to keep the connection alive, also between RNFR and RNTO.
void FtpCommandProcessor::ProcessNoop() {
  // Puts the command before NOOP back as the current one, so that RNFR still counts as the one
  // before RNTO.
  currentCommand_ = previousCommand_;
  Reply(msg::FtpNoopOkay);
}

void FtpCommandProcessor::ProcessHelp() {
  // Some clients ask by HELP whether the server has a command.
  const std::string_view verb = SkipSpace(argument_);
  // A known verb gets the whole list, like HELP without an argument.
  if (!verb.empty() && !FindCommand(verb)) return Reply(msg::FtpHelpUnknown);
  constexpr size_t kVerbsPerRow = 8;
  std::vector<VString> rows;
  size_t count = 0;
  for (const FtpCommandEntry& entry : GetCommandTable()) {
    // A row starts at counts 0, 8, 16 and so on: 46 verbs give five full rows and one of six.
    if (count++ % kVerbsPerRow == 0) rows.emplace_back("   ");
    rows.back().Append(VFormatText(0, "%1!-8s!", entry.verb));
  }
  ReplyLines(msg::FtpHelp, rows);
}

void FtpCommandProcessor::ProcessFeat() {
  std::vector<VString> lines;
  for (const FtpCommandEntry& entry : GetCommandTable()) {
    // Null features become an empty text and add no line, while "AUTH TLS\nAUTH SSL" gives two.
    for (std::string_view rest = entry.features ? entry.features : ""; !rest.empty();) {
      VString line = VString(" ") + VString(TakeField(rest, '\n'));
      line.Replace("$(LANG)", kLanguage);
      line.Replace("$(MLST)", ListFactNames(fact::kAllShown).c_str());
      line.Replace("$(MFF)", ListFactNames(fact::kModifiable).c_str());
      lines.push_back(line);
    }
  }
  // Belongs to no verb, so the table doesn't supply it.
  lines.emplace_back(" UTF8");
  ReplyLines(msg::FtpFeatures, lines);
}
