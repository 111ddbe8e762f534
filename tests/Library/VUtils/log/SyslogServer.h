/*
 * Starts rsyslogd as a child process with a configuration of its own, and reads back the file to
 * which it writes its records. The ports and the folder are chosen once for each object, so a
 * server that is stopped and started again has the same address and goes on with the same files.
 * Records arrive with a delay, so callers have to ask repeatedly.
 */
#pragma once

#include <arpa/inet.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "tests/support/TemporaryFolder.h"

// A real syslog server on free ports of a loopback address. It keeps each record as one line: its
// priority, tag and text, with control characters as «#012».
class SyslogServer {
 public:
  SyslogServer() {
    WriteTestFile(
        folder_ / "conf",
        "global(workDirectory=\"" + folder_.GetPath() +
            "\")\n"
            "module(load=\"imudp\")\n"
            "module(load=\"imtcp\")\n"
            "template(name=\"record\" type=\"string\" string=\"%pri% %syslogtag%%msg%\\n\")\n"
            "input(type=\"imudp\" address=\"" +
            kAddress + "\" port=\"" + std::to_string(udpPort_) +
            "\")\n"
            "input(type=\"imtcp\" address=\"" +
            kAddress + "\" port=\"" + std::to_string(tcpPort_) +
            "\")\n"
            "*.* action(type=\"omfile\" file=\"" +
            folder_ / "log" + "\" template=\"record\")\n");
    Start();
  }
  ~SyslogServer() { Stop(); }

  void Start() {
    const std::string conf = folder_ / "conf", pid = folder_ / "pid";
    process_ = fork();
    if (process_ != 0) return;
    // The server would otherwise live on if the test process is killed before it can call Stop.
    // The option -n below keeps rsyslogd in the foreground, so that process_ is the server itself.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    execl(RSYSLOG_PROGRAM, "rsyslogd", "-n", "-M", RSYSLOG_MODULES, "-f", conf.c_str(), "-i",
          pid.c_str(), nullptr);
    _exit(127);
  }
  void Stop() {
    // After a first Stop there is no process left, and kill with 0 would signal the test's whole
    // process group.
    if (process_ == 0) return;
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
    process_ = 0;
  }

  std::wstring GetAddress(bool tcp) const {
    return std::wstring(kAddress.begin(), kAddress.end()) + L':' +
           std::to_wstring(tcp ? tcpPort_ : udpPort_);
  }
  std::string GetRecords() const { return ReadTestFile(folder_ / "log"); }
  bool HasRecord(const std::string& record) const {
    // The added line feed lets the first line match as well, so that whole lines are compared.
    return ("\n" + GetRecords()).find("\n" + record + "\n") != std::string::npos;
  }

 private:
  // No other test uses this address, so none takes a port of it before the server binds it.
  static inline const std::string kAddress = "127.0.5.14";

  // Binds to port 0, for which the kernel picks a free port, reads that port and gives it back by
  // closing the socket.
  static uint16_t FindFreePort(int type) {
    const int descriptor = socket(AF_INET, type, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = inet_addr(kAddress.c_str());
    socklen_t size = sizeof address;
    bind(descriptor, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
    close(descriptor);
    return ntohs(address.sin_port);
  }

  // The constructor uses the folder and both ports, which is possible because members are
  // initialised before its body runs.
  const TemporaryFolder folder_;
  const uint16_t udpPort_ = FindFreePort(SOCK_DGRAM);
  const uint16_t tcpPort_ = FindFreePort(SOCK_STREAM);
  pid_t process_ = 0;
};
