/*
 * Fetches a directory in batches and hands out the entries one by one. Next relies on HasMore,
 * which gets a new batch once the old one is used up and drops the hidden names. The latest status
 * stays in status_, from which GetEndStatus tells whether the directory was read to its end.
 */
#include "httpsd/methods/DirectoryReader.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "httpsd/methods/AnonymousFileSystem.h"
#include "server/vfs/FileCalls.h"

DirectoryReader::DirectoryReader(const VirtualFileSystem& files, HandlePointer directory,
                                 std::string_view path, Parent parent)
    : session_(files.GetSession()),
      directory_(std::move(directory)),
      isListOfRoots_(path == "/" && files.IsTopDirectory("/")),
      parent_(parent) {}

DirectoryReader::~DirectoryReader() {
  (void)directory_->Close(0);
}

bool DirectoryReader::HasMore() {
  if (session_.IsEnding()) {
    status_ = Status(ECANCELED);
    return false;
  }
  // A loop, since a batch can be empty once the hidden names are erased. The batch's status is
  // looked at only here, so entries that came with a failure are still handed out.
  while (next_ == batch_.size()) {
    if (!status_) return false;
    status_ = file_calls::GetNextEntries(static_cast<IDirectoryHandle&>(*directory_), batch_);
    std::erase_if(batch_, [this](const DirectoryEntry& entry) { return IsHidden(entry.name); });
    next_ = 0;
  }
  return true;
}

const DirectoryEntry* DirectoryReader::Next(const Dealer& deal) {
  while (HasMore()) {
    // If deal settles 120 of 200 entries, entry 120 is returned, and the next call offers deal
    // those from 121 on.
    if (deal) next_ += deal(std::span(batch_).subspan(next_));
    if (next_ < batch_.size()) return &batch_[next_++];
  }
  return nullptr;
}

Status DirectoryReader::GetEndStatus() const {
  return status_.GetId() == msg::NoMoreFiles ? Status() : status_;
}

bool DirectoryReader::IsHidden(std::string_view name) const {
  return name == "." || (name == ".." && parent_ == Parent::Hidden) ||
         (isListOfRoots_ && name == AnonymousFileSystem::kConfigFolder);
}
