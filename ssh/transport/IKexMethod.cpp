/*
 * Keeps a process-wide table from wire names to factories, from which transports get their
 * key-exchange methods.
 */
#include "ssh/transport/IKexMethod.h"

#include <algorithm>

namespace SSH2 {
namespace {

struct Entry {
  VString name;
  KexMethodFactory create;
};

std::vector<Entry>& GetEntries() {
  static std::vector<Entry> entries;
  return entries;
}

}  // namespace

void RegisterKexMethod(const char* name, KexMethodFactory factory) {
  GetEntries().push_back({name, std::move(factory)});
}

KexMethodPointer CreateKexMethod(const char* name, IKexTransport& transport) {
  // The first match wins, so registering a name again doesn't replace the earlier factory. An
  // unknown name gives null.
  const auto entry = std::ranges::find(GetEntries(), VString(name), &Entry::name);
  return entry != GetEntries().end() ? entry->create(transport, name) : KexMethodPointer();
}

void ClearKexMethods() {
  GetEntries().clear();
}

}  // namespace SSH2
