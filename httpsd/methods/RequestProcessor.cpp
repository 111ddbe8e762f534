/*
 * Takes a request from its first call to its end, and gives the derived classes the means to
 * answer it and to write a file. Process asks for authorization where it is needed, and
 * ProcessAuthorized fixes the path and calls ProcessData, again for each later piece of the body.
 * Finish ends a request that was answered, BreakOff one that failed midway. Both empty handle_, so
 * a file is closed once, with the reason that came first.
 */
#include "httpsd/methods/RequestProcessor.h"

#include <cerrno>
#include <cstdio>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "server/vfs/FileCalls.h"

// ---- From the beginning of a request to its end. ----

void RequestProcessor::Process(const std::string& path, HttpData& data) {
  if (hasEnded_ || !CheckPath(path)) return;
  if (hasBegun_ || !NeedsAuthorization(path)) return ProcessAuthorized(path, data);

  // The answer may come later, so the callback keeps the processor alive and has its own copy of
  // the path. It holds `data` by reference, which must therefore last until then. The input is
  // released after a refusal too.
  sink_.HoldInput();
  sink_.ValidateAuthorization([self = ProcessorPointer::Retain(this), path, &data](bool isAllowed) {
    if (isAllowed) self->ProcessAuthorized(path, data);
    self->sink_.ReleaseInput();
  });
}

void RequestProcessor::ProcessAuthorized(const std::string& path, HttpData& data) {
  const auto self = ProcessorPointer::Retain(this);
  // Checked again, since the request may have ended while the authorization was pending, and since
  // callers may come here directly.
  if (hasEnded_ || !CheckPath(path)) return;
  // Only the first call sets the path; calls for later pieces of the body keep it.
  if (!std::exchange(hasBegun_, true)) path_ = file_calls::FromClient(path);
  sink_.HoldInput();
  ProcessData(data);
  sink_.ReleaseInput();
}

// The file system would look for a path that doesn't begin with "/" in the default directory, and
// read a path only up to a NUL.
bool RequestProcessor::IsPathValid(std::string_view path) const {
  return path.starts_with('/') && path.find('\0') == path.npos;
}

bool RequestProcessor::CheckPath(const std::string& path) {
  if (IsPathValid(path)) return true;
  sink_.LogAndSendError(MakeMessage(msg::RequestPathInvalid), kMalformedTitle);
  return false;
}

void RequestProcessor::End() {
  hasEnded_ = true;
  (void)CloseHandle(msg::HandleClosedAbnormally);
}

// The result of the close is dropped here. A method that must report a failed close calls
// CloseHandle itself before it answers, as PutProcessor does.
void RequestProcessor::Finish() {
  (void)CloseHandle();
  if (!hasEnded_) sink_.CompleteResponse();
}

void RequestProcessor::BreakOff() {
  End();
  sink_.CloseConnection();
}

std::wstring RequestProcessor::GetUserName() const {
  return GetFiles().GetSession().GetUser()->GetDisplayName().c_str();
}

std::optional<int> RequestProcessor::GetDepth() const {
  const std::string* const depth = sink_.GetRequestHeaders().Find("Depth");
  // Any other text counts as infinity, like a missing header. Callers can thus test `GetDepth() !=
  // 0`, which is true for nothing as well.
  if (!depth || (*depth != "0" && *depth != "1")) return std::nullopt;
  return depth->front() - '0';
}

// ---- Answering. ----

void RequestProcessor::AddResponseHeader(std::string name, std::string value) {
  pendingHeaders_.emplace_back(std::move(name), std::move(value));
}

void RequestProcessor::AddCookie(std::string_view name, std::string_view value) {
  const bool isSecure = sink_.GetRequestHeaders().IsSecure();
  AddResponseHeader("Set-Cookie", BuildSetCookieValue(name, value, isSecure));
}

void RequestProcessor::AddTokenCookie(std::string_view token) {
  AddCookie(sink_.GetRequestHeaders().GetTokenCookieName(), token);
}

HttpPacket RequestProcessor::CreateResponsePacket(HttpStatus status, bool allowInlineStyles) {
  HttpPacket packet(status, sink_.IsSecure(), allowInlineStyles);
  // Taking the headers out of the list puts them into one packet only.
  for (auto& [name, value] : std::exchange(pendingHeaders_, {})) {
    packet.AddHeader(HttpPacket::Group::Response, name, std::move(value));
  }
  return packet;
}

// The pending headers wait for the final answer: clients ignore cookies in an interim one.
void RequestProcessor::SendContinue(HttpData& data) {
  if (!data.IsContinueAwaited()) return;
  data.SetContinueSent();
  sink_.SendPacket(HttpPacket(http_status::kContinue, sink_.IsSecure()));
}

void RequestProcessor::SendResponse(HttpPacket packet) {
  sink_.SendPacket(std::move(packet));
  Finish();
}

void RequestProcessor::SendEmptyResponse(HttpStatus status, const std::string& entityTag) {
  HttpPacket packet = CreateResponsePacket(status);
  // A 204 has no body by definition and carries no length. Other statuses need the 0, or the
  // client would wait for a body.
  if (status.code != http_status::kNoContent.code) packet.SetContentLength(0);
  packet.SetEntityTag(entityTag);
  SendResponse(std::move(packet));
}

// The length comes first, in hexadecimal: 26 bytes begin with "1a". An empty text gives
// "0\r\n\r\n", the end of the body.
void RequestProcessor::SendChunk(std::string_view text) {
  constexpr std::string_view kEnd = "\r\n";
  char size[24];
  const size_t sizeLength = snprintf(size, sizeof size, "%zx\r\n", text.size());
  const auto chunk = MakeObject<VBasicBuffer>(sizeLength + text.size() + kEnd.size());
  for (const std::string_view part : {{size, sizeLength}, text, kEnd}) {
    chunk->Append(part.data(), part.size());
  }
  sink_.SendBuffer(chunk.Get());
}

bool RequestProcessor::CheckConditions() {
  if (MeetsConditions(sink_.GetRequestHeaders(), GetFiles(), path_)) return true;
  SendPreconditionFailed();
  return false;
}

void RequestProcessor::SendPreconditionFailed() {
  sink_.LogAndSendError(MakeMessage(msg::ConditionNotMet), "Precondition Failed");
}

// ---- The file that a request writes. ----

Status RequestProcessor::OpenForWriting(const std::string& path, uint32_t openFlags,
                                        bool isAllOrNothing) {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  // Here the creation itself is the test: kCreateNew fails with EEXIST if the file is there, which
  // becomes ConditionNotMet below. A look beforehand would leave a gap in which someone else could
  // create it.
  const bool mustBeNew = openFlags == open_flag::kCreateTruncate && IsForNewFile(headers);
  if (!mustBeNew && !MeetsConditions(headers, GetFiles(), path)) {
    return Status(msg::ConditionNotMet);
  }
  const OpenRequest request{
      .flags = (mustBeNew ? +open_flag::kCreateNew : openFlags) | open_flag::kBlockWrite,
      .access = file_access::kWriteData,
      .isAllOrNothing = isAllOrNothing};
  const Status status = file_calls::CreateFile(GetFiles(), path, request, handle_);
  if (mustBeNew && status.GetId() == EEXIST) return Status(msg::ConditionNotMet);
  // WriteDataToFile casts handle_ to IFileHandle without a check, so no other kind of handle may
  // stay in it.
  if (!status || dynamic_cast<IFileHandle*>(handle_.Get())) return status;
  handle_.Release();  // the path is "/", the list of the roots, which opens as a directory
  return Status(EISDIR);
}

Status RequestProcessor::WriteDataToFile(HttpData& data, size_t count, uint64_t& offset) {
  // If `count` is 100 and 40 bytes have come, 40 are written and `offset` grows by 40. The caller
  // goes on with the next piece.
  const std::string_view bytes = data.Peek().substr(0, count);
  if (bytes.empty()) return {};
  const Status status =
      file_calls::Write(static_cast<IFileHandle&>(*handle_),
                        {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, offset);
  data.Skip(bytes.size());
  offset += bytes.size();
  return status;
}

Status RequestProcessor::CloseHandle(uint32_t reason) {
  // Emptying handle_ first makes a second call do nothing and return success.
  const HandlePointer handle = std::move(handle_);
  return handle ? handle->Close(reason) : Status();
}
