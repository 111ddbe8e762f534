#include "server/actions/ActionPlaces.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <span>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/SharedMutex.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "Library/VUtils/text/Encoding.h"

namespace {

// A process has one for each action that runs, and one with which it waits.
struct Place {
  SharedMutex life;  // held by the process, so that others learn of its end
  bool isUsed, isWaiting;
  pid_t process;
  uint64_t number;  // the smaller, the longer it has waited
  ActionPlaces::Owner owner;

  bool IsUsed() {
    if (isUsed && life.Lock(0) == 0) Free();
    return isUsed;
  }
  void Free() {
    isUsed = false;
    life.Unlock();
  }
};

// Sessions outlive an update of their daemon: when this changes, its file needs another name.
struct Table {
  static constexpr size_t kLimit = 16384;

  uint64_t lastNumber;
  size_t used;  // only these are looked at
  Place places[kLimit];

  std::span<Place> GetUsed() { return {places, used}; }
  Place* Add(const ActionPlaces::Owner& owner);
};

VSharedMemoryCache& GetActionMemory() {
  static auto& memory = *new VSharedMemoryCache;
  return memory;
}

// Null when the table is full.
Place* Table::Add(const ActionPlaces::Owner& owner) {
  while (used > 0 && !places[used - 1].IsUsed()) --used;
  Place* const end = places + used;
  Place* const place = std::find_if(places, end, [](Place& each) { return !each.IsUsed(); });
  if (place == end) {
    if (used == kLimit) return nullptr;
    place->life.Initialize();
    ++used;
  }
  place->life.Lock(0);
  place->isUsed = place->isWaiting = true;
  place->process = getpid();
  place->number = ++lastNumber;
  place->owner = owner;
  return place;
}

// Calls `work` with the table, unless there is none.
void WithActionTable(const auto& work) {
  auto* const table = static_cast<Table*>(GetActionMemory().GetData());
  if (!table || GetActionMemory().Lock() != 0) return;
  work(*table);
  GetActionMemory().Unlock();
}

}  // namespace

bool ActionPlaces::OpenTable(int* error, const char* path) {
  void* data;
  return GetActionMemory().Open(path, sizeof(Table), &data, error) ||
         GetActionMemory().Create(sizeof(Table), &data, error);
}

ActionPlaces::Owner ActionPlaces::Identify(const VUnicodeString& user) {
  VUnicodeString name = user;
  name.MakeLower();
  Owner owner;
  std::memcpy(&owner, ComputeSha256(VUnicodeToUTF8(name)).data(), sizeof owner);
  return owner;
}

bool ActionPlaces::Take(const Owner& owner, size_t limit) {
  bool isTaken = true;
  const pid_t self = getpid();
  WithActionTable([&](Table& table) {
    size_t running = 0;
    Place* own = nullptr;
    for (Place& place : table.GetUsed()) {
      if (place.owner != owner || !place.IsUsed()) continue;
      if (!place.isWaiting) ++running;
      if (place.isWaiting && place.process == self) own = &place;
    }
    if (!own) own = table.Add(owner);
    isTaken = own && running < limit;
    if (isTaken) own->isWaiting = false;
  });
  return isTaken;
}

bool ActionPlaces::IsCrowded(const Owner& owner, std::ptrdiff_t mostWaiting) {
  std::ptrdiff_t waiting = 0;
  WithActionTable([&](Table& table) {
    waiting = std::ranges::count_if(table.GetUsed(), [&](Place& place) {
      return place.owner == owner && place.isWaiting && place.IsUsed();
    });
  });
  return waiting >= mostWaiting;
}

pid_t ActionPlaces::GiveBack(const Owner& owner) {
  pid_t next = 0;
  const pid_t self = getpid();
  WithActionTable([&](Table& table) {
    Place *own = nullptr, *first = nullptr;
    for (Place& place : table.GetUsed()) {
      if (place.owner != owner || !place.IsUsed()) continue;
      if (!place.isWaiting) {
        if (place.process == self) own = &place;
      } else if (!first || place.number < first->number) {
        first = &place;
      }
    }
    if (own) own->Free();
    if (first) next = first->process;
  });
  return next;
}
