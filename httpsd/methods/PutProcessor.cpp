#include "httpsd/methods/PutProcessor.h"

#include <algorithm>
#include <cerrno>
#include <chrono>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "httpsd/methods/EntityTag.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

using Moment = IClientSession::Moment;

// When the client can have sent it at the earliest.
static Moment FindEarliestStart(const IRequestProcessorSink& sink) {
  // As long as systems repeat what no answer came to.
  constexpr std::chrono::minutes kLongestRepeating{15};
  const Moment earliest = Moment::clock::now() - kLongestRepeating;
  if (sink.GetRequestHeaders().IsFromProxy()) return earliest;
  return std::max(earliest, sink.GetEarliestStart());
}

// His log-in took long, and where he has given up, his end may still be behind what he has sent.
bool PutProcessor::MayEndBeHeldBack(const HttpData& data) const {
  constexpr std::chrono::seconds kLongestLogin{2};
  return MustAwaitMore(data) &&
         Moment::clock::now() - GetFiles().GetSession().GetLastSign() > kLongestLogin;
}

void PutProcessor::ProcessData(HttpData& data) {
  // Another server empties the file as it is opened.
  if (!mayBeStale_) {
    mayBeStale_ = MayEndBeHeldBack(data) ||
                  (!IsForNewFile(sink_.GetRequestHeaders()) &&
                   GetFiles().HasBeenStoredOnServerSince(VString(path_), FindEarliestStart(sink_)));
  }
  // A client who has given up may have sent the file again, and a job have taken it away.
  const IClientSession& session = GetFiles().GetSession();
  if (!handle_ && MustAwaitMore(data) && session.HasClientHungUp()) return;
  if (!handle_ && session.IsEnding()) return Fail(msg::PutOpenFailed, Status(ECANCELED));
  if (!handle_ && !*mayBeStale_ && !Open()) return;
  SendContinue(data);
  if (*mayBeStale_) return MustAwaitMore(data) ? void() : AwaitEndOfLine(data);
  if (!handle_ && !Open()) return;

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

// A client whose line was dead has tried again, and his system still delivers what he had sent at
// first: no more than it keeps. That mustn't replace what he has stored since.
bool PutProcessor::MustAwaitMore(const HttpData& data) const {
  return !data.IsBodyReceived() && data.Peek().size() < kMostAwaited;
}

// It comes behind all that the line still delivers.
void PutProcessor::AwaitEndOfLine(HttpData& data) {
  constexpr uint32_t kMilliseconds = 300;
  sink_.HoldInput();
  endOfLine_.SetMilliseconds(kMilliseconds,
                             [self = VUnknownPointer<PutProcessor>::Retain(this), &data] {
                               if (self->HasEnded()) return;
                               self->mayBeStale_ = false;
                               if (self->GetFiles().GetSession().HasClientHungUp()) {
                                 self->Fail(msg::PutOpenFailed, Status(msg::UploadReplaced));
                               } else {
                                 self->ProcessData(data);
                               }
                               self->sink_.ReleaseInput();
                             });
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
    mayBeStale_ = !isNew_ && GetFile().HasBeenStoredSince(FindEarliestStart(sink_));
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
