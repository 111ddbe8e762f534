#include "Library/VUtils/log/VSyslogDestination.h"

#include <sys/socket.h>
#include <sys/uio.h>
#include <sys/un.h>

#include <algorithm>

#include "Library/VUtils/log/LineTime.h"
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
  if (Send(severity, record)) return;
  const bool isMissing = errno == ENOENT || errno == ECONNREFUSED;
  if (isMissing && topic != topic::kError) return;
  // It knows the console, and services that read a stream.
  openlog(identity_.c_str(), LOG_CONS | LOG_PID, facility_);
  syslog(severity, "%s", record.c_str());
  closelog();
}

// The address goes with each line. So a service that starts late or anew gets the next one: it
// makes itself a new socket, which a connection to the old one wouldn't reach.
bool VSyslogDestination::Send(int severity, const std::string& text) {
  static thread_local LineTime time(GetSyslogTime);
  if (process_ == 0) process_ = getpid();
  std::string header = '<' + std::to_string(facility_ | severity) + '>';
  header.append(time.Get(VTime::Now())).append(" ").append(identity_.c_str());
  header.append("[").append(std::to_string(process_)).append("]: ");

  sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
  std::string_view(service_).copy(address.sun_path, sizeof address.sun_path - 1);
  iovec parts[] = {{header.data(), header.size()}, {const_cast<char*>(text.data()), text.size()}};
  msghdr message{};
  message.msg_name = &address;
  message.msg_namelen = sizeof address;
  message.msg_iov = parts;
  message.msg_iovlen = std::size(parts);
  return RetryInterrupted([&] { return sendmsg(GetSocket(), &message, MSG_NOSIGNAL); }) != -1;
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
  if (const int inherited = socket_.exchange(-1); inherited != -1) close(inherited);
  process_ = 0;
}

std::wstring VSyslogDestination::GetReportText(const IReportMessageParams& message) const {
  return message.GetSingleLineText();
}
