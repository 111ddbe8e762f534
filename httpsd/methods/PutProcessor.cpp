#include "httpsd/methods/PutProcessor.h"

#include <algorithm>
#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "httpsd/methods/EntityTag.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

void PutProcessor::ProcessData(HttpData& data) {
  // Another server empties the file as it is opened.
  if (!mayBeStale_) {
    mayBeStale_ = earlier_.MayEndBeHeldBack() ||
                  (!IsForNewFile(sink_.GetRequestHeaders()) &&
                   GetFiles().HasBeenStoredOnServerSince(VString(path_), earlier_.FindStart()));
  }
  // A client who has given up may have sent the file again, and a job have taken it away.
  const IClientSession& session = GetFiles().GetSession();
  const bool mustAwaitMore = EarlierTry::MustAwaitMore(data);
  if (!handle_ && mustAwaitMore && session.HasClientHungUp()) return;
  if (!handle_ && session.IsEnding()) return Fail(msg::PutOpenFailed, Status(ECANCELED));
  if (!handle_ && !*mayBeStale_ && !Open()) return;
  SendContinue(data);
  if (*mayBeStale_) {
    if (mustAwaitMore) return;
    return earlier_.AwaitEndOfLine(*this, [this, &data](bool hasHungUp) {
      mayBeStale_ = false;
      hasHungUp ? Fail(msg::PutOpenFailed, Status(msg::UploadReplaced)) : ProcessData(data);
    });
  }
  if (!handle_) {
    if (!Open()) return;
    mayBeStale_ = false;  // it has waited
  }

  if (offset_ == 0 && !data.Peek().empty()) {
    // Somebody may have kept the older version under another name, and what has this one now may be
    // newer than the request.
    if (GetFile().HasLostName()) return Fail(msg::PutWriteFailed, Status(msg::UploadReplaced));
    GetFile().CutWhenBroken();
  }
  Status status = WriteDataToFile(data, data.Peek().size(), offset_);
  if (status && !data.IsBodyConsumed()) return;
  if (status) status = GetFile().CutOffRest();
  const std::string tag = status ? FindEntityTag() : "";
  if (status) status = CloseHandle();  // some file systems find out only now that they are full
  if (!status) return Fail(msg::PutWriteFailed, status);
  SendEmptyResponse(isNew_ ? http_status::kCreated : http_status::kNoContent, tag);
}

// With it the client knows that what he has sent is current. Another server would have to be asked,
// and few of them tell a time that is exact enough.
std::string PutProcessor::FindEntityTag() {
  SSH2::SftpAttrib attributes(6);
  const bool isKnown =
      !file_calls::IsOnOtherServer(GetFiles(), path_) && file_calls::Stat(*handle_, attributes);
  return isKnown ? MakeEntityTag(attributes) : "";
}

bool PutProcessor::Open() {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  // What follows is a part of the file. lftp says it by "Range" to go on after a broken line.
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

  // A client who wants a new file may find there what his own earlier try has left.
  SSH2::SftpAttrib found(6);
  isNew_ = IsForNewFile(headers) || !file_calls::Stat(GetFiles(), path_, found);
  const Status status = OpenForWriting(path_, open_flag::kCreateTruncate, /*keepsContent=*/true,
                                       isNew_ ? 0 : std::max<int64_t>(found.modifyTime.seconds, 1));
  if (status) {
    mayBeStale_ = !isNew_ && GetFile().HasBeenStoredSince(earlier_.FindStart());
    return true;
  }
  GetFiles().FireFileTrigger(true, VString(path_), status.GetId());
  Fail(msg::PutOpenFailed, status);
  return false;
}

void PutProcessor::RefuseHeader(const IReportMessageParams& message, std::string_view title,
                                AfterError after) {
  GetFiles().FireFileTrigger(true, VString(path_), message.GetMessageId());
  sink_.LogSendErrorResponse(message, title, after);
}

void PutProcessor::Fail(uint32_t messageForLog, const Status& status) {
  sink_.Log(topic::kHttps, messageForLog, path_, status.GetReport());
  // Clients then make its folder, and try again.
  sink_.SendError(status.GetId() == ENOENT ? MakeMessage(msg::DestinationParentMissing, "created")
                                           : status.GetReport(),
                  "The resource you requested could not be created.");
}
