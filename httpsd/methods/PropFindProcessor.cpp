#include "httpsd/methods/PropFindProcessor.h"

#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/ListedAttributes.h"
#include "httpsd/methods/ListedNames.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"

void PropFindProcessor::ProcessRequest(const XmlNode* root) {
  request_ = PropFindRequest::Parse(root);
  if (!request_) return RefuseMalformed(msg::XmlNotConforming);

  SSH2::SftpAttrib attributes(6);
  // Who may only upload looks at what he has sent all the same.
  Status status = file_calls::Stat(GetFiles(), path_, attributes);
  if (status) {
    request_->AddResponse(answer_, file_calls::ToClient(path_), attributes);
    if (IsDirectory(attributes) && GetDepth() != 0) status = AddTopMembers();
  }
  if (!status) {
    LogFailure(path_, status);
    return sink_.SendError(status.GetReport(), "The resource you requested was not found.");
  }
  if (SendMultiStatus()) sink_.Log(topic::kHttps, msg::PropFindProvided, path_);
}

Status PropFindProcessor::AddTopMembers() {
  VUnknownPointer<IDirectoryHandle> directory;
  const Status opened = file_calls::OpenDirectory(GetFiles(), path_, directory);
  return opened ? AddMembers(directory, path_, 0) : opened;
}

// A listing that breaks off is a failure: clients would delete what they don't find in it.
Status PropFindProcessor::AddMembers(HandlePointer directory, const std::string& path, int depth) {
  DirectoryReader reader(GetFiles(), std::move(directory),
                         GetListedNames(GetFiles(), path, Parent::Hidden));
  if (depth > kDeepestTree) return Status(ELOOP);
  while (const DirectoryEntry* entry = answer_.MakeRoom() ? reader.Next() : nullptr) {
    const std::string member = JoinPath(path, entry->name);
    SSH2::SftpAttrib target(6);
    const SSH2::SftpAttrib* const shown =
        FindListedAttributes(GetFiles(), member, entry->attributes, target);
    if (shown) request_->AddResponse(answer_, file_calls::ToClient(member), *shown);
    // Below a linked folder the tree might begin anew.
    if (!IsDirectory(entry->attributes) || GetDepth() == 1) continue;

    VUnknownPointer<IDirectoryHandle> below;
    if (const Status opened = file_calls::OpenDirectory(GetFiles(), member, below); !opened) {
      LogFailure(member, opened);
    } else if (const Status listed = AddMembers(below, member, depth + 1); !listed) {
      return listed;
    }
  }
  return reader.GetEndStatus();
}

void PropFindProcessor::LogFailure(const std::string& path, const Status& status) {
  sink_.Log(topic::kHttps, msg::PropFindOpenFailed, path, status.GetReport());
}
