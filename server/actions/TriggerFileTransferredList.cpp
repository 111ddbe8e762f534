#include "server/actions/TriggerFileTransferredList.h"

std::vector<VString> TriggerFileTransferredList::Select(const std::vector<Entry>& entries,
                                                        const KovelConfig& config) {
  std::vector<VString> paths;
  for (const Entry& entry : entries) {
    if (entry.succeeded || config.FireFileTriggersOnError) paths.push_back(entry.path);
  }
  return paths;
}
