#include "server/vfs/UploadTurn.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/SharedMutex.h"
#include "Library/VUtils/system/VFile.h"
#include "server/vfs/UploadTable.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

using namespace std::chrono_literals;

std::optional<UploadTurn::Claim> UploadTurn::FindClaim(const VirtualFileSystem& files,
                                                       const OpenRequest& request) {
  const VString user(files.GetSession().GetUser()->GetUserName());
  if (request.isDownload) return Claim{.user = user, .kind = Kind::Download};
  const bool empties = IsEmptying(request.flags);
  const bool isSftp = files.GetProtocol() == VirtualFileSystem::Protocol::Sftp;
  const Kind kind = IsOnlyAppending(request.access) ? isSftp ? Kind::Logging : Kind::Appending
                    : IsWriting(request.access) || empties ? Kind::Upload
                                                           : Kind::Reading;
  const bool refusesOthers = request.flags & open_flag::kBlockWrite;
  if (kind == Kind::Reading && !refusesOthers) return {};
  // Only SFTP's clients can share a file.
  const bool isShared = !refusesOthers && isSftp;
  return Claim{
      .user = user,
      .channel = &files,
      .refusesOthers = refusesOthers,
      .isShared = isShared,
      .kind = kind,
      .isWhole = empties,
      .save = request.version.empty() ? Save() : UploadMemory::MakeMark(user, request.version),
      .keepsContent = request.keepsContent,
      .isResumed = request.isResumed,
      .isTry = request.isTry,
      .asked = files.GetSession().GetLastSign(),
      .hasHungUp = files.GetSession().HasClientHungUp()};
}

UploadTurn::~UploadTurn() {
  End();
}

void UploadTurn::End() {
  if (!entry_) return;
  const Access table;
  table ? Leave() : Abandon();
}

// Without the lock. The next to look at the entry finds that nobody has it.
void UploadTurn::Abandon() {
  nextLook_.Cancel();
  std::exchange(entry_, nullptr)->LetGo();
}

// ---- Rivals. ----

bool UploadTurn::IsRival(const Entry& other) const {
  const bool isDownload = other.kind == Kind::Download || entry_->kind == Kind::Download;
  if (&other == entry_ || isDownload) return false;
  const bool isSameChannel =
      other.process == entry_->process && other.channel && other.channel == entry_->channel;
  const bool isAlike = other.kind != Kind::Upload && entry_->kind != Kind::Upload &&
                       (other.kind == Kind::Reading) == (entry_->kind == Kind::Reading);
  return !isSameChannel && (!isAlike || ResumesTry(other)) && !(other.isShared && entry_->isShared);
}

bool UploadTurn::IsEarlierTryOf(const Entry& other) const {
  return other.IsOfSave(entry_->save) && other.asked >= entry_->asked;
}

bool UploadTurn::ResumesTry(const Entry& other) const {
  return other.isResumed && entry_->isResumed && other.user == entry_->user && other.IsSilent();
}

UploadTurn::Entries UploadTurn::FindRivals() const {
  Entries rivals = table_->GetEntriesOf(entry_->file);
  std::erase_if(rivals, [this](const Entry& other) { return !IsRival(other); });
  return rivals;
}

Status UploadTurn::Enter(const File& file, const Place& place, const Claim& claim) {
  const File user = ComputeShortHash(claim.user);
  {
    const Access table;
    if (entry_) table ? Leave() : Abandon();
    Entry* const entry = table ? table->FindRoom(user) : nullptr;
    if (!entry) return {};
    entry->Hold();
    entry->refusesOthers = claim.refusesOthers;
    entry->isShared = claim.isShared;
    entry->kind = claim.kind;
    entry->isTry = claim.isTry;
    entry->isSpared = entry->isCreated = entry->isDeleting = false;
    entry->isLooking = claim.isLooking;
    entry->isTaking = false;
    entry->isResumed = claim.isResumed;
    entry->process = getpid();
    entry->channel = claim.channel;
    entry->file = file;
    entry->place = place;
    entry->user = user;
    entry->save = claim.save;
    entry->begin = Entry::kNotBegun;
    entry->timeBefore = claim.timeBefore;
    entry->asked = claim.asked;
    entry->opened = claim.isOpen ? Moment::clock::now() : Entry::kNotOpened;
    entry->written = {};
    entry->limit = kEnd;
    entry->reached = 0;
    entry->underWay = 0;
    entry->leavesRest = claim.keepsContent && !claim.isNew;
    entry->isWanted = false;
    entry->isWhole = claim.kind == Kind::Appending ||
                     (claim.kind == Kind::Upload && (claim.isWhole || !claim.isShared));
    entry->changed = claim.isNew ? Moment::clock::now() : Entry::kUnchanged;
    entry->size = claim.size;
    entry->isGone = false;
    table->Use(*entry);
    entry_ = entry;
    reached_ = 0;
    told_ = kEnd;
    isRefused_ = false;
    if (claim.kind == Kind::Download && MustDownloadWait()) {
      Leave();
      return Status(msg::FileBeingUploaded);
    }
    if (std::ranges::count_if(FindRivals(), [this](Entry& e) { return IsRefusedFor(e); }) ||
        MustNotAppend()) {
      if (claim.kind != Kind::Reading) NoteLoss();
      Leave();
      return Status(msg::FileInUse);
    }
    if (((claim.isWhole && !claim.isNew) || claim.empties) && IsLate(claim)) {
      if (!claim.hasHungUp && !claim.isTry) NoteLoss();
      Leave();
      return Status(msg::UploadReplaced);
    }
    // The system gives a new file the number of one that is gone.
    if (claim.isNew) table_->memory.ForgetLosses(file);
    if (claim.channel) session_ = SessionPointer::Retain(&claim.channel->GetSession());
    AwaitOthers();
    entry->refusesOthers = claim.refusesOthers && claim.isOpen;
    // What it takes over from them is no version.
    for (Entry& other : FindRivals()) {
      if (!other.isWhole || !KeepsDownloadsWaiting(other)) continue;
      entry->timeBefore = std::min(entry->timeBefore, other.timeBefore);
    }
    // Whoever never sends a byte is to harm nobody.
    const bool beginsLater = claim.keepsContent && !claim.isNew;
    if (claim.isWhole && !beginsLater) Replace(0);
    if (!MustWait()) return {};
  }
  return WaitForRivals();
}

// Whoever has made it may not have entered yet.
static bool IsJustMade(const struct stat& file) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  const auto age = std::chrono::seconds(now.tv_sec - file.st_ctim.tv_sec) +
                   std::chrono::nanoseconds(now.tv_nsec - file.st_ctim.tv_nsec);
  return file.st_size == 0 && age > -100ms && age < 100ms;
}

Status UploadTurn::EnterOpen(VFile& file, const Claim& claim, bool isNew, bool mayBeGone) {
  struct stat found;
  if (!file.GetStatus(&found)) return Status::FromSystemResult(false);
  if (!S_ISREG(found.st_mode)) {
    End();
    return {};
  }
  Claim whole = claim;
  whole.isWhole |= isNew;
  whole.isNew = isNew;
  const auto enter = [&] {
    whole.size = found.st_size;
    whole.timeBefore = isNew ? 0 : std::max<int64_t>(found.st_mtim.tv_sec, 1);
    return Enter(Identify(found), whole);
  };
  Status status = enter();
  if (!status) return status;
  if (claim.kind == Kind::Download) {
    // An upload may just have ended, and who reads must know how much there is. Whoever goes on
    // changing the file, be it only its mode, is not to hold him up.
    for (int tries = 20; status && tries > 0; --tries) {
      if (!file.GetStatus(&found)) return Status::FromSystemResult(false);
      const bool isSame = found.st_size == static_cast<off_t>(whole.size);
      if (isSame && !IsJustMade(found)) break;
      if (isSame) std::this_thread::sleep_for(5ms);
      status = enter();
    }
    return status;
  }
  // Somebody may have found a new file first, and written to it.
  if (isNew) return HasRivals() ? Empty(file) : status;
  if (mayBeGone && file.GetStatus(&found) && found.st_nlink == 0) return Status(ESTALE);
  return claim.isWhole && !claim.keepsContent ? Empty(file) : status;
}

Status UploadTurn::EnterForCopy(VFile& source, const VString& user, struct stat& status) {
  const Status entered = EnterOpen(source, {.user = user, .kind = Kind::Download}, /*isNew=*/false);
  return entered && !source.GetStatus(&status) ? Status::FromSystemResult(false) : entered;
}

bool UploadTurn::IsRefusedFor(Entry& other) const {
  // An editor may have its file open for days, and keeps nobody out.
  const bool isKeptOut = other.refusesOthers || (entry_->refusesOthers && !other.isShared);
  const bool isOver = other.limit == 0 && other.kind != Kind::Reading;  // by a later upload
  const bool isRefused = isKeptOut && !isOver && other.user != entry_->user && other.IsAlive();
  if (isRefused) other.isWanted = true;
  return isRefused;
}

// What an upload leaves behind it until its end is of an older version. Whoever appends to that
// would end the upload, and his line would follow a mixture.
bool UploadTurn::MustNotAppend() const {
  if (entry_->kind != Kind::Appending && entry_->kind != Kind::Logging) return false;
  return std::ranges::count_if(FindRivals(), [](Entry& other) {
    const bool isInTheWay = other.leavesRest && other.HasWhole() && KeepsDownloadsWaiting(other);
    if (isInTheWay) other.isWanted = true;
    return isInTheWay;
  });
}

// A client whose line is dead would keep them out for hours.
void UploadTurn::AwaitOthers() {
  constexpr uint32_t kSeconds = 5;
  constexpr int kLooksWhileProbing = 6;  // as long as a dead line takes to end, and a little more
  if (!session_) return;
  nextLook_.Set(kSeconds, [this] {
    if (entry_->isWanted.exchange(false)) probing_ = kLooksWhileProbing;
    if (probing_ > 0) session_->ProbeClient(--probing_ > 0);
    AwaitOthers();
  });
}

// Clocks count some milliseconds at a time. Of two uploads so close, that of a client who has hung
// up is the earlier: he may have come back with the other at once.
bool UploadTurn::IsLate(const Claim& claim) const {
  const Moment latest = claim.asked + (claim.hasHungUp ? -10ms : 50ms);
  return table_->memory.HasEnded(entry_->file, latest) ||
         std::ranges::any_of(FindRivals(), [&](Entry& other) {
           return other.asked > latest && (other.HasWhole() || other.IsAboutToTake()) &&
                  other.IsAlive();
         });
}

bool UploadTurn::HasSilentTry(const IUser& user, const File& file) {
  const File name = ComputeShortHash(VString(user.GetUserName()));
  const Access table;
  return table && std::ranges::any_of(table->GetEntriesOf(file), [&name](Entry& entry) {
           return (entry.isResumed || entry.HasWhole()) && entry.user == name &&
                  entry.limit == kEnd && entry.IsSilent() && entry.IsAlive();
         });
}

bool UploadTurn::HasBeenStoredSince(const File& file, Moment moment) {
  const Access table;
  return table && (table_->memory.HasEnded(file, moment) ||
                   std::ranges::any_of(table->GetEntriesOf(file), [&](Entry& entry) {
                     return entry.HasWhole() && entry.asked > moment && entry.IsAlive();
                   }));
}

void UploadTurn::NoteWinner(const struct stat& file) const {
  const Access table;
  if (!entry_ || !table || entry_->isSpared) return;
  const UploadMemory::Upload lost = {Identify(file), entry_->user, entry_->asked};
  table_->memory.NoteLoss(lost, Moment::clock::now());
}

// To whom it is told now.
void UploadTurn::NoteLoss() const {
  if (entry_->isSpared) return;
  table_->memory.NoteLoss(entry_->GetUpload(), Moment::clock::now());
}

Status UploadTurn::RefuseWrite() {
  const Access table;
  if (table && !std::exchange(isRefused_, true)) NoteLoss();
  return Status(msg::UploadReplaced);
}

bool UploadTurn::HasJustLost(const IUser& user, int folder, const char* name) {
  struct stat found;
  return fstatat(folder, name, &found, AT_SYMLINK_NOFOLLOW) == 0 &&
         HasJustLost(user, Identify(found));
}

bool UploadTurn::HasJustLost(const IUser& user, const File& file) {
  const Access table;
  return table && table_->memory.TakeLoss(file, ComputeShortHash(VString(user.GetUserName())));
}

void UploadTurn::ForgetLosses(const IUser& user, const File& file) {
  const Access table;
  if (table) table->memory.ForgetLosses(file, ComputeShortHash(VString(user.GetUserName())));
}

void UploadTurn::NoteReplaced(const IUser& user, std::string_view request) {
  const UploadMemory::Key mark = UploadMemory::MakeMark(VString(user.GetUserName()), request);
  const Access table;
  if (table && !table->memory.HasMark(mark, Moment::clock::now() - 1min)) {
    table->memory.SetMark(mark);
  }
}

bool UploadTurn::HasBeenReplaced(const IUser& user, std::string_view request) {
  const Access table;
  return table &&
         table->memory.HasMark(UploadMemory::MakeMark(VString(user.GetUserName()), request),
                               Moment::clock::now() - 1min);
}

void UploadTurn::NoteSuccessor(const struct stat& file) const {
  const Access table;
  if (entry_ && table) table_->memory.NoteEnd({Identify(file), entry_->user, entry_->asked});
}

void UploadTurn::Leave(bool isStored) {
  if (entry_->HasWhole()) table_->memory.NoteEnd(entry_->GetUpload());
  // He has no reason to delete it, or won't hear of one.
  const bool isNoLoser = isStored || (!isRefused_ && session_ && session_->HasClientHungUp());
  const bool isOvertaken = entry_->kind == Kind::Upload && entry_->limit != kEnd;
  if (isNoLoser && isOvertaken) table_->memory.ForgetLoss(entry_->GetUpload());
  const bool hasFile = isStored && !isOvertaken && entry_->begin != Entry::kNotBegun;
  if (hasFile) table_->memory.ForgetEarlierLosses(entry_->GetUpload());
  if (entry_->begin != Entry::kNotBegun) {
    for (Entry& other : FindRivals()) {
      if (other.isLooking && (isStored || !IsEarlierTryOf(other))) other.limit = 0;
      if (other.isTaking && entry_->written != Written()) other.written = entry_->written;
    }
  }
  if (told_ != kEnd) LoseDownloads(entry_->file);
  if (!isStored) table_->NotePart(*entry_);
  entry_->isLooking = false;
  table_->Free(*entry_);
  entry_->LetGo();
  entry_ = nullptr;
  nextLook_.Cancel();
  if (std::exchange(probing_, 0) > 0) session_->ProbeClient(false);
}

void UploadTurn::SetOpen(bool refusesOthers) {
  if (!entry_) return;
  entry_->opened = Moment::clock::now();
  entry_->refusesOthers = refusesOthers;
}

bool UploadTurn::HasRivals() const {
  const Access table;
  return entry_ && table && std::ranges::any_of(FindRivals(), [](const Entry& other) {
           return other.kind != Kind::Reading;
         });
}

bool UploadTurn::HasBusyRivalsHere() const {
  const Access table;
  return entry_ && table && std::ranges::any_of(FindRivals(), [this](const Entry& other) {
           return other.process == entry_->process && other.IsBusy(entry_->begin);
         });
}

bool UploadTurn::IsDownloaded() const {
  const Access table;
  return entry_ && table &&
         std::ranges::any_of(table->GetEntriesOf(entry_->file), [this](Entry& other) {
           return other.kind == Kind::Download && other.user == entry_->user && other.IsAlive();
         });
}

void UploadTurn::Replace(uint64_t from) {
  // A mount may just be about to close its file. Whoever waits longer has given it up.
  const Moment givenUp = Moment::clock::now() + 1s;
  // What begins behind this may be a later piece of the same file. Who begins at its start writes
  // all of it.
  const bool isWhole = from == 0 && entry_->begin == Entry::kNotBegun;
  entry_->begin = from;
  entry_->isLooking = false;
  for (Entry& other : FindRivals()) {
    if (other.kind == Kind::Logging) continue;
    if (!isWhole && other.begin > from && !other.isLooking && !ResumesTry(other)) continue;
    if (other.IsAboutToTake() && other.asked > entry_->asked) continue;
    if (other.isLooking && IsEarlierTryOf(other)) continue;
    const bool hadAll = other.limit == kEnd;
    // What that one has begun is a part until this one has written all.
    const bool leavesPart = other.isWhole && KeepsDownloadsWaiting(other);
    if (leavesPart && entry_->changed.load() == Entry::kUnchanged) {
      entry_->changed = Moment::clock::now();
    }
    other.limit = other.isLooking ? 0 : std::min<uint64_t>(other.limit, from);
    const bool isOvertaken = other.limit == 0 || other.reached > other.limit;
    // Two devices of one user who both want to make the file, as a lock: the loser hears of it, and
    // the winner may delete it.
    if (other.isTry && entry_->isTry && other.user == entry_->user) {
      other.isSpared = true;
    } else if (hadAll && isOvertaken && other.kind == Kind::Upload) {
      table_->memory.NoteLoss(other.GetUpload(), givenUp);
    }
  }
}

bool UploadTurn::IsAwaited(Entry& other) const {
  return other.process != entry_->process && other.IsBusy(entry_->begin) && other.IsAlive();
}

bool UploadTurn::MustWait() const {
  return std::ranges::any_of(FindRivals(), [this](Entry& other) { return IsAwaited(other); });
}

void UploadTurn::KillStoppedRivals() const {
  for (Entry& other : FindRivals()) {
    if (IsAwaited(other)) KillIfStopped(other.process);
  }
}

Status UploadTurn::Take(uint64_t from) {
  {
    const Access table;
    if (!entry_ || !table) return {};
    if (from >= entry_->limit) return Status(msg::UploadReplaced);
    if (MustNotAppend()) return Status(msg::FileInUse);
    Replace(from);
    if (!MustWait()) return {};
  }
  return WaitForRivals();
}

// Their last write may hang with its disk, or be on its way to another server. A process that its
// user has stopped in the middle of one would hang for ever.
Status UploadTurn::WaitForRivals() const {
  constexpr auto kPause = 1ms, kLongestWait = 20000ms;
  for (auto waited = 0ms; waited < kLongestWait; waited += kPause) {
    {
      const Access table;
      if (!table || !MustWait()) return {};
      if (waited % 1000ms == 999ms) KillStoppedRivals();
    }
    std::this_thread::sleep_for(kPause);
  }
  return Status(msg::FileInUse);
}

bool UploadTurn::HasPartOfSave(VFile& file) const {
  if (!entry_ || entry_->save == Save()) return false;
  struct stat found;
  const auto isWriting = [&](Entry& other) {
    return other.IsOfSave(entry_->save) && other.HasWhole() && other.limit == kEnd &&
           other.IsAlive() && (other.underWay > 0 || other.written == Look(found));
  };
  // It may write between the two looks.
  for (int tries = 3; tries > 0 && file.GetStatus(&found); --tries) {
    const Access table;
    if (table && (std::ranges::count_if(FindRivals(), isWriting) > 0 ||
                  table->memory.HasMark(entry_->MakeMarkOfPart(Look(found))))) {
      return true;
    }
  }
  return false;
}

void UploadTurn::SetCreated() {
  if (entry_) entry_->isCreated = true;
}

UploadTurn::Written UploadTurn::Look(const struct stat& status) {
  return {static_cast<uint64_t>(status.st_size), status.st_mtim.tv_sec,
          static_cast<uint32_t>(status.st_mtim.tv_nsec)};
}

void UploadTurn::SetWritten(const Written& written) {
  if (entry_ && (entry_->isCreated || entry_->save != Save())) entry_->written = written;
}

std::optional<UploadTurn::Written> UploadTurn::TakeOwnTry() {
  Entry* earlier;
  {
    const Access table;
    if (!entry_ || !table) return {};
    const Entries rivals = FindRivals();
    // One that is about to begin with the file itself hasn't told yet how it leaves it.
    const auto found = std::ranges::find_if(rivals, [this](const Entry& other) {
      return other.isCreated && other.user == entry_->user && other.limit == kEnd &&
             other.written != Written();
    });
    if (found == rivals.end() || entry_->limit == 0) return {};
    earlier = &found->get();
    // Those that it has ended itself tell nothing any more when they leave.
    for (Entry& other : rivals) {
      if (&other != earlier) other.written = {};
    }
    Replace(0);
    entry_->isTaking = true;
  }
  const Status alone = WaitForRivals();
  const Access table;
  entry_->isTaking = false;
  if (!alone || !table) return {};
  entry_->isCreated = true;
  // The other may have left meanwhile, and somebody else have his entry.
  const Written left = std::exchange(entry_->written, {});
  return left == Written() ? earlier->written : left;
}

// ---- Writing. ----

Status UploadTurn::BeginWrite(uint64_t offset, uint64_t size) {
  // The client was never told that this is here, and may be back to send it again from the size
  // that the file has now.
  if (session_ && session_->IsEnding()) return Status(ECANCELED);
  if (entry_ && entry_->isWanted) entry_->isWanted = false;
  const uint64_t end = size > kEnd - offset ? kEnd : offset + size;
  reached_ = std::max(reached_, end);
  return Begin(offset, end);
}

Status UploadTurn::Begin(uint64_t offset, uint64_t end) {
  if (!entry_) return {};
  // Whoever writes here and there takes what he comes to. Once a later upload has come, he has what
  // that leaves him.
  const bool isFirst = entry_->begin == Entry::kNotBegun || entry_->kind == Kind::Logging;
  if (isFirst || (offset < entry_->begin && entry_->limit == kEnd)) {
    if (Status turn = Take(offset); !turn) {
      return turn.GetId() == msg::UploadReplaced ? RefuseWrite() : turn;
    }
  }
  ++entry_->underWay;
  if (end > entry_->reached) entry_->reached = end;
  if (end <= entry_->limit) {
    NoteChange(offset, end);
    return {};
  }
  EndWrite();
  return RefuseWrite();
}

void UploadTurn::EndWrite() {
  if (entry_) --entry_->underWay;
}

Status UploadTurn::BeginChange() {
  if (!entry_) return {};
  ++changes_;
  Status status = Begin(0, kEnd);
  if (!status) SettleChange();
  return status;
}

void UploadTurn::NoteCut() {
  if (entry_) entry_->leavesRest = false;
}

void UploadTurn::EndChange() {
  if (!entry_) return;
  NoteCut();
  SettleChange();
  EndWrite();
}

void UploadTurn::SettleChange() {
  if (--changes_ == 0) entry_->reached = reached_;
}

Status UploadTurn::Empty(VFile& file) {
  return ChangeWhole([&file] { return Status::FromSystemResult(file.Truncate()); });
}

bool UploadTurn::IsReplaced() const {
  return entry_ && entry_->reached > entry_->limit;
}

bool UploadTurn::IsReplacedAtEnd() {
  if (!entry_) return false;
  const Access table;
  // Of a try that had nothing to write yet, the next one has the file all the same. And of two who
  // save one version, only one has replaced it.
  const bool isOneOfTwo = entry_->isCreated || entry_->save != Save();
  if (isRefused_ || (isOneOfTwo && entry_->limit == 0)) return true;
  entry_->save = {};  // it is no part, even if the table can't be had now
  if (table) Leave(/*isStored=*/true);
  return false;
}

// ---- Deletion. ----

bool UploadTurn::BeginDeletion() {
  if (!entry_ || entry_->isDeleting) return true;
  const Access table;
  // Whoever has the file open may be about to write.
  const auto isInUse = [](Entry& other) { return other.kind != Kind::Reading && other.IsAlive(); };
  return entry_->isDeleting =
             table && entry_->limit == kEnd && std::ranges::none_of(FindRivals(), isInUse);
}
