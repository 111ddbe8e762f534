#include "Library/VUtils/log/VConsoleDestination.h"

#include <termios.h>
#include <unistd.h>

#include "Library/VUtils/system/Console.h"

namespace {

// Another program may have left the terminal in raw mode, where a line feed alone doesn't lead back
// to the first column. The settings are touched only then: changing them stops a background job.
class LineOutputScope {
 public:
  LineOutputScope()
      : wasRaw_(tcgetattr(STDERR_FILENO, &settings_) == 0 && !(settings_.c_oflag & OPOST)) {
    if (!wasRaw_) return;
    termios processed = settings_;
    processed.c_oflag |= OPOST;
    tcsetattr(STDERR_FILENO, TCSANOW, &processed);
  }
  ~LineOutputScope() {
    if (wasRaw_) tcsetattr(STDERR_FILENO, TCSANOW, &settings_);
  }

 private:
  termios settings_;
  const bool wasRaw_;
};

}  // namespace

void VConsoleDestination::WriteText(int32_t topic, const std::wstring& text) {
  if (showsOnlyErrors_ && topic != topic::kError) return;
  const LineOutputScope scope;
  const std::wstring lines = isLog_ ? MakeRecordText(text) : MakeRecordText(text, L"");
  if (output_ == Output::Stdout ||
      (output_ == Output::InfoToStdout && topic == topic::kInformation)) {
    VWriteStdout(lines.c_str());
  } else {
    VWriteStderr(lines.c_str());
  }
}

std::wstring VConsoleDestination::GetReportText(const IReportMessageParams& message) const {
  return isLog_ ? GetRecordText(message) : message.GetText();
}
