/*
 * Helps an upload to judge whether it may be an earlier try, and can make it wait for 300
 * milliseconds. Input is held during that time; then the callback learns whether the client has
 * hung up, and input is released after it.
 */
#include "httpsd/methods/EarlierTry.h"

#include <algorithm>
#include <chrono>

#include "server/vfs/VirtualFileSystem.h"

using Moment = IClientSession::Moment;

Moment EarlierTry::FindStart() const {
  // As long as systems repeat what no answer came to.
  constexpr std::chrono::minutes kLongestRepeating{15};
  const Moment earliest = Moment::clock::now() - kLongestRepeating;
  if (sink_.GetRequestHeaders().IsFromProxy()) return earliest;
  // The later of the two counts: at 12:00, a start at 11:50 gives 11:50, and one at 11:30 gives
  // 11:45.
  return std::max(earliest, sink_.GetEarliestStart());
}

bool EarlierTry::MustAwaitMore(const HttpData& data) {
  return !data.IsBodyReceived() && data.Peek().size() < kMostAwaited;
}

bool EarlierTry::MayEndBeHeldBack() const {
  constexpr std::chrono::seconds kLongestLogin{2};
  const VirtualFileSystem& files = sink_.GetVirtualFileSystem();
  // His log-in shell may run only now, and others store the file meanwhile.
  files.SettleUmask();
  return Moment::clock::now() - files.GetSession().GetLastSign() > kLongestLogin;
}

void EarlierTry::AwaitEndOfLine(RequestProcessor& upload,
                                std::function<void(bool hasHungUp)> done) {
  constexpr uint32_t kMilliseconds = 300;
  sink_.HoldInput();
  endOfLine_.SetMilliseconds(
      kMilliseconds, [this, self = ProcessorPointer::Retain(&upload), done = std::move(done)] {
        // The retained pointer has kept the upload alive, but it may have ended during the wait,
        // and then done must not run.
        if (self->HasEnded()) return;
        done(sink_.GetVirtualFileSystem().GetSession().HasClientHungUp());
        sink_.ReleaseInput();
      });
}
