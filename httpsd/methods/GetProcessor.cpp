#include "httpsd/methods/GetProcessor.h"

#include <cerrno>

#include "Library/VUtils/text/NumberText.h"
#include "httpsd/message/ErrorResponse.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/AnonymousFileSystem.h"
#include "httpsd/methods/SpeedTestHandle.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

// Choosing the answer. GetProcessorFiles.cpp and GetProcessorListings.cpp send it.

// For a directory, and for a path that can't be opened, a browser gets the browser client's page.
// The page's scripts then ask for the listing, or for the reason, with "?data".
bool GetProcessor::WantsPage() const {
  return sink_.IsBrowser() && sink_.GetRequestQuery() != "data";
}

bool GetProcessor::HasCredentials() const {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  return headers.Find("Authorization") ||
         !headers.GetCookies()[headers.GetTokenCookieName()].empty();
}

// Returns the path of the anonymous file that answers the request. Such a request needs no log-in.
std::optional<std::string> GetProcessor::FindAnonymousPath(const std::string& path) const {
  // robots.txt is for search engines, which have no log-in. A program that sends a user's password,
  // such as wget, doesn't get it: it would obey it and copy nothing.
  if (Str::EqualsNoCase(path, "/robots.txt")) {
    return HasCredentials() ? std::nullopt : std::optional("/.config/robots.txt");
  }
  if (WantsPage()) {
    if (path == "/") return AnonymousFileSystem::kIndexPage;
    if (path == "/favicon.ico") return "/.config/favicon.ico";
    if (Str::EqualsNoCase(path, "/speed-test")) return kSpeedTestPage;
  }
  const AnonymousFileSystem& anonymousFiles = sink_.GetAnonymousFileSystem();
  if (!anonymousFiles.IsAnonymousPath(path, WantsPage())) return {};
  // If no anonymous file is there, the path may be a file of the user, such as ".config/app" in a
  // home.
  return anonymousFiles.Has(path) || !HasCredentials() ? std::optional(path) : std::nullopt;
}

bool GetProcessor::NeedsAuthorization(const std::string& path) {
  anonymousPath_ = FindAnonymousPath(path);
  return !anonymousPath_;
}

void GetProcessor::ProcessData(HttpData& data) {
  data.Skip(data.Peek().size());  // a body means nothing, and must not pile up
  if (std::exchange(hasBegun_, true)) return;

  if (!anonymousPath_ && WantsPage() && file_calls::Stat(GetFiles(), path_, attributes_) &&
      attributes_.type != SSH2::SftpFileType::Regular) {
    anonymousPath_ = AnonymousFileSystem::kIndexPage;
  }
  if (!anonymousPath_) return OpenFile();
  if (OpenAnonymousFile()) BeginAnswer();
}

void GetProcessor::BeginAnswer() {
  if (IsHead()) handle_->SuppressReport();
  if (IsDirectory(attributes_)) return BeginListing();
  BeginFile();
}

bool GetProcessor::OpenAnonymousFile() {
  path_ = *anonymousPath_;
  if (AnonymousFileSystem::HasParentReference(path_)) {
    sink_.Log(topic::kHttps, msg::AnonymousParentRefused, path_);
    SendUnauthorizedPage();
    return false;
  }

  const AnonymousFileSystem& anonymousFiles = sink_.GetAnonymousFileSystem();
  const Status status = anonymousFiles.CreateFile(path_, GetFiles(), handle_, attributes_);
  if (status) {
    if (sink_.IsTokenInvalid()) ClearTokenCookie();
  } else if (status.GetId() == EISDIR) {
    sink_.Log(topic::kHttps, msg::AnonymousFolderRefused, path_);
    SendUnauthorizedPage();
  } else {
    sink_.Log(topic::kHttps, msg::AnonymousOpenFailed, path_, anonymousFiles.GetLocalPath(path_),
              status.GetReport());
    if (AnonymousFileSystem::IsConfigPath(path_)) {
      SendOpenFailure(status);
    } else {
      SendUnauthorizedPage();
    }
  }
  return status.Succeeded();
}

void GetProcessor::OpenFile() {
  const Status status =
      path_.starts_with(SpeedTestHandle::kPrefix)
          ? OpenSpeedTest()
          : file_calls::Open(GetFiles(), path_, {.isDownload = true}, handle_, attributes_,
                             [this](IFileHandle& file) { ReadWhole(file); });
  if (status) return BeginAnswer();
  sink_.Log(topic::kHttps, msg::GetOpenFailed, path_, status.GetReport());
  GetFiles().FireFileTrigger(/*isUpload=*/false, VString(path_), status.GetId());
  SendOpenFailure(status);
}

Status GetProcessor::OpenSpeedTest() {
  uint64_t size;
  size_t digits;
  if (!VParseUInt64Prefix(path_.c_str() + SpeedTestHandle::kPrefix.size(), &size, &digits)) {
    return Status(ENOENT);
  }
  attributes_.SetSize(size);
  handle_ = MakeObject<SpeedTestHandle>(GetFiles());
  return {};
}

void GetProcessor::SendOpenFailure(const Status& failure) {
  ErrorResponse response(failure.GetReport(), "The resource you requested was not found.");
  if (failure.GetId() == msg::FileBeingUploaded) {
    response.AddHeader(HttpPacket::Group::Response, "Retry-After", "10");
  }
  // A browser gets the browser client's page, which tells of the failure, unless the file that is
  // missing belongs to that page. The speed test doesn't belong to it.
  if (path_ == kSpeedTestPage || (WantsPage() && !anonymousPath_)) response.AttachIndexPage();
  sink_.SendErrorResponse(response);
}

void GetProcessor::SendUnauthorizedPage() {
  sink_.SendErrorResponse(ErrorResponse::AuthFailure(sink_, http_status::kUnauthorized,
                                                     MakeMessage(msg::RequestUnauthorized)));
}

void GetProcessor::AnswerHeadRequest(HttpPacket packet) {
  sink_.Log(topic::kHttps, msg::HeadProvided, path_);
  SendResponse(std::move(packet));
}

void GetProcessor::ContinueResponse() {
  const auto self = ProcessorPointer::Retain(this);
  if (directory_) {
    SendEntries();
  } else if (handle_) {
    SendBlocks();
  }
}

void GetProcessor::End() {
  directory_.reset();
  RequestProcessor::End();
}
