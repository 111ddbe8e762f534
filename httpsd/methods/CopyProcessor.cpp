#include "httpsd/methods/CopyProcessor.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Deletion.h"
#include "httpsd/methods/DirectoryReader.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/FileCalls.h"

using SSH2::SftpFileType;

static constexpr char kFailureTitle[] = "Copy failure";

static bool IsRemote(const VirtualFileSystem& files, const std::string& path) {
  VirtualFileSystem::RealPath at;
  return files.VirtualToRealPath(VString(path), at) && files.IsRemoteRoot(at.root);
}

CopyProcessor::CopyProcessor(IRequestProcessorSink& sink)
    : CopyMoveProcessor(sink, {"COPY", "copy", "copied"}) {}

void CopyProcessor::ProcessData(HttpData&) {
  if (!ReadHeaders() || !CheckPaths()) return;
  // Making room would destroy a root, or the source.
  if (destinationExists_ && (file_calls::IsVirtualRootPath(GetFiles(), destination_) ||
                             LiesWithin(path_, destination_))) {
    return RefuseOverwrite();
  }

  // No file can be copied from or to another server: the old tree must not go for nothing.
  if (IsRemote(GetFiles(), path_) || IsRemote(GetFiles(), destination_)) {
    return Conclude(Status(msg::CallNotImplemented), kFailureTitle);
  }

  const Status status = sourceIsDirectory_ ? CopyDirectory(path_, destination_, 0)
                                           : CopyFile(path_, destination_, SSH2::SftpAttrib(6));
  if (!firstFailure_) return sink_.SendError(firstFailure_.GetReport(), kFailureTitle);
  Conclude(status, kFailureTitle);
}

Status CopyProcessor::CopyFile(const std::string& from, const std::string& to,
                               const SSH2::SftpAttrib& attributes) {
  return WaitFor([&](auto done) {
    GetFiles().CopyFile(VString(from), VString(to), overwrite_, attributes, done);
  });
}

// Answers for the directory itself; what fails within it is kept in firstFailure_.
Status CopyProcessor::CopyDirectory(const std::string& from, const std::string& to, int depth) {
  if (depth > kDeepestTree) return Status(ELOOP);
  VirtualFileSystem& files = GetFiles();
  VUnknownPointer<IDirectoryHandle> source;
  if (const Status opened = file_calls::OpenDirectory(files, from, source); !opened) return opened;
  DirectoryReader reader(files, source, from);

  if (depth == 0 && destinationExists_) {
    // The old tree goes only where all of it may go, and all of the new one may come.
    using namespace root_right;
    constexpr uint32_t kReplacing = kDeleteFile | kDeleteDirectory | kCreateFile | kCreateDirectory;
    if (!files.VirtualToRealPathWithAccess(VString(from), kReadFile) ||
        !files.VirtualToRealPathWithAccess(VString(to), kReplacing)) {
      return Status(EACCES);
    }
    if (const Deletion old = Deletion::Run(files, to); !old.status) return old.status;
  }
  if (const Status created = file_calls::CreateDirectory(files, to, SSH2::SftpAttrib(6)); !created)
    return created;
  if (GetDepth() == 0) return {};

  const auto keepFailure = [&](const DirectoryEntry& entry, const Status& status) {
    if (status) return;
    LogFailure(status.GetReport(), JoinPath(from, entry.name), JoinPath(to, entry.name));
    if (firstFailure_) firstFailure_ = status;
  };
  const auto copyFiles = [&](auto entries) {
    return files.CopyFiles(VString(from), VString(to), entries, keepFailure);
  };
  while (const DirectoryEntry* entry = reader.Next(copyFiles)) {
    keepFailure(*entry, CopyMember(JoinPath(from, entry->name), JoinPath(to, entry->name),
                                   entry->attributes, depth + 1));
  }
  return reader.GetEndStatus();
}

Status CopyProcessor::CopyMember(const std::string& from, const std::string& to,
                                 SSH2::SftpAttrib attributes, int depth) {
  if (IsDirectory(attributes)) {
    // A copy within its source isn't copied again.
    return LiesWithin(from, destination_) ? Status() : CopyDirectory(from, to, depth);
  }
  // A link to a file gives a copy of that file; one that leads nowhere has none to give.
  if (attributes.type == SftpFileType::SymbolicLink || attributes.type == SftpFileType::NotSet) {
    const Status found = file_calls::Stat(GetFiles(), from, attributes);
    if (!found && found.GetId() != ENOENT) return found;
  }
  if (attributes.type != SftpFileType::Regular) {
    sink_.Log(topic::kHttps, msg::CopyLeftOut, from);
    return {};
  }

  return CopyFile(from, to, VirtualFileSystem::GetCopiedAttributes(attributes));
}
