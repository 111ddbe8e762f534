#include "ssh/algorithms/AlgorithmLists.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"

namespace SSH {

static VArray<VString> Split(const VString& list) {
  VArray<VString> names;
  VSplitString(list.c_str(), names, ',');
  return names;
}

static void Add(VString& list, const VString& name) {
  if (!list.IsEmpty()) list += ',';
  list += name;
}

static const AlgorithmEntry* Find(const AlgorithmTable& table, const VString& name) {
  const auto found = std::ranges::find(table, name, &AlgorithmEntry::name);
  return found != table.end() ? &*found : nullptr;
}

static const AlgorithmEntry* FindAsWritten(const AlgorithmTable& table, const VString& text) {
  const auto found = std::ranges::find_if(table, [&](const AlgorithmEntry& entry) {
    return entry.isEnabled &&
           (entry.display.CompareNoCase(text) == 0 || entry.name.CompareNoCase(text) == 0);
  });
  return found != table.end() ? &*found : nullptr;
}

static bool Passes(const AlgorithmEntry& entry, int filter) {
  return entry.isEnabled && !(filter & kWithoutNone && entry.name == "none") &&
         !(filter & kWithoutSshRsa && entry.name == "ssh-rsa") &&
         !(filter & kOnlyRecommended && !entry.isRecommended) &&
         !(filter & kWithoutGssapi && entry.isGssapi);
}

static VString Describe(const AlgorithmEntry& entry, int options) {
  const bool isSame = entry.display.CompareNoCase(entry.name) == 0;
  if (isSame || !(options & kWithWireNames)) return entry.display;
  return entry.display + " [ " + entry.name + " ]";
}

VString IntersectAlgorithmList(const VString& list, const AlgorithmTable& table, SshRsa sshRsa) {
  const int filter = sshRsa == SshRsa::Drop ? kWithoutSshRsa : 0;
  VString result;
  for (const VString& name : Split(list)) {
    const AlgorithmEntry* entry = Find(table, name);
    if (entry && Passes(*entry, filter)) Add(result, name);
  }
  return result;
}

bool ValidateAlgorithmList(const VString& list, VString& names, const AlgorithmTable& table) {
  bool allKnown = true;
  VString known;
  for (VString text : Split(list)) {
    if (const size_t bracket = text.find('['); bracket != VString::npos) {
      text = text.Left(bracket);
      text.TrimRight();
    }
    const AlgorithmEntry* entry = FindAsWritten(table, text);
    if (entry) Add(known, entry->name);
    allKnown = allKnown && entry;
  }
  names = known;
  return allKnown;
}

VString JoinEnabledNames(const AlgorithmTable& table, int filter) {
  VString result;
  for (const AlgorithmEntry& entry : table) {
    if (Passes(entry, filter)) Add(result, entry.name);
  }
  return result;
}

VString JoinEnabledDisplayNames(const AlgorithmTable& table, int filter, int options) {
  VString result;
  for (const AlgorithmEntry& entry : table) {
    if (Passes(entry, filter)) Add(result, Describe(entry, options));
  }
  return result;
}

bool DescribeAlgorithmList(const VString& list, VString& text, const AlgorithmTable& table,
                           int options) {
  bool allKnown = true;
  VString known;
  for (const VString& name : Split(list)) {
    const AlgorithmEntry* entry = Find(table, name);
    if (entry && entry->isEnabled) {
      Add(known, Describe(*entry, options));
    } else if (!entry && options & kKeepUnknown) {
      Add(known, name);
    } else {
      allKnown = false;
    }
  }
  text = known;
  return allKnown;
}

}  // namespace SSH
