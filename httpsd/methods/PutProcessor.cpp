#include "httpsd/methods/PutProcessor.h"

#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/EntityTag.h"
#include "server/vfs/FileCalls.h"

void PutProcessor::ProcessData(HttpData& data) {
  if (!handle_ && !Open()) return;
  SendContinue(data);

  Status status = WriteDataToFile(data, data.Peek().size(), offset_);
  if (status && !data.IsBodyConsumed()) return;
  const bool isNew = static_cast<IFileHandle&>(*handle_).IsNew();
  // The tag tells the client which version it has sent.
  SSH2::SftpAttrib attributes;
  const bool hasTag = status && file_calls::Stat(*handle_, attributes);
  if (status) status = CloseHandle();  // some file systems find out only now that they are full
  if (!status) return Fail(msg::PutWriteFailed, status);
  SendEmptyResponse(isNew ? http_status::kCreated : http_status::kNoContent,
                    hasTag ? MakeEntityTag(attributes) : "");
}

bool PutProcessor::Open() {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  // With these headers the body is only a part of the file, but would replace all of it. lftp sends
  // "Range" to resume an upload.
  for (const char* const range : {"Content-Range", "Range"}) {
    if (!headers.Find(range)) continue;
    RefuseHeader(MakeMessage(msg::PutHasRange, range), "Unsupported Header", AfterError::Close);
    return false;
  }
  const std::string* const expected = headers.Find("Expect");
  if (expected && !Str::EqualsNoCase(*expected, "100-continue")) {
    RefuseHeader(MakeMessage(msg::ExpectUnsupported, *expected), "Unsupported Expect Header",
                 AfterError::KeepOpen);
    return false;
  }

  const Status status = OpenForWriting(path_, open_flag::kCreateTruncate, /*isAllOrNothing=*/true);
  if (status) return true;
  GetFiles().FireFileTrigger(/*isUpload=*/true, VString(path_), status.GetId());
  Fail(msg::PutOpenFailed, status);
  return false;
}

void PutProcessor::RefuseHeader(const IReportMessageParams& message, std::string_view title,
                                AfterError after) {
  GetFiles().FireFileTrigger(/*isUpload=*/true, VString(path_), message.GetMessageId());
  sink_.LogAndSendError(message, title, after);
}

void PutProcessor::Fail(uint32_t messageForLog, const Status& status) {
  sink_.Log(topic::kHttps, messageForLog, path_, status.GetReport());
  // DestinationParentMissing answers 409, after which clients create the folder and try again.
  sink_.SendError(status.GetId() == ENOENT ? MakeMessage(msg::DestinationParentMissing, "created")
                                           : status.GetReport(),
                  "The resource you requested could not be created.");
}
