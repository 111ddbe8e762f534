/*
 * Turns the bytes of a connection into a request line and a decoded body, inside one buffer.
 * GetReadBuffer gives room behind end_, AddRead counts what came, and Decode passes bytes from the
 * undecoded part to the body's part as state_ directs. In state Head, decoding stands still and
 * readers take undecoded bytes; PrepareBody picks the state that starts it. bodyEnd_ never exceeds
 * undecoded_, so decoding moves bytes only towards the front. In state Received, further bytes
 * stay undecoded until Reset makes them the next request.
 */
#include "httpsd/message/HttpData.h"

#include <algorithm>
#include <cstring>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/packets/VBufferSlice.h"
#include "httpsd/message/HttpMessages.h"

static constexpr size_t kUsualRead = 32 * 1024;
static constexpr size_t kBodyRead = 256 * 1024;  // few system calls, and fits the processor's cache
static constexpr std::string_view kLineEnd = "\r\n";
static constexpr char kChunkTitle[] = "Malformed Chunked Encoding";

static VUnknownPointer<IBuffer> MakeStorage(size_t capacity) {
  return MakeObject<VBasicBuffer>(capacity, /*secure=*/true);  // passwords pass through it
}

HttpData::HttpData(IReportingSink& owner, const HttpHeaders& headers)
    : owner_(owner),
      headers_(headers),
      trailer_(owner, HttpHeaders::Kind::Trailer),
      storage_(MakeStorage(kUsualRead)) {}

// ---- From the socket. ----

char* HttpData::GetStorage() const {
  return static_cast<char*>(storage_->GetData());
}

std::string_view HttpData::GetUndecoded() const {
  return {GetStorage() + undecoded_, end_ - undecoded_};
}

// Moves the data that is left to the front. That is little, as readers take what they can.
void HttpData::MakeRoom(size_t count) {
  const std::string_view body(GetStorage() + begin_, bodyEnd_ - begin_), rest = GetUndecoded();
  const size_t left = body.size() + rest.size();
  // Keeps the old buffer alive while body and rest still point into it.
  const VUnknownPointer<IBuffer> old = storage_;
  if (left + count > old->GetCapacity()) {
    // Doubling what is left gives later reads some slack: 1000 bytes left and 32768 asked for make
    // 34768, which is enough until more than 2000 are left.
    storage_ = MakeStorage(2 * left + count);
    dirtyEnd_ = 0;
  }

  // The body goes first, since the rest may land on the body's old place.
  if (body.data() != GetStorage()) memmove(GetStorage(), body.data(), body.size());
  if (rest.data() != GetStorage() + body.size()) {
    memmove(GetStorage() + body.size(), rest.data(), rest.size());
  }
  begin_ = 0;
  bodyEnd_ = undecoded_ = body.size();
  end_ = left;
  dirtyEnd_ = std::max(dirtyEnd_, end_);
}

VUnknownPointer<IBuffer> HttpData::GetReadBuffer() {
  const size_t size = missing_ > kUsualRead ? kBodyRead : kUsualRead;
  MakeRoom(size);
  auto room = MakeObject<VBufferSlice>(storage_.Get(), end_,
                                       std::min(storage_->GetCapacity() - end_, kBodyRead));
  room->SetDataLength(0);
  return room;
}

void HttpData::AddRead(size_t count) {
  end_ += count;
  dirtyEnd_ = std::max(dirtyEnd_, end_);
  Decode();
}

// ---- To readers. ----

std::string_view HttpData::Peek() const {
  if (state_ == State::Head) return GetUndecoded();
  return {GetStorage() + begin_, bodyEnd_ - begin_};
}

// Only an offset moves, so a view from Peek stays valid after it.
void HttpData::Skip(size_t count) {
  (state_ == State::Head ? undecoded_ : begin_) += std::min(count, Peek().size());
}

std::optional<std::string> HttpData::ReadRequestLine() {
  const std::string_view input = Peek();
  // Some clients send an empty line after a body, which the body's length doesn't count.
  const size_t start = input.starts_with(kLineEnd) ? kLineEnd.size() : 0;
  // With CR LF before a line of 14 bytes, start is 2 and end is 16; Skip takes 18 bytes, and the
  // 14 are returned.
  const size_t end = input.find(kLineEnd, start);
  // npos is the largest size_t, so without a line end the size of the input counts, and a line
  // that never ends is refused as well.
  if (std::min(end, input.size()) > kLargestHead) {
    Refuse(MakeMessage(msg::RequestHeadTooLarge), kMalformedTitle);
    return std::nullopt;
  }
  if (end == input.npos) return std::nullopt;
  Skip(end + kLineEnd.size());
  return std::string(input.substr(start, end - start));
}

// The state changes before the owner is called, so IsNextRequestInDoubt is already true then. The
// constant result lets callers return it directly, which also ends the loop in Decode.
bool HttpData::Refuse(const IReportMessageParams& message, std::string_view title) {
  state_ = State::Malformed;
  begin_ = bodyEnd_;
  owner_.LogAndSendError(message, title, AfterError::Close);
  return false;
}

// ---- The body. ----

bool HttpData::PrepareBody() {
  if (!ChooseFraming()) return false;
  const std::string* const expected = headers_.Find("Expect");
  isContinueAwaited_ = expected && Str::EqualsNoCase(*expected, "100-continue");
  // Part of the body may have come with the headers. This must follow the line above, as it clears
  // the flag when the client didn't wait.
  Decode();
  if (state_ == State::Malformed) return false;

  const std::string* const coding = headers_.Find("Content-Encoding");
  if (!coding || Str::EqualsNoCase(*coding, "identity")) return true;
  owner_.LogAndSendError(MakeMessage(msg::ContentEncodingUnsupported, *coding),
                         "Unsupported Content-Encoding");
  return false;
}

bool HttpData::ChooseFraming() {
  const std::string* const coding = headers_.Find("Transfer-Encoding");
  if (coding && !Str::EqualsNoCase(*coding, "chunked")) {
    return Refuse(MakeMessage(msg::TransferEncodingUnsupported, *coding),
                  "Unsupported Transfer-Encoding");
  }
  if (const std::string* const length = headers_.Find("Content-Length")) {
    // With both "Content-Length" and "Transfer-Encoding", a proxy might find another end of the
    // body, and let through a request that is hidden in it.
    const auto number = Str::ToNumber(*length);
    if (!number || coding) {
      return Refuse(MakeMessage(msg::ContentLengthInvalid, *length), kMalformedTitle);
    }
    missing_ = *number;
  }
  // A length of 0 is received at once, without waiting for data. Chunked coding counts as a body
  // even if the first chunk has size 0.
  hasBody_ = coding || missing_ > 0;
  state_ = coding ? State::ChunkSize : hasBody_ ? State::Counted : State::Received;
  return true;
}

void HttpData::Decode() {
  while (undecoded_ < end_ && DecodeNext()) {
    isContinueAwaited_ = false;  // the client didn't wait
  }
}

// Returns false if there is nothing to do until more data has come.
bool HttpData::DecodeNext() {
  const std::string_view input = GetUndecoded();
  switch (state_) {
    case State::Counted:
    case State::ChunkData:
      TakeBodyBytes();
      if (missing_ == 0) state_ = state_ == State::Counted ? State::Received : State::ChunkEnd;
      return true;
    case State::ChunkSize:
      return ReadChunkSize();
    case State::ChunkEnd:
      // The CR may have come without the LF.
      if (input.size() < kLineEnd.size()) return false;
      if (!input.starts_with(kLineEnd))
        return Refuse(MakeMessage(msg::ChunkMalformed), kChunkTitle);
      undecoded_ += kLineEnd.size();
      state_ = State::ChunkSize;
      return true;
    case State::Trailer:
      undecoded_ += trailer_.Read(input);
      // trailer_ has sent the error itself, so Refuse would send a second one.
      if (trailer_.IsMalformed()) state_ = State::Malformed;
      if (trailer_.IsComplete()) state_ = State::Received;
      return false;
    default:
      return false;
  }
}

// The bytes needn't move, unless they follow a chunk that no reader has taken yet.
void HttpData::TakeBodyBytes() {
  const size_t count = std::min<uint64_t>(missing_, end_ - undecoded_);
  if (begin_ == bodyEnd_) begin_ = bodyEnd_ = undecoded_;
  // If "abcd" at 3 to 6 is unread and "efghi" lies at 12, behind the marks, the five bytes move to
  // 7, and Peek shows "abcdefghi".
  if (bodyEnd_ != undecoded_) memmove(GetStorage() + bodyEnd_, GetStorage() + undecoded_, count);
  bodyEnd_ += count;
  undecoded_ += count;
  missing_ -= count;
}

bool HttpData::ReadChunkSize() {
  const std::string_view input = GetUndecoded();
  const size_t length = input.find(kLineEnd);
  if (std::min(length, input.size()) > kLargestHead) {
    return Refuse(MakeMessage(msg::RequestHeadTooLarge), kChunkTitle);
  }
  if (length == input.npos) return false;

  const std::string_view line = input.substr(0, length);
  // The size is hexadecimal, and what follows a semicolon doesn't change it: 1a;x=y gives 26.
  const auto size = Str::ToNumber(Str::Cut(line, ';').before, 16);
  if (!size || HasStrayControl(line)) return Refuse(MakeMessage(msg::ChunkMalformed), kChunkTitle);
  undecoded_ += length + kLineEnd.size();
  missing_ = *size;
  state_ = missing_ > 0 ? State::ChunkData : State::Trailer;
  return true;
}

bool HttpData::HasBody() const {
  return hasBody_;
}

bool HttpData::IsBodyReceived() const {
  return state_ == State::Received;
}

std::optional<std::string> HttpData::ReadBody() {
  const std::string_view body = Peek();
  if (state_ == State::Malformed) return std::nullopt;
  // missing_ can be near the largest uint64_t, so adding could overflow; the first test keeps the
  // subtraction from going below 0. A length that is too large is refused before its bytes have
  // come.
  if (body.size() > kLargestText || missing_ > kLargestText - body.size()) {
    Refuse(MakeMessage(msg::RequestBodyTooLarge), "Request Too Large");
    return std::nullopt;
  }
  if (!IsBodyReceived()) return std::nullopt;
  Skip(body.size());
  return std::string(body);
}

bool HttpData::IsMuchMissing() const {
  constexpr uint64_t kMuch = 16 * 1024 * 1024;
  return state_ == State::Counted && missing_ > kMuch;
}

bool HttpData::DiscardBody() {
  begin_ = bodyEnd_;
  return IsBodyReceived();
}

void HttpData::Reset() {
  // An unread body must be dropped before Wipe, which clears what lies before undecoded_.
  begin_ = bodyEnd_;
  state_ = State::Head;
  missing_ = 0;
  hasBody_ = isContinueAwaited_ = false;
  trailer_.Clear();
  Wipe();
}

// Wipes all data but that of the next request, as the connection may stay open for long.
void HttpData::Wipe() {
  explicit_bzero(GetStorage(), undecoded_);
  // MakeRoom moves data to the front and so leaves old copies behind end_; dirtyEnd_ tells how far
  // they can reach.
  explicit_bzero(GetStorage() + end_, dirtyEnd_ - end_);
  dirtyEnd_ = end_;
}
