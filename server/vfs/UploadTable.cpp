#include "server/vfs/UploadTable.h"

#include <pthread.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/SharedMutex.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"

UploadTurn::Table* UploadTurn::table_ = nullptr;

static VSharedMemoryCache& GetMemory() {
  static auto& memory = *new VSharedMemoryCache;
  return memory;
}

bool UploadTurn::OpenTable(int* error, const char* path) {
  void* data;
  if (!GetMemory().OpenOrCreate(path, sizeof(Table), &data, error)) return false;
  table_ = static_cast<Table*>(data);
  if (const Access table; table) table_->memory.ChooseSecret();
  return true;
}

// ---- Entries. ----

void UploadTurn::Entry::Hold() {
  if (pthread_mutex_lock(&life) == EOWNERDEAD) pthread_mutex_consistent(&life);
}

void UploadTurn::Entry::LetGo() {
  pthread_mutex_unlock(&life);
}

// Frees the entry of a process that was killed.
bool UploadTurn::Entry::IsAlive() {
  const int result = pthread_mutex_trylock(&life);
  if (result == EBUSY) return true;
  if (result == EOWNERDEAD) pthread_mutex_consistent(&life);
  pthread_mutex_unlock(&life);
  if (isUsed && kind != Kind::Download && changed.load() != kUnchanged) LoseDownloads(file);
  return isUsed = false;
}

// ---- Access. ----

UploadTurn::Access::Access()
    : table_(UploadTurn::table_ && GetMemory().LockUnlessStuck() == 0 ? UploadTurn::table_
                                                                      : nullptr) {}

UploadTurn::Access::~Access() {
  if (table_) GetMemory().Unlock();
}

void UploadTurn::Access::TakeFileFrom(Entry& entry) const {
  entry.place = {};
  entry.file = {0, static_cast<uint64_t>(&entry - GetEntries().data())};
}

UploadTurn::Entry* UploadTurn::Access::FindRoom(const File& user) const {
  // Nobody can fill the table alone. And the system passes on 2048 locks of a process that is
  // killed, which serves one user, and leaves the others held for ever.
  constexpr auto kMostOfUser = 2000;
  const auto used = table_->GetUsed();
  const auto isHis = [&user](const Entry& e) { return e.isUsed && e.user == user; };
  const auto isHeld = [&isHis](Entry& e) { return isHis(e) && e.IsAlive(); };
  if (std::ranges::count_if(used, isHis) >= kMostOfUser &&
      std::ranges::count_if(used, isHeld) >= kMostOfUser) {
    return nullptr;
  }
  auto free = std::ranges::find_if(used, [](const Entry& e) { return !e.isUsed; });
  if (free == used.end()) free = std::ranges::find_if(used, [](Entry& e) { return !e.IsAlive(); });
  if (free != used.end()) return &*free;
  if (table_->used == Table::kLimit) return nullptr;
  Entry& entry = table_->entries[table_->used];
  InitializeRobustMutex(&entry.life);
  ++table_->used;
  return &entry;
}
