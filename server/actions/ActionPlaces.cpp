#include "server/actions/ActionPlaces.h"

#include <unistd.h>

#include <algorithm>
#include <span>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/SharedMutex.h"
#include "Library/VUtils/system/SharedTable.h"
#include "Library/VUtils/text/Encoding.h"

namespace {

// A process has one for each action that runs, and one with which it waits.
struct Place {
  SharedMutex life;  // held by the process, so that others learn of its end
  bool isUsed, isWaiting;
  pid_t process;
  uint64_t number;  // the smaller, the longer it has waited
  uint64_t waitingSize;
  ActionPlaces::Owner owner;

  bool IsUsed() {
    if (isUsed && life.TryLock() == 0) Free();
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

SharedTable<Table> actions;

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
  place->life.TryLock();
  place->isUsed = place->isWaiting = true;
  place->process = getpid();
  place->number = ++lastNumber;
  place->waitingSize = 0;
  place->owner = owner;
  return place;
}

}  // namespace

bool ActionPlaces::OpenTable(int* error, const char* path) {
  return actions.Open(error, path);
}

ActionPlaces::Owner ActionPlaces::Identify(const VUnicodeString& user) {
  VUnicodeString name = user;
  name.MakeLower();
  return ComputeShortHash(VUnicodeToUTF8(name));
}

bool ActionPlaces::Take(const Owner& owner, size_t limit) {
  bool isTaken = true;
  const pid_t self = getpid();
  actions.With([&](Table& table) {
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
  actions.With([&](Table& table) {
    waiting = std::ranges::count_if(table.GetUsed(), [&](Place& place) {
      return place.owner == owner && place.isWaiting && place.IsUsed();
    });
  });
  return waiting >= mostWaiting;
}

void ActionPlaces::SetWaitingSize(const Owner& owner, uint64_t size) {
  const pid_t self = getpid();
  actions.With([&](Table& table) {
    for (Place& place : table.GetUsed()) {
      if (place.owner == owner && place.isWaiting && place.process == self && place.IsUsed()) {
        place.waitingSize = size;
      }
    }
  });
}

bool ActionPlaces::IsFull(const Owner& owner) {
  constexpr uint64_t kMost = 128 << 20;  // some 300,000 uploads
  uint64_t size = 0;
  actions.With([&](Table& table) {
    for (Place& place : table.GetUsed()) {
      if (place.owner == owner && place.isWaiting && place.IsUsed()) size += place.waitingSize;
    }
  });
  return size >= kMost;
}

pid_t ActionPlaces::GiveBack(const Owner& owner) {
  pid_t next = 0;
  const pid_t self = getpid();
  actions.With([&](Table& table) {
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
