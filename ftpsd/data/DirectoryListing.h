#pragma once

#include <memory>
#include <vector>

#include "ftpsd/data/Transfer.h"
#include "ftpsd/protocol/ClientEncoding.h"
#include "server/vfs/DirectoryReader.h"

// The lines of LIST, NLST or MLSD: of a directory, of its names that match a pattern, or of one
// file. They are sorted by name, or as the options of `ls` say.
class DirectoryListing final : public Transfer {
 public:
  DirectoryListing(VirtualFileSystem& files, const TransferRequest& request,
                   ClientEncoding encoding)
      : files_(files), request_(request), encoding_(encoding) {}

  Status Open() override;
  Status Read(IBuffer& block) override;
  Status Close(uint32_t) override { return {}; }

 private:
  std::string_view TakeOptions(std::string_view path);
  std::string_view TakePattern(std::string_view path);
  bool IsWanted(std::string_view name) const;
  const DirectoryEntry* NextEntry();
  void ReadSorted();
  void AddEntry(const DirectoryEntry& entry);
  void AddLine(const VString& path, const SSH2::SftpAttrib& attributes);
  VString FindTarget(const VString& link) const;

  VirtualFileSystem& files_;
  const TransferRequest request_;
  const ClientEncoding encoding_;
  std::unique_ptr<DirectoryReader> entries_;  // null if the path is a file
  VString prefix_;  // makes an entry's name a path: the folder as the client wrote it
  VUnicodeString pattern_;
  // Options of `ls`.
  bool showsHidden_ = false;  // -a and -A
  bool showsDots_ = false;    // -a
  bool isByTime_ = false;     // -t
  bool isReversed_ = false;   // -r

  bool hasReadSorted_ = false;
  std::vector<DirectoryEntry> sorted_;
  size_t nextSorted_ = 0;
  std::string lines_;  // not sent yet
};
