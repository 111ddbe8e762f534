#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "server/vfs/UploadMemory.h"
#include "server/vfs/UploadTurn.h"

// What the sessions of all daemons know of each other's uploads and downloads.

struct UploadTurn::Entry {
  static constexpr uint64_t kNotBegun = UINT64_MAX;
  static constexpr auto kNotOpened = Moment::max(), kUnchanged = Moment::min();

  // Held by the process that has the entry. The system passes it on when that process is killed.
  pthread_mutex_t life;
  bool refusesOthers, isShared, isTry, isSpared, isCreated, isDeleting, isLooking, isTaking,
      isResumed;
  Kind kind;
  pid_t process;
  const VirtualFileSystem* channel;
  File file, user;
  Save save;
  Place place;  // all 0 on this machine
  uint64_t begin;
  int64_t timeBefore;
  Moment asked, opened;
  Written written;
  // A writer raises `underWay` before it looks at `limit`, and a later upload lowers `limit` before
  // it looks at `underWay`. So one of them sees the other.
  std::atomic<uint64_t> limit, reached;
  std::atomic<uint32_t> underWay;
  std::atomic<bool> leavesRest;  // of an older version, behind what it has written
  std::atomic<bool> isWanted;    // somebody was refused, and nothing was written since
  bool isWhole;                  // downloads wait for its end
  std::atomic<Moment> changed;   // the file, by this upload; earlier if that is slow
  // Of a download: its file's size, and whether any of that is gone. `limit` is where the rest is
  // being written over.
  uint64_t size;
  std::atomic<bool> isGone;

  bool IsOfSave(const Save& other) const { return save == other && save != Save(); }
  // Tells a part of that save from all else that the file may hold.
  UploadMemory::Key MakeMarkOfPart(const Written& content) const;
  // Devices may append to one log in the same second. Whoever goes on behind a break has been
  // silent for longer.
  bool IsSilent() const {
    constexpr std::chrono::seconds kShortestBreak{2};
    return Moment::clock::now() - std::max(opened, changed.load()) > kShortestBreak;
  }
  bool HasWhole() const { return begin == 0 && kind == Kind::Upload; }
  // Will have it with its first byte.
  bool IsAboutToTake() const {
    return begin == kNotBegun && isWhole && !isLooking && !isTry && kind == Kind::Upload;
  }
  UploadMemory::Upload GetUpload() const { return {file, user, asked}; }
  void Hold();
  void LetGo();
  bool IsAlive();
  bool IsBusy(uint64_t from) const {
    return isDeleting || (limit <= from && reached > from && underWay > 0);
  }
};

// Sessions outlive an update of their daemon: when this changes, its file needs another name.
class UploadTurn::Table {
 public:
  Entries GetEntries();
  Entries GetEntriesOf(const File& file);
  uint64_t GetNumber(const Entry& entry) const { return &entry - entries_; }
  // For an entry of the user's; null when there is none left, or he has too many.
  Entry* FindRoom(const File& user);
  void Use(Entry& entry);  // also when its file has changed
  void Free(Entry& entry);
  void NotePart(const Entry& entry);  // of one that breaks off

  UploadMemory memory;

 private:
  static constexpr size_t kLimit = 16384;
  // Tell which entries may have a file or a user. Everybody waits for who looks through thousands
  // of entries, and these are a small part of them. 0: the entry is free.
  using Marks = uint32_t[kLimit];

  size_t used_;  // only these are looked at
  Marks files_, users_;
  Entry entries_[kLimit];
};

// The table while the lock is held. None while another process keeps the lock, as one does that was
// stopped: uploads then go on without turns, for nobody must be able to hold up all of them.
class UploadTurn::Access {
 public:
  Access();
  ~Access();
  Access(const Access&) = delete;
  Access& operator=(const Access&) = delete;

  explicit operator bool() const { return table_ != nullptr; }
  Table* operator->() const { return table_; }
  // It has no name any more, so nobody else can reach it.
  void TakeFileFrom(Entry& entry) const;

 private:
  Table* const table_;
};
