#include "server/users/UmaskProbe.h"

#include <poll.h>
#include <unistd.h>

#include <chrono>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/NumberText.h"
#include "config/ServerConfig.h"
#include "server/users/ProcessPipes.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

using std::chrono::steady_clock;

static constexpr std::chrono::seconds kLongestRun{5};
static constexpr size_t kKeptOutput = 4'096;  // the umask is printed last

static bool StartShell(IUser& user, ProcessPipes& pipes) {
  std::string shell;
  VFileNameToNative(user.GetShell(), shell);
  VString name;
  VSplitPath(shell, name);
  // The "-" makes it a login shell. The "echo" puts the umask on a line of its own.
  const std::vector<VString> arguments = {VString("-") + name, "-c", "echo \"\"; umask"};
  return user.StartProcess(pipes, shell.c_str(), arguments, user.GetEnvironment());
}

// Gets the end of what the shell prints. False with the cause in the last error.
static bool ReadOutput(const ProcessPipes& pipes, std::string& output) {
  const auto deadline = steady_clock::now() + kLongestRun;
  pollfd streams[] = {{pipes.output, POLLIN, 0}, {pipes.error, POLLIN, 0}};
  for (;;) {
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline - steady_clock::now()).count();
    if (left <= 0) {
      VSetLastError(ETIMEDOUT);
      return false;
    }
    const int ready = poll(streams, std::size(streams), static_cast<int>(left));
    if (ready == -1 && errno != EINTR) return false;
    if (ready <= 0) continue;
    for (pollfd& stream : streams) {
      if (!stream.revents) continue;
      char block[1024];
      const ssize_t count = read(stream.fd, block, sizeof block);
      if (count == -1) return false;
      const bool isOutput = stream.fd == pipes.output;
      if (isOutput && count == 0) return true;
      if (isOutput) output.append(block, static_cast<size_t>(count));
      if (count == 0) stream.fd = -1;
    }
    if (output.size() > kKeptOutput) output.erase(0, output.size() - kKeptOutput);
  }
}

// The last line if it is a number, else an empty text.
static std::string GetLastNumber(const std::string& output) {
  const size_t last = output.find_last_not_of(" \t\r\n\v\f");
  if (last == std::string::npos) return {};
  const size_t start = output.find_last_not_of("0123456789", last) + 1;
  if (start > 0 && output[start - 1] != '\n') return {};
  return output.substr(start, last + 1 - start);
}

mode_t ProbeUmask(IUser& user, const IClientSession& session, mode_t ifUnnamed) {
  const auto config = GetServerConfig();
  if (!config->EnableUmaskDiscovery || user.IsInternalUser() ||
      !session.HasRight(access_type::kShell)) {
    return config->DefaultUmask;
  }

  const VUnicodeString name = user.GetUserName();
  const auto fail = [&](const VReportMessageParams& message) {
    LogForUser(user, name, topic::kError, message);
    return mode_t{config->DefaultUmask};
  };
  ProcessPipes pipes;
  pipes.killsDescendants = true;
  if (!StartShell(user, pipes)) {
    return fail(MakeSessionMessage(user, msg::UmaskShellNotStarted, name, ErrorText()));
  }
  close(std::exchange(pipes.input, -1));  // a login script that asks something gets no answer
  std::string output;
  const bool isRead = ReadOutput(pipes, output);
  const int error = VGetLastError();
  pipes.Close();
  if (!isRead) return fail(MakeSessionMessage(user, msg::UmaskNotRead, name, ErrorText{error}));

  const std::string number = GetLastNumber(output);
  if (number.empty() || number.size() > 4) {
    // The shell may be nologin, which only prints that the account is not available.
    LogForUser(user, name, topic::kDebug, MakeSessionMessage(user, msg::UmaskNotFound, name));
    return ifUnnamed;
  }
  uint32_t mask;
  if (!VParseUInt32(number.c_str(), &mask, 8) || mask > 0777) {
    return fail(MakeSessionMessage(user, msg::UmaskTextNotValid, number, name));
  }
  return mask;
}
