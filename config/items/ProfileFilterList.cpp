/*
 * Turns filter blocks of the configuration file into entry texts, and such texts into the lists
 * that clients are matched against. While parsing, each block is converted in turn and its unused
 * words are warned of; then a filter's entries are compared with one another, and those of the
 * white list are checked singly. Texts from the settings store don't pass through the parsing, so
 * building or validating a list checks them again.
 */
#include "config/items/ProfileFilterList.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "config/filters/FilterBlock.h"
#include "config/filters/FilterMessages.h"
#include "config/items/EntryWarnings.h"
#include "config/profile/ProfileMessages.h"
#include "config/profile/ReadConfigFile.h"

// Stops at the first block that `convert` refuses. By then `out` has lost its old entries and may
// hold those of earlier blocks.
template <class Convert>
static bool ReadEntries(VStringArray& out, const VStringArray& blocks, IParser& parser,
                        IReportMessageParams& report, Convert convert) {
  out.RemoveAll();
  for (const VUnicodeString& block : blocks) {
    VUnicodeString entry;
    BlockWords words;
    VReportMessageParams reason;
    if (!convert(entry, words, block, reason)) return parser.Fail(report, reason);
    WarnOfIgnoredWords(words.GetRest(), parser);
    out.Add(entry);
  }
  return true;
}

// Warns of networks that are larger than they look, and of entries that have no effect: a denial
// behind an entry that allows all of its clients, and a permission behind one that denies them.
static void WarnOfEntries(const VStringArray& texts, const IParser& parser) {
  ConnectionFilterList earlier[2];  // denials, permissions
  for (const VUnicodeString& text : texts) {
    const auto entry = ConnectionFilterListEntry::Create(text);
    if (!entry) continue;
    WarnOfWiderNetwork(entry->GetAddress(), entry->FindWiderNetwork(), parser);
    const auto isCovering = [&entry](const auto& other) { return other.Covers(*entry); };
    if (std::ranges::any_of(earlier[!entry->IsAllow()].GetEntries(), isCovering)) {
      WarnOfLateEntry(entry->GetAddress(), parser.FindPlace(entry->GetAddress()));
    }
    earlier[entry->IsAllow()].AddEntry(text);
  }
}

bool FilterListForm::ParseValue(VStringArray& out, const VString& text, IParser& parser,
                                IReportMessageParams& report) const {
  VStringArray blocks;
  if (!parser.ReadBracedItems(blocks, text, report) ||
      !ReadEntries(out, blocks, parser, report,
                   [this](auto& entry, auto& words, auto& block, auto& reason) {
                     return ParseFilterBlock(entry, words, block, hasPort, reason);
                   })) {
    return false;
  }
  WarnOfEntries(out, parser);
  return true;
}

ConnectionFilterList ProfileFilterList::CreateFilterList(uint32_t message) const {
  ConnectionFilterList list;
  for (const VUnicodeString& entry : GetValue()) {
    if (!list.AddEntry(entry)) Report(topic::kError, message, entry);
  }
  return list;
}

bool ProfileFilterList::Validate(IReportMessageParams& report) const {
  for (const VUnicodeString& entry : GetValue()) {
    if (ConnectionFilterListEntry::Create(entry)) continue;
    report.Reset(msg::FilterAddressNotValid);
    report.AddInsert(entry.c_str());
    return false;
  }
  return true;
}

bool WhiteListForm::ParseValue(VStringArray& out, const VString& text, IParser& parser,
                               IReportMessageParams& report) const {
  VStringArray blocks, bare;
  // A block that ParseWhiteListBlock refuses still fails the whole option. Only converted texts
  // that make no entry are dropped below.
  if (!parser.ReadBracedItems(blocks, text, report, &bare) ||
      !ReadEntries(out, blocks, parser, report, ParseWhiteListBlock)) {
    return false;
  }
  // Invalid entries can be left out: the white list then protects fewer clients from bans, which is
  // safe.
  for (size_t i = out.GetCount(); i-- > 0;) {
    // Counting down lets RemoveAt(i) shift only entries that were checked already.
    if (const auto entry = DenyHostsWhiteListEntry::Create(out[i])) {
      WarnOfWiderNetwork(entry->GetAddress(), entry->FindWiderNetwork(), parser);
      continue;
    }
    // Called just to fill in the report. Its result is ignored, so `report` may hold a message
    // although the function returns true.
    parser.Fail(report, VReportMessageParams(msg::WhiteListEntryNotValid).With(out[i]));
    LogConfigWarning(report);
    out.RemoveAt(i);
  }
  for (const VUnicodeString& entry : bare) {
    parser.Warn(msg::EntryNotInBraces, entry);
  }
  return true;
}

DenyHostsWhiteList ProfileDenyHostsWhiteList::CreateWhiteList() const {
  DenyHostsWhiteList list;
  for (const VUnicodeString& entry : GetValue()) {
    if (!list.AddText(entry)) Report(topic::kError, msg::WhiteListEntryNotValid, entry);
  }
  return list;
}
