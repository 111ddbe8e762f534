#include "httpsd/methods/CopyMoveProcessor.h"

#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/DirectoryReader.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/PathSyntax.h"

// ---- Headers and paths. ----

bool CopyMoveProcessor::ReadHeaders() {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  const std::string* const destination = headers.Find("Destination");
  if (!destination || destination->empty()) {
    sink_.LogAndSendError(MakeMessage(msg::DestinationMissing, words_.method), "No Destination",
                          AfterError::Close);
    return false;
  }
  const auto target = SplitRequestTarget(*destination);
  destination_ = target ? target->path : *destination;
  if (!target || target->endsAtHash) {
    Fail(MakeMessage(msg::AddressNotEncoded), GetFailureTitle());
    return false;
  }

  const std::string* const overwrite = headers.Find("Overwrite");
  overwrite_ = !overwrite || Str::EqualsNoCase(*overwrite, "T");
  if (overwrite_ || Str::EqualsNoCase(*overwrite, "F")) return true;
  Fail(MakeMessage(msg::OverwriteHeaderInvalid), "Bad Overwrite Header");
  return false;
}

bool CopyMoveProcessor::CheckPaths() {
  if (!IsPathValid(destination_)) {
    Fail(MakeMessage(msg::RequestPathInvalid), GetFailureTitle());
    return false;
  }
  // Clients end the names of directories with "/", also those of links to directories. With the
  // "/", the system would refuse to move such a link.
  const bool mustBeDirectory = path_.ends_with('/');
  const bool bothEndWithSlash = mustBeDirectory && destination_.ends_with('/');
  path_ = std::string(StripTrailingSlashes(path_));
  if (!CheckConditions()) return false;
  destination_ = StripTrailingSlashes(file_calls::FromClient(destination_));
  mayReplaceTree_ = bothEndWithSlash || path_ == destination_;  // a move to itself loses nothing

  SSH2::SftpAttrib destination, source;
  destinationExists_ = file_calls::Stat(GetFiles(), destination_, destination).Succeeded();
  Status found = file_calls::Stat(GetFiles(), path_, source);
  if (found && mustBeDirectory && !IsDirectory(source)) found = Status(ENOENT);
  if (!found) {
    LogFailure(found.GetReport(), path_, destination_);
    sink_.SendError(found.GetReport(), GetFailureTitle());
    return false;
  }
  if (destinationExists_ && !overwrite_) {
    RefuseExistingDestination();
    return false;
  }
  sourceIsDirectory_ = IsDirectory(source);
  if (!destinationExists_ || MayReplace(IsDirectory(destination))) return true;
  RefuseOverwrite();
  return false;
}

// A user who types «mv case closed» wants «case» to end up in «closed», but some clients ask to
// replace «closed», with all that it holds. Clients that mean to replace a folder write both names
// with a slash, as other servers demand. For all others, only an empty folder is replaced.
bool CopyMoveProcessor::MayReplace(bool destinationIsDirectory) {
  if (sourceIsDirectory_ != destinationIsDirectory) return false;
  if (!sourceIsDirectory_ || mayReplaceTree_) return true;
  VUnknownPointer<IDirectoryHandle> directory;
  if (!file_calls::OpenDirectory(GetFiles(), destination_, directory)) return false;
  DirectoryReader members(GetFiles(), directory);
  return !members.Next() && members.GetEndStatus();
}

// ---- Answers. ----

void CopyMoveProcessor::RefuseExistingDestination() {
  sink_.Log(topic::kHttps, msg::HttpError, MakeMessage(msg::OverwriteUnwanted, words_.verb));
  SendEmptyResponse(http_status::kPreconditionFailed);
}

void CopyMoveProcessor::RefuseOverwrite() {
  Refuse(MakeMessage(msg::OverwriteForbidden, words_.verb));
}

void CopyMoveProcessor::Refuse(const IReportMessageParams& cause) {
  Fail(cause, std::string("Unsupported ") + words_.method);
}

void CopyMoveProcessor::LogFailure(const IReportMessageParams& cause, std::string_view from,
                                   std::string_view to) {
  sink_.Log(topic::kHttps, msg::CopyMoveFailed, words_.verb, from, to, cause);
}

void CopyMoveProcessor::Fail(const IReportMessageParams& cause, std::string_view title) {
  LogFailure(cause, path_, destination_);
  if (cause.GetMessageId() != ENOENT) return sink_.SendError(cause, title);
  sink_.SendError(MakeMessage(msg::DestinationParentMissing, words_.participle), title);
}

void CopyMoveProcessor::Conclude(const Status& status, std::string_view failureTitle) {
  // Another client has created the destination since CheckPaths found none.
  if (status.GetId() == EEXIST && !overwrite_) return RefuseExistingDestination();
  if (!status) return Fail(status.GetReport(), failureTitle);
  SendEmptyResponse(GetSuccessStatus());
}

HttpStatus CopyMoveProcessor::GetSuccessStatus() const {
  return destinationExists_ ? http_status::kNoContent : http_status::kCreated;
}

std::string CopyMoveProcessor::GetFailureTitle() const {
  return words_.method + std::string(" Failure");
}
