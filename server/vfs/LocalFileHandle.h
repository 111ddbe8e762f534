#pragma once

#include "Library/VUtils/loop/Deadline.h"
#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/Replacement.h"
#include "server/vfs/UploadTurn.h"

// An open local file. Every operation runs its completion before it returns.
class LocalFileHandle : public IFileHandle {
 public:
  explicit LocalFileHandle(VirtualFileSystem& owner) : IFileHandle(owner) {}

  // Opens in the identity in force, which owns a new file and is used for all later operations.
  Status Open(const VString& path, const OpenRequest& request, Links links);

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void WriteData(SSH2::SSHPacket::Bytes data, IUnknown* holder, uint64_t offset,
                 StatusCompletion done) override;
  void Sync(StatusCompletion done) override;
  int64_t GetTimeBeforeUpload() const override;
  bool HasBeenStoredSince(IClientSession::Moment moment) const override;
  bool HasLostName() const override { return turn_ && FindPresentPath(file_) != place_; }
  void CutWhenBroken() override;
  Status CutOffRest() override;
  void Hash(const char* algorithm, uint64_t offset, uint64_t length,
            Completion<std::vector<uint8_t>> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;

 protected:
  Status ReadAt(std::span<uint8_t> buffer, uint64_t offset, Counting counting, size_t& count);
  Status CheckRegularFile() const { return Status::FromSystemResult(IsRegularFile(file_)); }
  // Between the blocks of a whole file, which may be sparse and take days to read.
  Status CheckStillWanted() const;

 private:
  void RunWithOpenersUid(const std::function<void()>& work) const;

  Status OpenFile(const char* path, uint32_t access, const OpenRequest& request);
  Status OpenReplacement(const VString& path, const OpenRequest& request, Links links);
  Status TakeTurn(const OpenRequest& request, bool isNew, bool mayBeGone);
  Status TakeWantedFile(const OpenRequest& request);
  bool HasName() const;
  bool HasLostData() const;
  bool WouldHideLoss(uint64_t size) const;
  void TakePresentName();
  void NoteWinner() const;
  void NoteWritten();
  bool HasOwnPart() const;
  bool NeedsRoomForBoth() const;
  bool MayBeItsOwnSource() const;
  bool IsAsWritten() const;
  void CutWhenSilent(uint64_t lastEnd);
  void DeleteTry();

  VFile file_;
  bool appends_ = false;         // wherever the client writes
  std::optional<uint64_t> end_;  // of what was written; behind it is what the file has kept
  std::optional<UploadTurn> turn_;
  VString place_;              // of an upload's file, when it was opened
  bool mustKeepName_ = false;  // or the upload has failed
  struct Try {
    VString path;
    Links links;
  };
  std::optional<Try> try_;
  bool isCutWhenBroken_ = false;
  struct stat written_ = {};  // for these two: the file as its last write here has left it
  Deadline silence_;
  std::optional<Replacement> replacement_;
};
