#include "httpsd/methods/CopyProcessor.h"

#include "httpsd/message/HttpMessages.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/FileCalls.h"

static constexpr char kFailureTitle[] = "Copy failure";

CopyProcessor::CopyProcessor(IRequestProcessorSink& sink)
    : CopyMoveProcessor(sink, {"COPY", "copy", "copied"}) {}

void CopyProcessor::ProcessData(HttpData&) {
  if (!ReadHeaders() || !CheckPaths()) return;
  // The destination is deleted when the copy takes its place. It must not be a root, nor hold the
  // source or lie in it.
  if (destinationExists_ && (file_calls::IsVirtualRootPath(GetFiles(), destination_) ||
                             LiesWithin(path_, destination_) || LiesWithin(destination_, path_))) {
    return RefuseOverwrite();
  }

  // Nothing can be copied from or to another server. That is found out before the old tree is
  // deleted.
  if (file_calls::IsOnOtherServer(GetFiles(), path_) ||
      file_calls::IsOnOtherServer(GetFiles(), destination_)) {
    return Conclude(Status(msg::CopyBetweenServers), kFailureTitle);
  }

  if (sourceIsDirectory_) return CopyDirectory();
  CopyFile();
}

void CopyProcessor::CopyFile() {
  const auto copy = [&](auto done) {
    GetFiles().CopyFile(VString(path_), VString(destination_), overwrite_, SSH2::SftpAttrib(6),
                        done);
  };
  Conclude(WaitFor(copy), kFailureTitle);
}

void CopyProcessor::CopyDirectory() {
  Status firstFailure;
  const auto keepFailure = [&](const VString& member, const Status& status) {
    const std::string name(member);
    LogFailure(status.GetReport(), path_ + name, destination_ + name);
    if (firstFailure) firstFailure = status;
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
  if (status && !firstFailure) return sink_.SendError(firstFailure.GetReport(), kFailureTitle);
  Conclude(status, kFailureTitle);
}
