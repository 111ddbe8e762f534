#pragma once

#include "server/tervoxd/scp/ScpCommandLine.h"
#include "server/tervoxd/scp/ScpRecords.h"
#include "server/tervoxd/scp/ScpTransfer.h"

// Receives files and directories.
class ScpUpload final : public ScpTransfer {
 public:
  ScpUpload(ScpClient& client, VirtualFileSystem& files, const ScpCommandLine& command);

  void Start() override;
  void Receive(Bytes data) override;
  void Abandon() override;

 private:
  struct File {
    VString path;
    VUnknownPointer<IFileHandle> handle;
    uint32_t mode;
    std::optional<ScpTimes> times;
    uint64_t size;
    uint64_t received = 0;
    Status status = {};  // of writing; after a failure the rest is passed over
  };
  struct Directory {
    VString path;
    std::optional<ScpTimes> times;
    std::optional<uint32_t> mode;  // if it is to be set at the end
  };

  void TakeRecord(const std::string& record);
  void BeginFile(const ScpItem& item);
  void BeginDirectory(const ScpItem& item);
  void EndDirectory();
  VString GetPath(const ScpItem& item) const;

  void Write(Bytes& data);
  void FinishFile(Answer answer);
  void PutTimes(SSH2::SftpAttrib& attributes, const std::optional<ScpTimes>& times) const;

  const ScpCommandLine command_;
  VString target_;
  Status isDirectory_;                  // whether the target is a directory, or why it isn't
  std::optional<ScpTimes> times_;       // of the next file or directory
  std::vector<Directory> directories_;  // that are being received, from the target downwards
  std::optional<File> file_;
};
