#include "Library/VUtils/log/VSyslogDestination.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "Library/VUtils/log/LineTime.h"
#include "Library/VUtils/log/LogMessages.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"

int GetSyslogSeverity(int32_t topic) {
  switch (topic) {
    case topic::kError:
      return LOG_ERR;
    case topic::kWarning:
      return LOG_WARNING;
    case topic::kInformation:
      return LOG_INFO;
    case topic::kDebug:
      return LOG_DEBUG;
    default:
      return LOG_NOTICE;
  }
}

std::wstring GetSyslogText(std::wstring text) {
  if (!text.empty()) std::replace(text.begin(), text.end() - 1, L'\n', L' ');
  return text;
}

std::string GetSyslogTime(VTime time) {
  static const locale_t english = newlocale(LC_TIME_MASK, "C", nullptr);
  tm parts;
  char text[32];
  if (!time.GetLocalTm(&parts)) return {};
  return {text, strftime_l(text, sizeof text, "%b %e %H:%M:%S", &parts, english)};
}

void VSyslogDestination::WriteText(int32_t topic, const std::wstring& text) {
  const int severity = GetSyslogSeverity(topic);
  const std::string record =
      VWideToLocale(GetTopicName(topic) + (L',' + GetSyslogText(MakeRecordText(text, L""))));
  const std::string line = FormatLine(severity, record);
  IDeferredProcedureDispatcher* const loop = GetDeferredProcedureDispatcher();
  const bool isLoops = loop && loop->IsDispatcherThread();
  if (isLoops && !SendWaiting()) return Keep(line);
  if (Send(line, loop ? MSG_DONTWAIT : 0)) return;
  if (errno == EAGAIN) {
    if (isLoops) return Keep(line);
    const auto self = VUnknownPointer<VSyslogDestination>::Retain(this);
    return loop->QueueCall([self, line] { self->Keep(line); });
  }
  const bool isMissing = errno == ENOENT || errno == ECONNREFUSED;
  if (isMissing && topic != topic::kError) return;
  // It knows the console, and services that read a stream.
  openlog(identity_.c_str(), LOG_CONS | LOG_PID, facility_);
  syslog(severity, "%s", record.c_str());
  closelog();
}

std::string VSyslogDestination::FormatLine(int severity, const std::string& text) {
  static thread_local LineTime time(GetSyslogTime);
  if (process_ == 0) process_ = getpid();
  std::string line = '<' + std::to_string(facility_ | severity) + '>';
  line.append(time.Get(VTime::Now())).append(" ").append(identity_.c_str());
  return line.append("[").append(std::to_string(process_)).append("]: ").append(text);
}

// The address goes with each line. So a service that starts late or anew gets the next one: it
// makes itself a new socket, which a connection to the old one wouldn't reach.
bool VSyslogDestination::Send(const std::string& line, int flags) {
  sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
  std::string_view(service_).copy(address.sun_path, sizeof address.sun_path - 1);
  return RetryInterrupted([&] {
           return sendto(GetSocket(), line.data(), line.size(), MSG_NOSIGNAL | flags,
                         reinterpret_cast<const sockaddr*>(&address), sizeof address);
         }) != -1;
}

// ---- While the service takes none. ----

void VSyslogDestination::Keep(std::string line) {
  constexpr size_t kMostBytes = 1 << 20;
  if (waitingBytes_ + line.size() > kMostBytes) {
    ++lostLines_;
    return;
  }
  waitingBytes_ += line.size();
  waiting_.push_back(std::move(line));
  if (!nextTry_.IsSet()) nextTry_.Set(1, [this] { SendWaiting(); });
}

bool VSyslogDestination::SendWaiting() {
  for (; !waiting_.empty(); waiting_.pop_front()) {
    if (!Send(waiting_.front(), MSG_DONTWAIT) && errno == EAGAIN) {
      nextTry_.Set(1, [this] { SendWaiting(); });
      return false;
    }
    waitingBytes_ -= waiting_.front().size();
  }
  if (const size_t lost = std::exchange(lostLines_, 0)) {
    VReportMessageParams message(msg::SyslogLinesLost);
    WriteText(topic::kWarning, GetReportText(message.With(std::to_string(lost))));
  }
  return true;
}

void VSyslogDestination::Finish() {
  constexpr useconds_t kPause = 10'000;
  constexpr int kMostTries = 500;
  for (int tries = 0; !SendWaiting() && tries < kMostTries; ++tries) usleep(kPause);
}

VSyslogDestination::~VSyslogDestination() {
  Finish();
  ResetAfterFork();
}

int VSyslogDestination::GetSocket() {
  int current = socket_;
  if (current != -1) return current;
  const int own = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (own == -1 || socket_.compare_exchange_strong(current, own)) return own;
  close(own);  // another thread was first
  return current;
}

// The parent's lines, which the service may not have read yet, take room in the parent's socket.
void VSyslogDestination::ResetAfterFork() {
  nextTry_.Cancel();
  waiting_.clear();
  waitingBytes_ = lostLines_ = 0;
  if (const int inherited = socket_.exchange(-1); inherited != -1) close(inherited);
  process_ = 0;
}

std::wstring VSyslogDestination::GetReportText(const IReportMessageParams& message) const {
  return message.GetSingleLineText();
}
