#pragma once

#include "ftpsd/data/Transfer.h"
#include "ftpsd/protocol/ClientEncoding.h"
#include "server/vfs/VirtualFileSystem.h"

// The lines of LIST, NLST or MLSD: of a directory, of its names that match a pattern, or of one
// file. It is read as the client takes it.
class DirectoryListing final : public Transfer {
 public:
  DirectoryListing(VirtualFileSystem& files, const TransferRequest& request,
                   ClientEncoding encoding)
      : files_(files), request_(request), encoding_(encoding) {}

  Status Open() override;
  Status Move(IBuffer& block) override;
  Status Close(uint32_t reason) override;

 private:
  std::string_view TakeOptions(std::string_view path);
  std::string_view TakePattern(std::string_view path);
  void ReadEntries();
  bool IsWanted(const VString& name) const;
  void AddLine(const VString& path, const SSH2::SftpAttrib& attributes);
  void FollowLinkToFile(DirectoryEntry& entry) const;
  VString FindTarget(const VString& link) const;

  VirtualFileSystem& files_;
  const TransferRequest request_;
  const ClientEncoding encoding_;
  VUnknownPointer<IDirectoryHandle> directory_;  // null for one file
  VString prefix_;  // makes an entry's name a path: the folder as the client wrote it
  VUnicodeString pattern_;
  bool showsDots_ = false;
  std::string lines_;  // not sent yet
  Status end_;         // a failure once there are no more entries
};
