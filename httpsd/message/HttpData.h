#pragma once

#include "Library/VUtils/objects/IBuffer.h"
#include "httpsd/message/HttpHeaders.h"

// What a connection has received and no reader has taken yet, and the framing of the present
// request's body. The socket reads right into it, and readers see the bytes where they lie, in one
// piece.
//
// For each request: ReadRequestLine, headers.Read on Peek, PrepareBody, the request's handler,
// DiscardBody, Reset.
class HttpData {
 public:
  HttpData(IReportingSink& owner, const HttpHeaders& headers);

  // ---- From the socket. ----
  // Room for the next read, of which there is one at a time. Views from Peek end here.
  VUnknownPointer<IBuffer> GetReadBuffer();
  void AddRead(size_t count);  // so many bytes have come into it
  size_t GetBufferedCount() const { return bodyEnd_ - begin_ + end_ - undecoded_; }

  // ---- To readers. ----
  // Before PrepareBody all that is there; then the body's bytes alone, out of their chunks.
  std::string_view Peek() const;
  void Skip(size_t count);
  bool HasData() const { return !Peek().empty(); }
  IUnknown* GetHolder() const { return storage_.Get(); }  // keeps what Peek shows allocated
  // Nothing until the line is whole. One that is too long is refused, and the connection closes.
  std::optional<std::string> ReadRequestLine();

  // ---- The body. ----
  // False: the client has the refusal. The connection closes unless the body can still be
  // discarded.
  bool PrepareBody();
  bool HasBody() const;
  bool IsBodyReceived() const;  // all of it; Peek shows what is left
  bool IsBodyConsumed() const { return IsBodyReceived() && !HasData(); }
  // Takes the whole body once it is there. One above kLargestText is refused with 413, and the
  // connection closes.
  std::optional<std::string> ReadBody();

  // The client holds the body back until it gets a 100.
  bool IsContinueAwaited() const { return isContinueAwaited_ && !IsBodyReceived(); }
  void SetContinueSent() { isContinueAwaited_ = false; }
  // After a final answer nobody knows where the next request begins, and the connection must close:
  // a body that was held back may come or not, and one in broken chunks has no end.
  bool IsNextRequestInDoubt() const { return IsContinueAwaited() || state_ == State::Malformed; }

  bool IsMuchMissing() const;  // of a body whose length is known
  bool DiscardBody();          // what is there of it; true when that was its end
  void Reset();

 private:
  enum class State { Head, Counted, ChunkSize, ChunkData, ChunkEnd, Trailer, Received, Malformed };

  char* GetStorage() const;
  std::string_view GetUndecoded() const;
  void MakeRoom(size_t count);
  bool ChooseFraming();
  void Decode();
  bool DecodeNext();
  void TakeBodyBytes();
  bool ReadChunkSize();
  bool Refuse(const IReportMessageParams& message, std::string_view title);
  void Wipe();

  IReportingSink& owner_;
  const HttpHeaders& headers_;
  HttpHeaders trailer_;

  // The body that is ready lies from begin_ to bodyEnd_, what follows it from undecoded_ to end_.
  VUnknownPointer<IBuffer> storage_;
  size_t begin_ = 0, bodyEnd_ = 0, undecoded_ = 0, end_ = 0;
  size_t dirtyEnd_ = 0;  // nothing has been written beyond it since the last Wipe

  State state_ = State::Head;
  uint64_t missing_ = 0;  // of a counted body, or of the present chunk
  bool hasBody_ = false;
  bool isContinueAwaited_ = false;
};
