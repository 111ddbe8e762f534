#include "httpsd/methods/PropFindProcessor.h"

#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/ListedAttributes.h"
#include "httpsd/methods/ListedNames.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"

PropFindProcessor::Folder::Folder(VirtualFileSystem& files, HandlePointer directory,
                                  const std::string& itsPath)
    : path(itsPath),
      reader(files, std::move(directory), MakeListedNamesFilter(files, itsPath, Parent::Hidden)) {}

void PropFindProcessor::ProcessRequest(const XmlNode* root) {
  request_ = PropFindRequest::Parse(root);
  if (!request_) return RefuseMalformed(msg::XmlNotConforming);
  if (request_->NamesTooManyProperties()) return RefuseTooMany();

  SSH2::SftpAttrib attributes;
  // This works without the right to read, since clients look at files that they have uploaded.
  Status status = file_calls::Stat(GetFiles(), path_, attributes);
  if (status) {
    request_->AddResponse(answer_, file_calls::ToClient(path_), attributes);
    if (IsDirectory(attributes) && GetDepth() != 0) status = Enter(path_);
  }
  if (!status) LogFailure(path_, status);
  if (status) status = SendMultiStatus();
  if (!status) sink_.SendError(status.GetReport(), "The resource you requested was not found.");
}

void PropFindProcessor::OnAnswered() {
  sink_.Log(topic::kHttps, msg::PropFindProvided, path_);
}

Status PropFindProcessor::Enter(const std::string& path) {
  VUnknownPointer<IDirectoryHandle> directory;
  const Status opened = file_calls::OpenDirectory(GetFiles(), path, directory);
  if (opened) folders_.emplace_back(GetFiles(), std::move(directory), path);
  return opened;
}

// If a folder can't be read to its end, the request fails: clients delete their copies of files
// that a listing lacks.
Status PropFindProcessor::AddMore() {
  const Status status = AddNextMember();
  if (!status) LogFailure(path_, status);
  return status;
}

Status PropFindProcessor::AddNextMember() {
  Folder& folder = folders_.back();
  if (const DirectoryEntry* const entry = folder.reader.Next()) {
    return AddMember(JoinPath(folder.path, entry->name), entry->attributes);
  }
  const Status end = folder.reader.GetEndStatus();
  folders_.pop_back();
  return end;
}

Status PropFindProcessor::AddMember(const std::string& path, const SSH2::SftpAttrib& attributes) {
  SSH2::SftpAttrib target;
  const SSH2::SftpAttrib* const shown = FindListedAttributes(GetFiles(), path, attributes, target);
  // A link to a folder isn't entered: the folder may lie above the link, and the tree would have no
  // end.
  const bool mustEnter = IsDirectory(attributes) && GetDepth() != 1;
  if (mustEnter && folders_.size() > kDeepestTree) return Status(ELOOP);
  const Status entered = mustEnter ? Enter(path) : Status();
  if (!entered) LogFailure(path, entered);
  if (!shown || entered.GetId() == ENOENT) return {};
  if (entered) {
    request_->AddResponse(answer_, file_calls::ToClient(path), *shown);
  } else {
    AddUnreadableFolder(path);
  }
  return {};
}

// Lists a folder that can't be opened as a failure. If it looked empty, clients would delete their
// copies of its files.
void PropFindProcessor::AddUnreadableFolder(const std::string& path) {
  answer_.OpenResponse(file_calls::ToClient(path), /*isDirectory=*/true);
  answer_.AddElement("D:status", FormatStatusLine(http_status::kForbidden));
  answer_.Close();
}

void PropFindProcessor::LogFailure(const std::string& path, const Status& status) {
  sink_.Log(topic::kHttps, msg::PropFindOpenFailed, path, status.GetReport());
}

void PropFindProcessor::End() {
  folders_.clear();
  PropertyProcessor::End();
}
