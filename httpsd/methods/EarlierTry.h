#pragma once

#include <functional>

#include "Library/VUtils/loop/Deadline.h"
#include "httpsd/methods/RequestProcessor.h"

// A client whose line was dead has tried again, and his system still delivers what he had sent at
// first: no more than it keeps. That mustn't replace what he has stored since, so an upload that
// may be such a try begins only when the line's end would have come.
class EarlierTry {
 public:
  explicit EarlierTry(IRequestProcessorSink& sink) : sink_(sink) {}

  // When the client can have sent it at the earliest.
  IClientSession::Moment FindStart() const;
  // His log-in took long, and where he has given up, his end may still be behind what he has sent.
  // Runs his log-in shell first where that is due: ask this before who has stored the file.
  bool MayEndBeHeldBack() const;
  static bool MustAwaitMore(const HttpData& data);
  // It comes behind all that the line still delivers. Until then nothing is done for the request.
  void AwaitEndOfLine(RequestProcessor& upload, std::function<void(bool hasHungUp)> done);

 private:
  IRequestProcessorSink& sink_;
  Deadline endOfLine_;
};
