#include <algorithm>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "httpsd/message/ErrorResponse.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "httpsd/methods/EntityTag.h"
#include "httpsd/methods/GetProcessor.h"
#include "httpsd/text/HttpDate.h"
#include "httpsd/text/MimeTypes.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"

// Sending a file.

namespace {

using Group = HttpPacket::Group;

constexpr uint64_t kBlockSize = 128 * 1024;
// The connection counts as active when a block has been sent. With a bandwidth limit, a large block
// could take longer than the idle time.
constexpr uint64_t kLimitedBlockSize = 32 * 1024;
constexpr uint64_t kSmallFile = 15 * 1024;  // fits into one TLS record together with the head

using Stretch = std::pair<uint64_t, uint64_t>;  // from the first byte to one past the last

// Cuts the ranges at the end of the file. Ranges that touch become one.
std::vector<Stretch> FitToFile(const std::vector<HttpByteRange>& ranges, uint64_t size) {
  std::vector<Stretch> stretches, merged;
  for (const HttpByteRange& range : ranges) {
    const uint64_t first = range.suffix ? size - std::min(range.first, size) : range.first;
    if (first >= size) continue;
    stretches.emplace_back(first, range.suffix ? size : std::min(range.last, size - 1) + 1);
  }
  std::ranges::sort(stretches);
  for (const Stretch& stretch : stretches) {
    if (merged.empty() || merged.back().second < stretch.first) merged.push_back(stretch);
    merged.back().second = std::max(merged.back().second, stretch.second);
  }
  return merged;
}

}  // namespace

void GetProcessor::BeginFile() {
  if (!anonymousPath_ && !IsOfWantedVersion(sink_.GetRequestHeaders(), attributes_)) {
    handle_->SuppressReport();
    return SendPreconditionFailed();
  }
  if (HasCurrentCopy(sink_.GetRequestHeaders(), attributes_)) {
    handle_->SuppressReport();
    HttpPacket packet = CreateResponsePacket(http_status::kNotModified);
    packet.SetEntityTag(MakeEntityTag(attributes_));
    return SendResponse(std::move(packet));
  }
  if (!ChooseRange()) return;
  HttpPacket packet = CreateFilePacket();
  if (IsHead()) return AnswerHeadRequest(std::move(packet));

  blockSize_ = GetFiles().GetSession().GetConfig()->BandwidthLimit ? kLimitedBlockSize : kBlockSize;
  if (!smallBody_ && next_ < end_ && end_ - next_ <= kSmallFile) {
    smallBody_ = ReadBlock(static_cast<IFileHandle&>(*handle_));
  }
  std::string_view body;
  if (smallBody_) {
    body = {static_cast<const char*>(smallBody_->GetData()), smallBody_->GetDataLength()};
  }
  next_ += body.size();
  sink_.SendPacket(std::move(packet), body);
  // A small file is closed and logged by ContinueResponse once it has been sent, so that the client
  // needn't wait for that.
  if (!smallBody_) SendBlocks();
}

void GetProcessor::ReadWhole(IFileHandle& file) {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  const bool isWanted =
      !IsHead() && !headers.Find("Range") && !HasCurrentCopy(headers, attributes_);
  if (!isWanted || attributes_.size == 0 || attributes_.size > kSmallFile) return;
  end_ = blockSize_ = attributes_.size;
  smallBody_ = ReadBlock(file);
}

bool GetProcessor::ChooseRange() {
  end_ = attributes_.size;
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  const auto ranges = headers.GetRanges();
  if (ranges.empty() || attributes_.size == 0 || !MaySendRange(headers, attributes_)) return true;

  const auto stretches = FitToFile(ranges, attributes_.size);
  if (stretches.empty()) {
    SendRangeNotSatisfiable();
    return false;
  }
  // A client that asks for several ranges accepts the whole file.
  if (stretches.size() > 1) return true;
  std::tie(next_, end_) = stretches.front();
  return isPartial_ = true;
}

void GetProcessor::SendRangeNotSatisfiable() {
  handle_->SuppressReport();
  const auto message = MakeMessage(msg::RangesOutsideFile);
  sink_.Log(topic::kHttps, msg::HttpError, message);
  ErrorResponse response(message, "Invalid Range Request");
  response.AddHeader(Group::Response, "Accept-Ranges", "bytes");
  response.AddHeader(Group::Entity, "Content-Range", "bytes */" + std::to_string(attributes_.size));
  response.AddHeader(Group::Entity, "Last-Modified",
                     FormatHttpDate(attributes_.modifyTime.seconds));
  sink_.SendErrorResponse(response);
}

HttpPacket GetProcessor::CreateFilePacket() {
  HttpPacket packet =
      CreateResponsePacket(isPartial_ ? http_status::kPartialContent : http_status::kOk,
                           /*allowInlineStyles=*/anonymousPath_ == kSpeedTestPage);
  if (isPartial_) packet.SetContentRange(next_, end_ - 1, attributes_.size);
  packet.SetContentLength(end_ - next_);
  packet.SetLastModified(attributes_.modifyTime.seconds);
  packet.SetContentType(GetMimeTypeForPath(path_));
  packet.SetHeader(Group::Response, "Accept-Ranges", "bytes");
  packet.SetEntityTag(MakeEntityTag(attributes_));
  // A browser never shows a user's file: scripts in it would run with the rights of the browser
  // client.
  if (!anonymousPath_ || sink_.GetRequestQuery() == "download") {
    const std::string shown = anonymousPath_ ? *anonymousPath_ : file_calls::ToClient(path_);
    // Apostrophes are encoded, because wget takes only the text after an apostrophe for the name.
    packet.SetHeader(
        Group::Entity, "Content-Disposition",
        "attachment; filename*=UTF-8''" + PercentEncode(GetLastComponent(shown), "!-._~"));
  }
  return packet;
}

IBuffer* GetProcessor::ReadBlock(IFileHandle& file) {
  const size_t wanted = std::min(end_ - next_, blockSize_);
  VUnknownPointer<IBuffer>& block = blocks_[blockCount_++ % std::size(blocks_)];
  if (!block) block = MakeObject<VBasicBuffer>(wanted);

  size_t count = 0;
  const Status status = file_calls::Read(file, {static_cast<uint8_t*>(block->GetData()), wanted},
                                         *block, next_, IFileHandle::Counting::Transfer, count);
  hasShrunk_ = status.GetId() == msg::EndOfFile;
  if (!status || count == 0) return nullptr;
  block->SetDataLength(count);
  return block.Get();
}

void GetProcessor::SendBlocks() {
  while (!HasEnded() && next_ < end_) {
    if (!sink_.CanSend()) return;
    IBuffer* const block = ReadBlock(static_cast<IFileHandle&>(*handle_));
    if (hasShrunk_) {
      // The file has become shorter since it was opened. As it was read to its end, the handle
      // would fire the trigger of a complete download.
      handle_->SuppressTriggers();
      if (!anonymousPath_) {
        GetFiles().FireFileTrigger(/*isUpload=*/false, VString(path_), msg::HandleClosedAbnormally);
      }
    }
    if (!block) return BreakOff();
    next_ += block->GetDataLength();
    sink_.SendBuffer(block);
  }
  Finish();
}
