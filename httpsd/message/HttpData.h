#pragma once

#include "Library/VUtils/objects/IBuffer.h"
#include "httpsd/message/HttpHeaders.h"

// Holds the data that a connection has received and no reader has taken, and finds the end of the
// present request's body. The socket reads right into it, and readers see the bytes where they lie,
// in one piece.
//
// For each request: ReadRequestLine, headers.Read on Peek, PrepareBody, the request's handler,
// DiscardBody, Reset.
class HttpData {
 public:
  HttpData(IReportingSink& owner, const HttpHeaders& headers);

  // ---- From the socket. ----
  // Returns room for the next read, of which there is one at a time. What Peek has returned is then
  // no longer valid.
  VUnknownPointer<IBuffer> GetReadBuffer();
  void AddRead(size_t count);  // to be called when `count` bytes were read into that room
  size_t GetBufferedCount() const { return bodyEnd_ - begin_ + end_ - undecoded_; }

  // ---- To readers. ----
  // Before PrepareBody, shows all data that is there; after it, only data of the body, without the
  // marks of chunks.
  std::string_view Peek() const;
  void Skip(size_t count);
  bool HasData() const { return !Peek().empty(); }
  // Returns nothing until the whole line is there. If it is too long, the client gets an error and
  // the connection closes.
  std::optional<std::string> ReadRequestLine();

  // ---- The body. ----
  // To be called when the headers are complete. Returns false if the body is refused. Then the
  // client has got an error, and the connection closes unless the body can still be discarded.
  bool PrepareBody();
  bool HasBody() const;
  bool IsBodyReceived() const;  // all of it; Peek shows what is left
  bool IsBodyConsumed() const { return IsBodyReceived() && !HasData(); }
  // Takes the body once all of it is there. If it is larger than kLargestText, the client gets 413
  // and the connection closes.
  std::optional<std::string> ReadBody();

  // Whether the client holds the body back until it gets a 100.
  bool IsContinueAwaited() const { return isContinueAwaited_ && !IsBodyReceived(); }
  void SetContinueSent() { isContinueAwaited_ = false; }
  // Whether the connection must close after the answer, because the server can't know where the
  // next request begins: a body that was held back may come or not, and one in broken chunks has no
  // end.
  bool IsNextRequestInDoubt() const { return IsContinueAwaited() || state_ == State::Malformed; }

  bool IsMuchMissing() const;  // more than 16 MiB of a body whose length is known
  bool DiscardBody();  // drops what is there of the body; returns whether all of it had come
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

  // Decoded data of the body lies from begin_ to bodyEnd_, and data that isn't decoded yet from
  // undecoded_ to end_.
  VUnknownPointer<IBuffer> storage_;
  size_t begin_ = 0, bodyEnd_ = 0, undecoded_ = 0, end_ = 0;
  size_t dirtyEnd_ = 0;  // nothing has been written beyond it since the last Wipe

  State state_ = State::Head;
  uint64_t missing_ = 0;  // bytes to come of a body with a length, or of the present chunk
  bool hasBody_ = false;
  bool isContinueAwaited_ = false;
};
