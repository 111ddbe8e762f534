#include "config/items/ProfileFilterList.h"

#include "Library/VUtils/log/Report.h"
#include "config/filters/FilterBlock.h"
#include "config/filters/FilterMessages.h"

template <class Convert>
static bool ReadEntries(VStringArray& out, const VString& text, IParser& parser,
                        IReportMessageParams& report, Convert convert) {
  VStringArray blocks;
  if (!parser.ReadBracedItems(blocks, text, report)) return false;
  out.RemoveAll();
  for (const VUnicodeString& block : blocks) {
    VUnicodeString entry;
    if (!convert(entry, block)) return false;
    out.Add(entry);
  }
  return true;
}

bool FilterListForm::ParseValue(VStringArray& out, const VString& text, IParser& parser,
                                IReportMessageParams& report) const {
  return ReadEntries(out, text, parser, report, [&](VUnicodeString& entry, const auto& block) {
    return ParseFilterBlock(entry, block, hasPort, report);
  });
}

ConnectionFilterList ProfileFilterList::CreateFilterList(uint32_t refusal) const {
  ConnectionFilterList list;
  for (const VUnicodeString& entry : GetValue()) {
    if (!list.AddEntry(entry)) Report(topic::kError, refusal, entry);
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
  return ReadEntries(out, text, parser, report, [&](VUnicodeString& entry, const auto& block) {
    return ParseWhiteListBlock(entry, block, report);
  });
}

DenyHostsWhiteList ProfileDenyHostsWhiteList::CreateWhiteList() const {
  DenyHostsWhiteList list;
  for (const VUnicodeString& entry : GetValue()) {
    if (!list.AddText(entry)) Report(topic::kError, msg::WhiteListEntryNotValid, entry);
  }
  return list;
}
