#include <gtest/gtest.h>
#include <signal.h>
#include <stdio.h>

#include <sstream>
#include <vector>

#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/kex/StandardPrimes.h"
#include "ssh/transport/KexNegotiation.h"
#include "tests/support/OpenSSHAlgorithms.h"
#include "tests/support/TemporaryFolder.h"

namespace SSH2 {
namespace {

std::string ReadAll(FILE* pipe) {
  std::string output;
  char buffer[4096];
  for (size_t count; (count = fread(buffer, 1, sizeof buffer, pipe)) > 0;) {
    output.append(buffer, count);
  }
  return output;
}

std::string Shell(const std::string& command) {
  FILE* pipe = popen(command.c_str(), "r");
  const std::string output = ReadAll(pipe);
  pclose(pipe);
  return output;
}

// A key of every kind, and a prime for group exchanges.
struct ServerFiles {
  ServerFiles() {
    std::vector kinds = {"ed25519", "ecdsa -b 256", "ecdsa -b 384", "ecdsa -b 521", "rsa"};
    if (hasDsa) kinds.push_back("dsa");
    for (const char* kind : kinds) {
      keys.push_back(folder / std::to_string(keys.size()));
      Shell("ssh-keygen -q -N '' -f " + keys.back() + " -t " + kind);
    }
    std::ostringstream line;
    line << "20240101000000 2 6 100 2047 2 " << std::hex << std::uppercase
         << GetStandardPrime(2048);
    std::string text = line.str();
    text.back() = '\n';  // not the «h» of a hexadecimal number
    WriteTestFile(primes, text);
  }

  const bool hasDsa = IsInOpenSSH("key", "ssh-dss");
  const TemporaryFolder folder;
  const std::string primes = folder / "primes";
  std::vector<std::string> keys;
};

class HelloServer {
 public:
  explicit HelloServer(const char* compressions) {
    std::string command = "exec " HELLO_SERVER " ";
    command += compressions + (' ' + files.primes);
    for (const std::string& key : files.keys) command += ' ' + key;
    server_ = popen((command + " 2>/dev/null").c_str(), "r");
    EXPECT_EQ(fscanf(server_, "%d %d", &port_, &process_), 2);
  }
  ~HelloServer() {
    if (process_ > 0) kill(process_, SIGKILL);  // 0 would be this test and all that runs beside it
    pclose(server_);
  }

  // What OpenSSH's client tells about a log-in.
  std::string Connect(const std::string& options) const {
    return Shell(
        "timeout 20 ssh -F /dev/null -vv -o GSSAPIAuthentication=no"
        " -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null -p " +
        std::to_string(port_) + ' ' + options + " nobody@127.0.0.1 true 2>&1");
  }
  int GetPort() const { return port_; }

  static inline const ServerFiles files;

 private:
  FILE* server_;
  int port_ = 0;
  pid_t process_ = 0;
};

TEST(OpenSSHHandshakeTest, SucceedsWithEveryAlgorithmThatBothSidesKnow) {
  const SSH::AlgorithmTables& tables = GetAlgorithmTables();
  const struct {
    const char* query;
    std::string options;
    const SSH::AlgorithmTable& table;
    size_t least;
  } kKinds[] = {
      {"cipher", "-o Ciphers=", tables.cipher, 10},
      {"mac", "-o Ciphers=aes128-ctr -o MACs=", tables.mac, 11},
      {"kex", "-o KexAlgorithms=", tables.kex, 11},
      {"HostKeyAlgorithms", "-o HostKeyAlgorithms=", tables.serverHostKey,
       HelloServer::files.hasDsa ? 8u : 7u},
  };
  const HelloServer server("none");
  for (const auto& kind : kKinds) {
    std::istringstream names(Shell(std::string("ssh -Q ") + kind.query));
    size_t tried = 0;
    for (std::string name; std::getline(names, name);) {
      if (SSH::IntersectAlgorithmList(name.c_str(), kind.table).IsEmpty()) continue;
      ++tried;
      const std::string output = server.Connect(kind.options + name);
      EXPECT_NE(output.find("SSH2_MSG_SERVICE_ACCEPT received"), std::string::npos) << name << '\n'
                                                                                    << output;
      EXPECT_NE(output.find("open failed: administratively prohibited: hello"), std::string::npos)
          << name;
      EXPECT_NE(output.find("resetting read seqnr"), std::string::npos)
          << "no strict kex: " << name;
    }
    EXPECT_GE(tried, kind.least) << kind.query;
  }
}

TEST(OpenSSHHandshakeTest, CompressesFromTheStartOrFromTheLogIn) {
  for (const char* compression : {"zlib", "zlib@openssh.com"}) {
    if (!IsInOpenSSH("compression", compression)) continue;
    const std::string output = HelloServer(compression).Connect("-C");
    EXPECT_NE(output.find(std::string("compression: ") + compression), std::string::npos);
    EXPECT_NE(output.find("administratively prohibited: hello"), std::string::npos) << output;
  }
}

TEST(OpenSSHHandshakeTest, KeyscanSeesTheHostKeysInTheirOrder) {
  const HelloServer server("none");
  const std::string keys = Shell("ssh-keyscan -t ed25519,rsa -p " +
                                 std::to_string(server.GetPort()) + " 127.0.0.1 2>/dev/null");
  for (const int key : {0, 4}) {
    const std::string line = ReadTestFile(HelloServer::files.keys[key] + ".pub");
    EXPECT_NE(keys.find(line.substr(0, line.rfind(' '))), std::string::npos) << keys;
  }
  const std::string offered =
      "host key algorithms: ssh-ed25519,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,"
      "ecdsa-sha2-nistp521,rsa-sha2-512,rsa-sha2-256,ssh-rsa";
  EXPECT_NE(server.Connect("").find(offered + (HelloServer::files.hasDsa ? ",ssh-dss" : "")),
            std::string::npos);
}

}  // namespace
}  // namespace SSH2
