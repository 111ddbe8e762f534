#include "server/logging/SessionLogDestination.h"

#include "Library/VUtils/log/VFileDestination.h"
#include "Library/VUtils/log/VW3CFileDestination.h"
#include "server/interfaces/ITervox.h"
#include "server/logging/DaemonLogFile.h"

namespace {

template <class File>
class SessionFile : public DaemonLogFile<File> {
 public:
  template <class... Arguments>
  explicit SessionFile(const uint32_t& sessionId, const Arguments&... arguments)
      : DaemonLogFile<File>(arguments...), sessionId_(sessionId) {}

  void LogEvent(const VLogEvent& event) override {
    if (event.GetSessionId() == sessionId_) DaemonLogFile<File>::LogEvent(event);
  }

 private:
  const uint32_t& sessionId_;
};

class W3CSessionFile final : public SessionFile<VW3CFileDestination> {
 public:
  using SessionFile::SessionFile;

  void ReportMessage(const IReportMessageParams&) override {}  // these belong to no session
};

}  // namespace

VUnknownPointer<LogFileDestination> CreateSessionLogDestination(
    bool w3c, const uint32_t& sessionId, VReportMessageDestination* fallback) {
  ILogFileDestinationSink* owner = GetServer()->GetLogFileSink();
  if (!w3c) return MakeObject<SessionFile<VFileDestination>>(sessionId, fallback, owner);
  return MakeObject<W3CSessionFile>(sessionId, fallback, GetServer()->GetProductTitle().c_str(),
                                    owner);
}
