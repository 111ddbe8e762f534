#include "server/actions/TriggerFileTransferredList.h"

void TriggerFileTransferredList::Add(List& list, const VString& path, bool succeeded) {
  constexpr size_t kMostLength = 120'000;  // Linux allows an argument 128 KiB
  ++(succeeded ? list.succeeded : list.failed);
  // After the first path that doesn't fit, no path is added, even if it would fit: so the list
  // names the first files without a gap.
  list.length += path.length() + 1;
  if (list.length <= kMostLength) list.entries.push_back({path, succeeded});
}

std::vector<VString> TriggerFileTransferredList::Select(const List& list,
                                                        const KovelConfig& config) {
  std::vector<VString> paths;
  for (const Entry& entry : list.entries) {
    if (entry.succeeded || config.FireFileTriggersOnError) paths.push_back(entry.path);
  }
  return paths;
}

uint64_t TriggerFileTransferredList::Count(const List& list, const KovelConfig& config) {
  return config.FireFileTriggersOnError ? list.succeeded + list.failed : list.succeeded;
}
