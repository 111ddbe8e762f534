#include "httpsd/methods/MoveProcessor.h"

#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "server/vfs/FileCalls.h"

MoveProcessor::MoveProcessor(IRequestProcessorSink& sink)
    : CopyMoveProcessor(sink, {"MOVE", "move", "moved"}) {}

void MoveProcessor::SetRename(const std::string& destination) {
  words_ = {"Rename", "rename", "renamed"};
  destination_ = destination;
  overwrite_ = false;
  isRename_ = true;
}

void MoveProcessor::ProcessData(HttpData&) {
  if ((!isRename_ && !ReadHeaders()) || !CheckPaths()) return;
  VirtualFileSystem& files = GetFiles();
  if (file_calls::IsVirtualRootPath(files, path_)) {
    return Refuse(MakeMessage(msg::SourceIsRoot, words_.verb));
  }
  if (file_calls::IsVirtualRootPath(files, destination_)) return RefuseOverwrite();
  if (sourceIsDirectory_ && file_calls::LiesWithin(files, destination_, path_)) {
    return Refuse(MakeMessage(msg::DestinationWithinSource));
  }
  // The source lies in the destination or is a link to it. Replacing the destination would destroy
  // what is to be moved.
  if (destinationExists_ && path_ != destination_ &&
      file_calls::LiesWithin(files, path_, destination_)) {
    return RefuseOverwrite();
  }

  // If CheckPaths has found no files in the destination, another client may have put some there
  // since. They must stay: the native rename fails if there are any.
  const bool mustBeEmpty = sourceIsDirectory_ && !(destinationExists_ && mayReplaceTree_);
  const uint32_t flags = !overwrite_   ? 0
                         : mustBeEmpty ? +rename_flag::kNative
                                       : +rename_flag::kOverwrite;
  const Status moved = file_calls::Rename(files, path_, destination_, flags);
  Conclude(moved.GetId() == EXDEV ? Status(msg::MoveNeedsCopy) : moved, GetFailureTitle());
}

void MoveProcessor::RefuseExistingDestination() {
  if (isRename_) return Refuse(MakeMessage(msg::NameTaken));
  CopyMoveProcessor::RefuseExistingDestination();
}

HttpStatus MoveProcessor::GetSuccessStatus() const {
  return isRename_ ? http_status::kOk : CopyMoveProcessor::GetSuccessStatus();
}
