#pragma once

#include <sys/stat.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "Library/VUtils/loop/Deadline.h"
#include "server/interfaces/IClientSession.h"
#include "server/vfs/Status.h"

class VFile;
class VirtualFileSystem;
struct OpenRequest;

// One upload at a time has a file, among the sessions of all daemons: two would leave a mixture,
// and tell both clients that all is well. The latest one has it from its first byte on, and those
// before it fail as soon as they write there. For a client whose connection broke tries again while
// the server still waits for the rest of what he sent first.
//
// So pieces of one file may come by several connections. The files that are open in one channel are
// meant to share.
//
// And nobody downloads what an upload is writing as a whole file: not while it writes, nor a
// mixture of what there was and what has come. That doesn't hold for SFTP and SCP, whose clients
// expect what is there, nor for what several write together or append over SFTP, such as databases
// and logs.
class UploadTurn {
 public:
  // For the master, before its first fork. The table lies in a file that the daemons have in
  // common; where there can be none, each daemon has its own. False with an errno: then there are
  // no turns.
  static constexpr char kTablePath[] = "/run/tervox-uploads.11";
  static bool OpenTable(int* error, const char* path = kTablePath);

  // What a file is known by, whatever its names.
  using File = std::array<uint64_t, 2>;
  static File Identify(const struct stat& status) { return {status.st_dev, status.st_ino}; }
  static File IdentifyOnServer(const VString& shown) { return Identify(Locate(shown)); }
  // On another server, the names that lead there. The last one stands for all of a deeper path.
  using Place = std::array<uint64_t, 12>;
  static Place Locate(std::string_view placeOnAnotherServer);
  // Only uploads are in the way of their like. Logging is to append what has an answer of its own
  // each time, and nobody ends it: a program may have its log open for days. A download is in
  // nobody's way, nor is whoever is about to make a file.
  enum class Kind { Upload, Appending, Reading, Logging, Download, Making };
  using Moment = std::chrono::steady_clock::time_point;  // all daemons have this clock in common
  // Uploads go on when their file gets another name there, or a folder above it. Before the server
  // is asked for that, which is at `sent`, the opens that are under way to both names are answered:
  // nobody would know which file they have reached. Those of this process can't be waited for.
  static void AwaitOpens(const Place& from, const Place& to);
  static void OnRenamed(const Place& from, const Place& to, Moment sent);
  static void OnDeleted(const Place& place, Moment sent);
  // See OpenRequest::version. None for an empty one.
  using Save = std::array<uint64_t, 2>;
  // Whether writes of his have no answer yet.
  static bool IsBeingSent(const IUser& user, const Place& place);
  // Whether an upload of his has the file that has fallen silent.
  static bool HasSilentTry(const IUser& user, const File& file);
  // On another server: it was deleted, or another one has its name.
  bool HasLostFile() const;

  struct Claim {
    VString user;
    const VirtualFileSystem* channel = nullptr;  // none: shares with nobody
    bool refusesOthers = false;  // of two users, the later one is refused instead of the earlier
    bool isShared = false;       // writes side by side with others that share the file
    Kind kind = Kind::Upload;
    bool isWhole = false;  // has its turn at once
    bool empties = false;  // has it later, as it isn't sure yet that the user may write the file
    bool isNew = false;    // has just made the file, which may look like one that is gone
    // Looks at the file before it takes its turn, and has none once another has written meanwhile,
    // except for an earlier try of the same save that breaks off.
    bool isLooking = false;
    Save save = {};
    bool keepsContent = false;
    bool isResumed = false;
    bool isTry = false;              // for a new file: who hears that there is one won't delete it
    bool isOpen = true;              // else SetOpen follows, and it refuses nobody before
    uint64_t size = UINT64_MAX;      // of what is downloaded, where that is known
    int64_t timeBefore = INT64_MAX;  // as IFileHandle::GetTimeBeforeUpload
    // Its client's last sign. A log-in and the user's shell may hold up an upload until a later one
    // has come and gone.
    Moment asked = std::chrono::steady_clock::now();
    bool hasHungUp = false;  // that client
  };
  // None for a client that only reads, keeps no writer out, and takes what is there.
  static std::optional<Claim> FindClaim(const VirtualFileSystem& files, const OpenRequest& request);

  UploadTurn() = default;
  ~UploadTurn();
  UploadTurn(const UploadTurn&) = delete;
  UploadTurn& operator=(const UploadTurn&) = delete;

  // Before a file is made that this enters then. Until it has entered, nobody could tell the file
  // from one that is done.
  void AnnounceFile(const VString& user, const VString& path);
  // Until all files that are in the folder by now have entered, or the patience is over.
  static void AwaitAnnounced(VString folder, std::chrono::milliseconds& patience);
  // Fails with msg::FileInUse, and a download with msg::FileBeingUploaded. An upload that goes on
  // with a file has its turn with its first write. Waits while another gives up the file and
  // deletes it.
  Status Enter(const File& file, const Claim& claim) { return Enter(file, {}, claim); }
  Status EnterOnServer(const Place& place, const Claim& claim);
  // As a download, for an open file that is copied here. `status` is that of the version it reads.
  Status EnterForCopy(VFile& source, const VString& user, struct stat& status);
  // The same for a local file that is open already, and empties it where the claim says so. ESTALE:
  // it was deleted before this had its turn. No file but a regular one has turns.
  Status EnterOpen(VFile& file, const Claim& claim, bool isNew, bool mayBeGone = true);
  // Calls `open`, which opens a file and enters, again while it answers ESTALE. The last time it
  // gets false for `mayBeGone`: some file systems know of no file how many names it has.
  template <class Open>
  static Status OpenInTurn(const Open& open) {
    Status status(ESTALE);
    for (int tries = 3; tries > 0 && status.GetId() == ESTALE; --tries) status = open(tries > 1);
    return status;
  }
  void SetOpen(bool refusesOthers);
  bool HasRivals() const;
  bool HasBusyRivalsHere()
      const;                  // in this process, whose writes to another server aren't answered
  bool IsDownloaded() const;  // at this moment, by the same user
  // A new file, written in this turn, has taken the name of the one that the turn is of.
  void NoteSuccessor(const struct stat& file) const;
  // Such a file is that of the upload to which this one has lost.
  void NoteWinner(const struct stat& file) const;
  // Ends what others write from that byte on, and waits until nothing of it is under way. Fails
  // when a still later upload has come, and when another process is stuck.
  Status Take(uint64_t from);
  // Whether the file is what an earlier try of the same save has written of it.
  bool HasPartOfSave(VFile& file) const;
  // For a client who would not replace a file. What he has created he may replace with his next
  // try, while the earlier one is still under way. That ends it, and answers what it has written:
  // who finds another file there leaves it alone.
  void SetCreated();
  struct Written {
    uint64_t size = 0;
    int64_t seconds = 0;
    uint32_t nanoseconds = 0;
    bool operator==(const Written&) const = default;
  };
  static Written Look(const struct stat& status);
  void SetWritten(const Written& written);
  std::optional<Written> TakeOwnTry();

  // Around each write, which fails with msg::UploadReplaced where another upload has the file, and
  // with ECANCELED once the client has left.
  Status BeginWrite(uint64_t offset, uint64_t size);
  void EndWrite();
  // The same around a change of the whole file, such as emptying it.
  Status BeginChange();
  void EndChange();
  template <class Change>
  Status ChangeWhole(const Change& change) {
    Status status = BeginChange();
    if (!status) return status;
    status = change();
    EndChange();
    return status;
  }
  Status Empty(VFile& file);
  void NoteCut();  // nothing of an older version is left
  // Whether another upload has what was written here.
  bool IsReplaced() const;
  // The same as the last word. Whoever had written all before another came is no loser: it is as if
  // that one had begun later. False ends the turn, and nobody can take the file for one that is
  // still being written.
  bool IsReplacedAtEnd();

  // By an upload that has ended, or has begun.
  static bool HasBeenStoredSince(const File& file, Moment moment);
  static bool HasBeenStoredSince(const Place& place, Moment moment) {
    return HasBeenStoredSince(Identify(place), moment);
  }
  static bool IsBeingUploaded(const File& file);    // as a whole, though nothing may have come yet
  static int64_t FindTimeBefore(const File& file);  // as IFileHandle::GetTimeBeforeUpload
  // The user has fetched all of it, or given it its name, and may delete it.
  static void ForgetLosses(const IUser& user, const File& file);
  // Those for which downloads wait.
  struct Files {
    std::vector<File> newOnes;  // that nobody has had whole yet
    std::vector<File> others;
  };
  static void FindUploads(Files& files);  // adds those of this moment
  // Some clients delete what they take for their part when an upload has failed. The first time
  // after another one has taken the file from this user, it is that one's.
  static bool HasJustLost(const IUser& user, int folder, const char* name);
  static bool HasJustLost(const IUser& user, const Place& place) {
    return HasJustLost(user, Identify(place));
  }

  // Chromium by itself sends a request again whose refusal it hasn't read, and would replace what
  // the earlier one has lost to.
  static void NoteReplaced(const IUser& user, std::string_view request);
  static bool HasBeenReplaced(const IUser& user, std::string_view request);

  // Lists for some clients leave new files out. Who takes the folder for empty and is refused its
  // deletion may ask again until they are whole: for a minute he must look again first.
  static void NoteListing(const IUser& user, const File& folder, bool isWhole);
  static bool HasUnseenFiles(const IUser& user, const File& folder);

  // For a download, behind each read: fails with msg::FileBeingUploaded when an upload may have
  // written any of it since the file was opened. What was only appended since isn't counted in.
  Status CheckRead(uint64_t offset, size_t& count) const;

  // Before this deletes what it has written, or cuts it off. Whoever opens the file meanwhile waits
  // for the end of this turn. False when the file is another upload's, or open for one.
  bool BeginDeletion();

 private:
  static constexpr uint64_t kEnd = UINT64_MAX;

  struct Entry;
  class Table;
  using Entries = std::vector<std::reference_wrapper<Entry>>;
  class Access;

  static File Identify(const Place& place);
  static bool HasJustLost(const IUser& user, const File& file);
  Status Enter(const File& file, const Place& place, const Claim& claim);

  void AwaitOthers();

  // These are called while the lock is held.
  bool IsRival(const Entry& other) const;  // of the same file
  bool IsEarlierTryOf(const Entry& other) const;
  bool ResumesTry(const Entry& other) const;
  Entries FindRivals() const;  // those who may get in its way
  bool IsRefusedFor(Entry& other) const;
  bool MustNotAppend() const;
  bool IsLate(const Claim& claim) const;
  void NoteLoss() const;
  Status RefuseWrite();
  void Replace(uint64_t from);
  bool IsAwaited(Entry& other) const;
  bool MustWait() const;
  void KillStoppedRivals() const;
  void Leave(bool isStored = false);
  void End();
  void Abandon();
  static bool KeepsDownloadsWaiting(Entry& entry);
  static bool IsBeingWritten(const Entry& other);
  bool MustDownloadWait() const;
  void TellDownloads(uint64_t from, bool isGone) const;
  static void LoseDownloads(const File& file);

  Status WaitForRivals() const;
  Status Begin(uint64_t offset, uint64_t end);
  void SettleChange();
  void NoteChange(uint64_t from, uint64_t end);

  static Table* table_;

  uint64_t reached_ = 0;    // by writes: what the entry has again after the last change
  int changes_ = 0;         // under way
  bool isRefused_ = false;  // for a later upload
  uint64_t told_ = kEnd;    // downloads know that it writes from here on
  Entry* entry_ = nullptr;  // null before Enter, and when there is no table or no room in it
  SessionPointer session_;  // that of the claim's channel
  int probing_ = 0;         // for as many looks
  Deadline nextLook_;
};
