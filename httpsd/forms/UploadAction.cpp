#include "httpsd/forms/UploadAction.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "httpsd/forms/FormMessages.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

static constexpr char kNotCreatedTitle[] = "The resource you requested could not be created.";

// The file system would read a name only up to the NUL, and so use another file.
static bool HasNul(std::string_view name) {
  return name.find('\0') != name.npos;
}

void UploadAction::ProcessData(HttpData& data) {
  using Kind = MultipartFormDataProcessor::Step::Kind;
  SendContinue(data);
  while (!HasEnded()) {
    const auto [kind, length] = parser_.Next(data);
    switch (kind) {
      case Kind::Wait:
        return;
      case Kind::PartBegins:
        BeginPart();
        break;
      case Kind::Content:
        if (part_ == Part::Upload) {
          WriteToFile(data, length);
        } else {
          ReadText(data, length);
        }
        break;
      case Kind::PartEnds:
        EndPart();
        break;
      case Kind::BodyEnds:
        return Complete();
    }
  }
}

// ---- Parts. ----

void UploadAction::BeginPart() {
  const std::string& name = parser_.GetPartName();
  text_.clear();
  if (Str::EqualsNoCase(name, "request")) {
    part_ = Part::Request;
  } else if (Str::EqualsNoCase(name, "targetdirectory")) {
    part_ = Part::TargetDirectory;
  } else if (Str::EqualsNoCase(name, "upload")) {
    part_ = Part::Upload;
    BeginFile();
  } else {
    ReportMalformedRequest(MakeMessage(msg::PartUnexpected, name));
  }
}

void UploadAction::ReadText(HttpData& data, size_t length) {
  if (text_.size() + length > kLargestText) {
    return sink_.LogAndSendError(MakeMessage(msg::RequestBodyTooLarge), kMalformedTitle,
                                 AfterError::Close);
  }
  text_.append(data.Peek().substr(0, length));
  data.Skip(length);
}

void UploadAction::EndPart() {
  if (part_ == Part::Request && !Str::EqualsNoCase(text_, "upload")) {
    sink_.LogAndSendError(MakeMessage(msg::PostUnsupported, text_), "Unsupported POST request");
  } else if (part_ == Part::TargetDirectory) {
    if (HasNul(text_)) {
      return ReportMalformedRequest(MakeMessage(msg::PartMalformed, parser_.GetPartName()));
    }
    targetDirectory_ = file_calls::FromClient(text_);
  }
}

// ---- The file. ----

// A further part with the same file name continues the file.
void UploadAction::BeginFile() {
  const std::optional<std::string> name = GetFileName();
  if (!name) return;
  if (handle_) {
    if (*name != fileName_) ReportMalformedRequest(MakeMessage(msg::UploadOfSecondFile));
    return;
  }
  fileName_ = *name;
  filePath_ = JoinPath(targetDirectory_, PathFromClient(VString(fileName_)));
  const Status status = OpenFile();
  if (status) return;
  GetFiles().FireFileTrigger(/*isUpload=*/true, VString(filePath_), status.GetId());
  Fail(msg::UploadOpenFailed, status.GetReport(), kNotCreatedTitle);
}

// Returns nothing if the name is missing or malformed. Then the client has got an error.
std::optional<std::string> UploadAction::GetFileName() {
  auto name = parser_.GetPartHeaders().GetContentDispositionParameter("filename");
  // Some clients send the whole path that the file has on their side.
  if (name && name->size() > 1 && name->front() == '/') {
    const std::string_view path = StripTrailingSlashes(*name);
    name = std::string(path.substr(path.rfind('/') + 1));
  }
  if (!name) {
    ReportMalformedRequest(MakeMessage(msg::UploadNameMissing));
  } else if (name->empty()) {
    ReportMalformedRequest(MakeMessage(msg::UploadNameEmpty));
  } else if (HasNul(*name)) {
    ReportMalformedRequest(MakeMessage(msg::PartMalformed, "filename"));
  } else {
    std::ranges::replace(*name, '/', '_');
    return name;
  }
  return {};
}

Status UploadAction::OpenFile() {
  if (const std::string* const field = sink_.GetRequestHeaders().Find("Content-Range")) {
    const std::optional<ContentRange> range = ContentRange::Parse(*field);
    if (!range) return Status(MakeMessage(msg::ContentRangeInvalid, *field));
    range_ = *range;
  }
  offset_ = firstOffset_ = range_.range ? range_.range->first : 0;
  if (const Status status = MakeTargetDirectory(); !status) return status;
  return OpenForWriting(filePath_,
                        offset_ == 0 ? open_flag::kCreateTruncate : open_flag::kOpenOrCreate,
                        /*isAllOrNothing=*/!range_.range);
}

Status UploadAction::MakeTargetDirectory() {
  std::vector<VString> missing;
  for (VString path(targetDirectory_); !path.IsEmpty(); path = VGetDirectoryPart(path)) {
    SSH2::SftpAttrib attributes;
    const Status status = file_calls::Stat(GetFiles(), path, attributes);
    if (status) break;
    if (status.GetId() != ENOENT || path == "/") return status;
    missing.push_back(path);
  }
  for (; !missing.empty(); missing.pop_back()) {
    // Another upload may have created the folder meanwhile.
    const Status status =
        file_calls::CreateDirectory(GetFiles(), missing.back(), SSH2::SftpAttrib());
    if (!status && status.GetId() != EEXIST) return status;
  }
  return {};
}

void UploadAction::WriteToFile(HttpData& data, size_t length) {
  const Status status = WriteDataToFile(data, length, offset_);
  if (!status) Fail(msg::UploadWriteFailed, status.GetReport(), kNotCreatedTitle);
}

void UploadAction::Complete() {
  if (!range_.Accepts(offset_ - firstOffset_)) {
    return Fail(msg::UploadRangeFailed, MakeMessage(msg::RangeConflictsWithData),
                "Failure during Upload");
  }
  const Status status = CloseHandle();
  if (!status) return Fail(msg::UploadWriteFailed, status.GetReport(), kNotCreatedTitle);
  SendEmptyResponse(http_status::kOk);
}

void UploadAction::Fail(uint32_t logMessage, const IReportMessageParams& cause,
                        std::string_view title) {
  sink_.Log(topic::kHttps, logMessage, filePath_, cause);
  sink_.SendError(cause, title);
}
