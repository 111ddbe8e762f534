/*
 * Fetches a directory's entries in batches and hands them out singly. The status of the last fetch
 * is kept until its batch is used up, so entries that come with a failure are still delivered.
 */
#include "server/vfs/DirectoryReader.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/vfs/FileCalls.h"

DirectoryReader::DirectoryReader(const VirtualFileSystem& files, HandlePointer directory,
                                 Filter isWanted)
    : session_(files.GetSession()),
      directory_(std::move(directory)),
      isWanted_(std::move(isWanted)) {}

DirectoryReader::~DirectoryReader() {
  (void)directory_->Close(0);
}

const DirectoryEntry* DirectoryReader::Next() {
  constexpr size_t kBatch = 200;  // each batch costs two changes of identity
  // A loop, as the filter may remove a whole batch, such as one with just "." and "..", before the
  // directory's end.
  while (next_ == batch_.size()) {
    if (status_ && session_.IsEnding()) status_ = Status(ECANCELED);
    if (!status_) return nullptr;
    status_ =
        file_calls::GetNextEntries(static_cast<IDirectoryHandle&>(*directory_), kBatch, batch_);
    std::erase_if(batch_, [this](const DirectoryEntry& entry) { return !isWanted_(entry.name); });
    next_ = 0;
  }
  return &batch_[next_++];
}

Status DirectoryReader::GetEndStatus() const {
  return status_.GetId() == msg::NoMoreFiles ? Status() : status_;
}
