#include "httpsd/methods/PutProcessor.h"

#include <cerrno>
#include <chrono>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "httpsd/methods/EntityTag.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

// As long as systems repeat what no answer came to.
static constexpr std::chrono::minutes kLongestRepeating{15};

static std::chrono::steady_clock::time_point GetEarliestStart() {
  return std::chrono::steady_clock::now() - kLongestRepeating;
}

void PutProcessor::ProcessData(HttpData& data) {
  // Another server empties the file as it is opened.
  if (!mayBeStale_) {
    const bool mayReplace = !IsForNewFile(sink_.GetRequestHeaders());
    mayBeStale_ =
        mayReplace && GetFiles().HasBeenStoredOnServerSince(VString(path_), GetEarliestStart());
  }
  if (!handle_ && !*mayBeStale_ && !Open()) return;
  SendContinue(data);
  if (*mayBeStale_ && MustAwaitMore(data)) return;
  if (std::exchange(*mayBeStale_, false) && GetFiles().GetSession().HasClientHungUp()) {
    return Fail(msg::PutOpenFailed, Status(msg::UploadReplaced));
  }
  if (!handle_ && !Open()) return;

  if (offset_ == 0 && !data.Peek().empty()) static_cast<IFileHandle&>(*handle_).CutWhenBroken();
  Status status = WriteDataToFile(data, data.Peek().size(), offset_);
  if (status && !data.IsBodyConsumed()) return;
  if (status) status = static_cast<IFileHandle&>(*handle_).CutOffRest();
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
    mayBeStale_ =
        !isNew_ && static_cast<IFileHandle&>(*handle_).HasBeenStoredSince(GetEarliestStart());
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
