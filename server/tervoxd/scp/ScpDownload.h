#pragma once

#include "server/tervoxd/scp/ScpCommandLine.h"
#include "server/tervoxd/scp/ScpRecords.h"
#include "server/tervoxd/scp/ScpTransfer.h"
#include "server/vfs/DirectoryReader.h"

// Sends files and, with -r, directories. An item that fails is reported and skipped.
class ScpDownload final : public ScpTransfer {
 public:
  ScpDownload(ScpClient& client, VirtualFileSystem& files, const ScpCommandLine& command)
      : ScpTransfer(client, files), command_(command) {}

  void Start() override {}  // the client begins
  void Receive(Bytes data) override;
  void Continue() override;
  void OnEof() override;
  void Abandon() override;

 private:
  // What comes next: one of our own steps, or an answer of the client's to the last one.
  enum class Step { ChooseItem, SendData, AnswerToTimes, AnswerToItem, AnswerToEnd };

  // What the client is being sent: a file, or a directory with the entries that are still to come.
  struct Item {
    VString path;
    ScpItem announcement = {};
    VUnknownPointer<IFileHandle> file = {};
    std::unique_ptr<DirectoryReader> entries = {};
    uint64_t sent = 0;
    Status status = {};  // of reading; after a failure zeros fill up the rest
  };

  bool MakeStep();

  bool HasPathsLeft() const {
    return nextPath_ < command_.paths.size() || nextMatch_ < matches_.size();
  }
  void ExpandNextPath();
  void ChooseItem();
  void ChooseFromDirectory();
  void OfferEntry(const VString& path, SSH2::SftpAttrib attributes);
  bool LeadsBack(const VString& link) const;
  void Offer(const VString& path, SSH2::SftpAttrib attributes);
  Status OpenDirectory(Item& item);
  Status Open(Item& item, SSH2::SftpAttrib& attributes);
  void Announce();

  bool TakeKeptAnswer();
  void EndWithoutAnswer();
  void CloseItem(uint32_t reason);

  bool SendData();
  void Read(const SSH2::SSHPacketPointer& packet, std::span<uint8_t> room);

  const ScpCommandLine command_;
  size_t nextPath_ = 0;           // of the command
  std::vector<VString> matches_;  // of the path that is being sent
  size_t nextMatch_ = 0;
  std::vector<Item> directories_;  // that are being sent, the innermost last
  std::optional<Item> item_;

  Step step_ = Step::AnswerToEnd;  // the client begins with a status byte
  bool isMakingSteps_ = false;
  bool hasEof_ = false;
  std::string answers_;  // received ahead, not read yet
};
