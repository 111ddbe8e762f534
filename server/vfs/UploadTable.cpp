/*
 * Shares one table of running uploads and downloads among processes, under one lock that Access
 * takes and releases. An entry's own mutex shows whether its process still has it, and whoever
 * finds it free clears up. A newcomer calls FindRoom and Hold, fills in the fields and calls Use,
 * all under one Access. Arrays of marks narrow a search before whole entries are read.
 */
#include "server/vfs/UploadTable.h"

#include <pthread.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "CommonCrypto/Hasher.h"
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
  // Access reads `table_`, so that is set first. The lock keeps two daemons from choosing
  // different secrets at once.
  if (const Access table; table) table_->memory.ChooseSecret();
  return true;
}

// ---- Entries. ----

void UploadTurn::Entry::Hold() {
  // The mutex is locked in this case too, but unless its state is declared consistent, the next
  // unlock makes it unusable for good.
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
  if (kind != Kind::Download && changed.load() != kUnchanged) LoseDownloads(file);
  table_->NotePart(*this);
  table_->Free(*this);
  return false;
}

UploadMemory::Key UploadTurn::Entry::MakeMarkOfPart(const Written& content) const {
  // All are widened to 64 bits, so no padding with chance contents gets into the hash.
  const uint64_t text[] = {file[0],
                           file[1],
                           save[0],
                           save[1],
                           content.size,
                           static_cast<uint64_t>(content.seconds),
                           content.nanoseconds};
  return ComputeShortHash({reinterpret_cast<const char*>(text), sizeof text});
}

// ---- The table. ----

static uint32_t MakeMark(const UploadTurn::File& key) {
  // Never 0, which means a free entry. Keys {6, 4} and {7, 4} both give 11, so a match must be
  // confirmed with the full key.
  return static_cast<uint32_t>(key[0] + key[1]) | 1;
}

static constexpr size_t kBlock = 64;

static bool HasMark(std::span<const uint32_t, kBlock> marks, uint32_t wanted) {
  uint32_t found = 0;
  for (const uint32_t mark : marks) found |= mark == wanted;  // several at a time
  return found != 0;
}

UploadTurn::Entries UploadTurn::Table::GetEntries() {
  Entries entries;
  for (size_t i = 0; i < used_; ++i) {
    if (users_[i] != 0) entries.emplace_back(entries_[i]);
  }
  return entries;
}

UploadTurn::Entries UploadTurn::Table::GetEntriesOf(const File& file) {
  // Whole blocks are read, even behind `used_`: with 70 entries in use, 128 marks. Those behind it
  // are 0 and match nothing.
  static_assert(kLimit % kBlock == 0);
  const uint32_t mark = MakeMark(file);
  Entries entries;
  for (size_t begin = 0; begin < used_; begin += kBlock) {
    if (!HasMark(std::span<const uint32_t, kBlock>(files_ + begin, kBlock), mark)) continue;
    for (size_t i = begin; i < begin + kBlock; ++i) {
      if (files_[i] == mark && entries_[i].file == file) entries.emplace_back(entries_[i]);
    }
  }
  return entries;
}

UploadTurn::Entry* UploadTurn::Table::FindRoom(const File& user) {
  // Nobody can fill the table alone. And the system passes on 2048 locks of a process that is
  // killed, which serves one user, and leaves the others held for ever.
  constexpr auto kMostOfUser = 2000;
  const auto isHeldByHim = [&user](Entry& entry) { return entry.user == user && entry.IsAlive(); };
  // The quick count may include other users with the same mark. Only when it reaches the limit are
  // the entries themselves checked, which also frees his dead ones.
  if (std::count(users_, users_ + used_, MakeMark(user)) >= kMostOfUser &&
      std::ranges::count_if(GetEntries(), isHeldByHim) >= kMostOfUser) {
    return nullptr;
  }
  const auto findFree = [this] { return std::find(users_, users_ + used_, 0u) - users_; };
  size_t free = findFree();
  // Processes that were killed may have left some.
  const auto isFreed = [](Entry& entry) { return !entry.IsAlive(); };
  if (free == kLimit && std::ranges::any_of(entries_, isFreed)) free = findFree();
  if (free == kLimit) return nullptr;
  // A gap further down keeps the mutex it has. Either way the entry counts as free until Use marks
  // it.
  if (free == used_) {
    InitializeRobustMutex(&entries_[free].life);
    ++used_;
  }
  return &entries_[free];
}

void UploadTurn::Table::Use(Entry& entry) {
  files_[GetNumber(entry)] = MakeMark(entry.file);
  users_[GetNumber(entry)] = MakeMark(entry.user);
}

void UploadTurn::Table::Free(Entry& entry) {
  files_[GetNumber(entry)] = users_[GetNumber(entry)] = 0;
  // Or many uploads at once would slow down all later ones.
  while (used_ > 0 && users_[used_ - 1] == 0) --used_;
}

void UploadTurn::Table::NotePart(const Entry& entry) {
  const bool hasFile = entry.HasWhole() && entry.limit == kEnd;
  if (hasFile && entry.save != Save()) memory.SetMark(entry.MakeMarkOfPart(entry.written));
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
  // The number differs for each entry, so no two get the same key. Without Use, the old mark would
  // hide the entry from a search for the new key.
  entry.file = {0, table_->GetNumber(entry)};
  table_->Use(entry);
}
