#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Paths.h"
#include "server/vfs/FileSystemHandle.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/UploadTable.h"
#include "server/vfs/VfsMessages.h"

using namespace std::chrono_literals;

// What uploads mean for those who download or list the file meanwhile.

// Whoever has written nothing for longer keeps no download waiting: his line may be dead. Nor does
// a program that writes its log by and by, for each byte makes up for no more than this.
static constexpr std::chrono::milliseconds kLongestSilence = 30s, kLongestOfByte = 1ms;

bool UploadTurn::IsBeingWritten(const Entry& other) {
  return other.isWhole && other.changed.load() != Entry::kUnchanged;
}

bool UploadTurn::KeepsDownloadsWaiting(Entry& entry) {
  const Moment changed = entry.changed;
  // A later upload may have taken all that this one could still write.
  const bool isOver = entry.limit != kEnd && entry.limit <= entry.reached;
  return changed != Entry::kUnchanged && !isOver &&
         Moment::clock::now() - changed < kLongestSilence && entry.IsAlive();
}

bool UploadTurn::MustDownloadWait() const {
  return std::ranges::any_of(table_->GetEntriesOf(entry_->file), [](Entry& other) {
    return IsBeingWritten(other) && KeepsDownloadsWaiting(other);
  });
}

bool UploadTurn::IsBeingUploaded(const File& file) {
  const Access table;
  return table && std::ranges::any_of(table->GetEntriesOf(file), [](Entry& entry) {
           return entry.isWhole &&
                  (entry.IsAboutToTake() ? entry.IsAlive() : KeepsDownloadsWaiting(entry));
         });
}

int64_t UploadTurn::FindTimeBefore(const File& file) {
  int64_t earliest = IFileHandle::kUnknownTime;
  const Access table;
  if (!table) return earliest;
  for (Entry& entry : table->GetEntriesOf(file)) {
    if (entry.isWhole && KeepsDownloadsWaiting(entry))
      earliest = std::min(earliest, entry.timeBefore);
  }
  return earliest;
}

// Such files go by their folder's path. Who reaches that by another one may just miss them.
void UploadTurn::AnnounceFile(const VString& user, const VString& path) {
  const File folder = ComputeShortHash(VGetDirectoryPart(path));
  [[maybe_unused]] const Status entered = Enter(folder, {.user = user, .kind = Kind::Making});
}

void UploadTurn::AwaitAnnounced(VString folder, std::chrono::milliseconds& patience) {
  DropLastSlash(folder);
  const File announced = ComputeShortHash(folder);
  // Whoever has needed longer works on a disk that hangs.
  const Moment end = Moment::clock::now(), begin = end - 100ms;
  const auto isAnyUnderWay = [&] {
    const Access table;
    return table && std::ranges::any_of(table->GetEntriesOf(announced), [&](Entry& entry) {
             return entry.opened > begin && entry.opened <= end && entry.IsAlive();
           });
  };
  for (; patience > 0ms && isAnyUnderWay(); patience -= 1ms) std::this_thread::sleep_for(1ms);
}

void UploadTurn::FindUploads(Files& files) {
  const Access table;
  if (!table) return;
  for (Entry& entry : table->GetEntries()) {
    if (!entry.isWhole || !KeepsDownloadsWaiting(entry)) continue;
    (entry.timeBefore == 0 ? files.newOnes : files.others).push_back(entry.file);
  }
}

static UploadMemory::Key MakeMarkOfListing(const IUser& user, const UploadTurn::File& folder) {
  return UploadMemory::MakeMark(VString(user.GetUserName()),
                                {reinterpret_cast<const char*>(folder.data()), sizeof folder});
}

void UploadTurn::NoteListing(const IUser& user, const File& folder, bool isWhole) {
  const UploadMemory::Key mark = MakeMarkOfListing(user, folder);
  const Access table;
  if (table) isWhole ? table->memory.ClearMark(mark) : table->memory.SetMark(mark);
}

bool UploadTurn::HasUnseenFiles(const IUser& user, const File& folder) {
  const UploadMemory::Key mark = MakeMarkOfListing(user, folder);
  const Access table;
  return table && table->memory.HasMark(mark, Moment::clock::now() - 1min);
}

// Those that an upload has overtaken hear of it, though that is over.
void UploadTurn::LoseDownloads(const File& file) {
  for (Entry& other : table_->GetEntriesOf(file)) {
    if (other.kind == Kind::Download && other.limit < other.size) other.isGone = true;
  }
}

void UploadTurn::TellDownloads(uint64_t from, bool isGone) const {
  for (Entry& other : table_->GetEntriesOf(entry_->file)) {
    if (other.kind == Kind::Download) other.limit = std::min<uint64_t>(other.limit, from);
  }
  if (isGone) LoseDownloads(entry_->file);
}

// Nearly always without the lock.
void UploadTurn::NoteChange(uint64_t from, uint64_t end) {
  if (!entry_->isWhole) return;
  const Moment now = Moment::clock::now(), last = entry_->changed;
  const bool isWhole = end == kEnd, isFirst = last == Entry::kUnchanged;
  const auto madeUpFor = std::min<uint64_t>(end - from, kLongestSilence / kLongestOfByte);
  const Moment reached = std::max(last, now - kLongestSilence) + madeUpFor * kLongestOfByte;
  entry_->changed = isWhole || isFirst ? now : std::min(now, reached);
  // Then downloads may have begun with the part that was there.
  const bool wasSilent = !isFirst && now - last > kLongestSilence / 2;
  if (from >= told_ && !isWhole && !wasSilent) return;
  told_ = std::min(told_, from);
  const Access table;
  if (!table) return;
  TellDownloads(from, isWhole || wasSilent);
  // Others may have got it meanwhile, and must go on seeing it.
  if (isFirst || now - last < kLongestSilence || entry_->timeBefore != 0) return;
  const auto silence = std::chrono::duration_cast<std::chrono::seconds>(now - last);
  entry_->timeBefore = ::time(nullptr) - silence.count();
}

Status UploadTurn::CheckRead(uint64_t offset, size_t& count) const {
  if (!entry_ || entry_->kind != Kind::Download) return {};
  const uint64_t limit = entry_->limit;
  if (entry_->isGone) return Status(msg::FileBeingUploaded);
  const bool isEmptied = offset + count == 0 && limit == 0 && entry_->size > 0;
  if (isEmptied) return Status(msg::FileBeingUploaded);
  if (offset + count <= limit) return {};
  if (limit >= entry_->size) {
    count = limit - std::min(limit, offset);
    return Status(count > 0 ? 0 : msg::EndOfFile);
  }
  // Some uploads write over what the file holds. A client who is ahead of that gets the old version
  // whole: he may be the one who sends it back, with a change.
  const Access table;
  if (!table) return Status(msg::FileBeingUploaded);
  const auto isAhead = [&](const Entry& other) {
    return !IsBeingWritten(other) || other.reached <= offset;
  };
  const Entries entries = table->GetEntriesOf(entry_->file);
  const bool isOld = !entry_->isGone && std::ranges::any_of(entries, IsBeingWritten) &&
                     std::ranges::all_of(entries, isAhead);
  return Status(isOld ? 0 : msg::FileBeingUploaded);
}
