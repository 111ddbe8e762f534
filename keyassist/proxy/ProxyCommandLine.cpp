#include "keyassist/proxy/ProxyCommandLine.h"

#include <pwd.h>
#include <unistd.h>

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

static std::string ReadToEnd(int fd) {
  std::string text;
  char piece[256];
  for (ssize_t count; (count = TEMP_FAILURE_RETRY(read(fd, piece, sizeof piece))) > 0;) {
    text.append(piece, count);
  }
  return text;
}

std::string FindProgramWithLoginShell(std::string word) {
  constexpr std::chrono::seconds kPatience{10};  // once it has closed its output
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
  std::string output = ReadToEnd(readEnd);
  close(readEnd);
  if (error != 0 || shell.WaitForExit(kPatience) != 0) return {};

  // The lines before the last are what the profile has printed.
  if (output.ends_with('\n')) output.pop_back();
  const std::string path = output.substr(output.rfind('\n') + 1);
  return path.starts_with('/') ? path : "";
}
