#include "server/logging/SessionLogDestination.h"

#include "Library/VUtils/log/VFileDestination.h"
#include "Library/VUtils/log/VW3CFileDestination.h"
#include "server/interfaces/ITervox.h"

namespace {

template <class File>
class SessionFile : public File {
 public:
  template <class... Arguments>
  explicit SessionFile(uint32_t sessionId, const Arguments&... arguments)
      : File(arguments...), sessionId_(sessionId) {}

  void LogEvent(const VLogEvent& event) override {
    if (event.GetSessionId() == sessionId_) File::LogEvent(event);
  }

 private:
  const uint32_t sessionId_;
};

class W3CSessionFile final : public SessionFile<VW3CFileDestination> {
 public:
  using SessionFile::SessionFile;

  void ReportMessage(const IReportMessageParams&) override {}
};

}  // namespace

VUnknownPointer<LogFileDestination> CreateSessionLogDestination(
    bool w3c, uint32_t sessionId, VReportMessageDestination* fallback) {
  ILogFileDestinationSink* owner = GetServer()->GetLogFileSink();
  if (!w3c) return MakeObject<SessionFile<VFileDestination>>(sessionId, fallback, owner);
  return MakeObject<W3CSessionFile>(sessionId, fallback, GetServer()->GetProductTitle().c_str(),
                                    owner);
}
