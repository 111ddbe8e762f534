/*
 * Carries out a COPY once the shared checks of headers and paths have passed, and picks the call
 * for a file or for a tree. Both ways end in ConcludeCopy, which hands the result on to the shared
 * Conclude. The exception is a tree that was copied without some of its members: the first failure
 * is then answered directly.
 */
#include "httpsd/methods/CopyProcessor.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "httpsd/message/HttpMessages.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/FileCalls.h"

static constexpr char kFailureTitle[] = "Copy failure";

CopyProcessor::CopyProcessor(IRequestProcessorSink& sink)
    : CopyMoveProcessor(sink, {"COPY", "copy", "copied"}) {}

void CopyProcessor::ProcessData(HttpData&) {
  if (!ReadHeaders() || !CheckPaths()) return;
  // Neither a file nor a directory may replace the top of a root, whatever the client has said
  // about overwriting.
  if (destinationExists_ && file_calls::IsVirtualRootPath(GetFiles(), destination_)) {
    return RefuseOverwrite();
  }
  if (sourceIsDirectory_) return CopyDirectory();
  CopyFile();
}

void CopyProcessor::CopyFile() {
  const auto copy = [&](auto done) {
    GetFiles().CopyFile(VString(path_), VString(destination_), overwrite_, SSH2::SftpAttrib(),
                        done);
  };
  ConcludeCopy(WaitFor(copy));
}

void CopyProcessor::CopyDirectory() {
  std::optional<Status> firstFailure;
  const auto keepFailure = [&](const VString& member, const Status& status) {
    const std::string name(member);
    LogFailure(status.GetReport(), path_ + name, destination_ + name);
    if (!firstFailure) firstFailure = status;
  };
  const auto logLeftOut = [&](const VString& member) {
    sink_.Log(topic::kHttps, msg::CopyLeftOut, path_ + std::string(member));
  };
  const Status status = GetFiles().CopyTree(VString(path_), VString(destination_),
                                            {.isDeep = GetDepth() != 0,
                                             .replaces = destinationExists_,
                                             .mustBeEmpty = !mayReplaceTree_,
                                             .failed = keepFailure,
                                             .leftOut = logLeftOut});
  // CopyTree can succeed as a whole although members have failed, and without this line the client
  // would be told of success. If CopyTree itself has failed, its own status counts.
  if (status && firstFailure) return sink_.SendError(firstFailure->GetReport(), kFailureTitle);
  ConcludeCopy(status);
}

void CopyProcessor::ConcludeCopy(const Status& status) {
  const bool isRemote = status.GetId() == msg::CallNotImplemented;
  Conclude(isRemote ? Status(msg::RemoteCopyUnsupported) : status, kFailureTitle);
}
