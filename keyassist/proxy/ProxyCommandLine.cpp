#include "keyassist/proxy/ProxyCommandLine.h"

#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

#include <climits>

#include "Library/VUtils/text/Tokenize.h"
#include "keyassist/proxy/ProxyProcess.h"
#include "keyassist/proxy/ProxyTemplate.h"

using Words = std::vector<std::string>;

static Words Split(std::string_view text) {
  Words words;
  VTokenizeStdString(text, words, {" ", "\t"}, {"\"\""}, /*skipEmpty=*/true, /*stripQuotes=*/false);
  return words;
}

static Words Expand(Words words, std::string_view host, uint16_t port) {
  for (std::string& word : words) {
    if (ExpandProxyTemplate(word, host, port) != 0) return {};
  }
  return words;
}

Words ExpandConnectCommand(std::string_view text, std::string_view host, uint16_t port) {
  return Expand(Split(text), host, port);
}

static VString GetHost(const IInternetAddress* address) {
  return address ? address->ToNarrowString(/*withPort=*/false) : VString();
}

static VString GetPort(const IInternetAddress* address) {
  return address ? std::to_string(address->GetPort()).c_str() : "";
}

static VString GetHostToConnectTo(const IInternetAddress* listener) {
  if (!listener || !listener->IsAnyAddress()) return GetHost(listener);
  return listener->GetFamily() == AF_INET ? "127.0.0.1" : "[::1]";
}

Words ExpandListenCommand(std::string_view text, const IInternetAddress* listener,
                          const IInternetAddress* remoteBind) {
  Words words = Split(text);
  for (std::string& word : words) {
    VString expanded(word);
    expanded.Replace("%llh", GetHostToConnectTo(listener).c_str());
    expanded.Replace("%llp", GetPort(listener).c_str());
    expanded.Replace("%rbh", GetHost(remoteBind).c_str());
    expanded.Replace("%rbp", GetPort(remoteBind).c_str());
    word = expanded.c_str();
  }
  return Expand(std::move(words), "", 0);
}

// What the shell prints last, or nothing when it fails. A profile may never end, print without end,
// or leave a job behind that keeps the pipe open.
static std::string ReadUntilExit(ProxyProcess& shell, int fd) {
  using namespace std::chrono_literals;
  constexpr auto kPatience = 20s;
  constexpr size_t kKept = 2 * PATH_MAX, kPipeCapacity = 65536;
  const auto deadline = std::chrono::steady_clock::now() + kPatience;
  fcntl(fd, F_SETFL, O_NONBLOCK);
  std::string text, piece(kPipeCapacity, '\0');
  std::optional<int> status;
  while (!status && std::chrono::steady_clock::now() < deadline) {
    status = shell.WaitForExit(5ms);
    const ssize_t count = read(fd, piece.data(), piece.size());
    if (count > 0) text.append(piece, 0, count);
    if (text.size() > kKept) text.erase(0, text.size() - kKept);
  }
  return status == 0 ? text : "";
}

std::string FindProgramWithLoginShell(std::string word) {
  std::erase(word, '"');
  const passwd* account = getpwuid(geteuid());
  int readEnd, writeEnd;
  if (OpenProxyPipe(readEnd, writeEnd) != 0) return {};
  ProxyProcess shell;
  VReportMessageParams ignored;
  const int error =
      shell.Start({account ? account->pw_shell : "sh", "-lc", "which \"$1\"", "sh", word},
                  {-1, writeEnd, -1}, ignored);
  close(writeEnd);
  std::string output = error == 0 ? ReadUntilExit(shell, readEnd) : "";
  close(readEnd);

  // The lines before the last are what the profile has printed.
  if (output.ends_with('\n')) output.pop_back();
  const std::string path = output.substr(output.rfind('\n') + 1);
  return path.starts_with('/') ? path : "";
}
