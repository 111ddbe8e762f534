#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/net/VHostnameResolver.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "keyassist/proxy/ProxyCommandLine.h"
#include "keyassist/proxy/ProxyMessages.h"
#include "keyassist/proxy/VProxyCommandSocket.h"
#include "tests/keyassist/ProxyCaller.h"
#include "tests/support/TemporaryFolder.h"

using testing::IsSubstring;

namespace {

class ProxyCommandTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { CarryMessages({kProxyMessages}); }

  // For connecting and for listening.
  void Use(const std::string& command) {
    ProxySettings settings;
    settings.command = settings.prompt = command.c_str();
    socket_ = MakeObject<VProxyCommandSocket>(
        settings, loop_.Get(),
        [this](int, const VUnicodeString& text) { trace_ += VString(text).c_str(); });
    socket_->SetSink(caller_.Get());
    socket_->SetListenSink(caller_.Get());
  }
  void UseScript(const std::string& script, const std::string& arguments = "") {
    WriteTestFile(folder_ / "script", script);
    Use("sh " + folder_ / "script " + arguments);
  }
  template <class Condition>
  void RunUntil(Condition isMet) {
    for (const time_t start = time(nullptr); !isMet() && time(nullptr) < start + 60;) {
      loop_->RunOnce(nullptr, 100);
    }
  }
  SocketStatus Await(std::vector<SocketStatus>& list) {
    RunUntil([&] { return !list.empty(); });
    return list.empty() ? ETIMEDOUT : std::exchange(list, {}).front();
  }
  SocketStatus Connect(const char* host = "server") {
    socket_->ConnectByName(nullptr, host, 22, nullptr);
    return Await(caller_->outcomes);
  }
  SocketStatus Read(ISocket& socket) {
    socket.Read(nullptr, MakeObject<VBasicBuffer>(65536).Get());
    return Await(caller_->reads);
  }
  std::string ReadToEnd() {
    while (Read(*socket_) == 0) {
    }
    return caller_->data;
  }
  void Write(const std::string& text) {
    socket_->Write(nullptr, MakeObject<VBasicBuffer>(text.data(), text.size()).Get());
  }
  void Close() {
    socket_->Close();
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a process is left";
  }
  // The login shell must not run a real user's profile.
  void SetUp() override { setenv("HOME", (folder_ / "").c_str(), /*replace=*/1); }
  void TearDown() override {
    home_ ? setenv("HOME", home_, /*replace=*/1) : unsetenv("HOME");
    if (socket_) Close();
  }

  const TemporaryFolder folder_;
  const char* const home_ = getenv("HOME");
  const VUnknownPointer<VSelector> loop_ = MakeObject<VSelector>();
  const VUnknownPointer<Caller> caller_ = MakeObject<Caller>();
  SocketPointer socket_;
  std::string trace_;
};

TEST_F(ProxyCommandTest, CarriesMoreThanAPipeHolds) {
  UseScript("echo noise >&2; cat");
  std::string text;
  while (text.size() < 1000000) text += std::to_string(text.size());
  Write(text);
  ASSERT_EQ(Connect(), 0u);
  while (caller_->data.size() < text.size()) ASSERT_EQ(Read(*socket_), 0u);
  EXPECT_EQ(caller_->writes, std::vector<SocketStatus>{0});
  socket_->Shutdown(SHUT_WR);
  EXPECT_TRUE(ReadToEnd() == text);
  EXPECT_PRED_FORMAT2(IsSubstring, "[PROXY] : stderr: noise", trace_);
}

TEST_F(ProxyCommandTest, TheCommandGetsItsWordsAndNoOtherDescriptor) {
  const int inheritable = fcntl(STDERR_FILENO, F_DUPFD, 200);
  UseScript("printf '<%s>' \"$@\"; ls /proc/$$/fd/" + std::to_string(inheritable),
            "%h\t%%p:%P \"a b\"");
  ASSERT_EQ(Connect("x y;%p"), 0u);
  close(inheritable);
  EXPECT_EQ(ReadToEnd(), "<x y;%p><%p:22><\"a b\">");
}

TEST_F(ProxyCommandTest, TellsWhyACommandDoesNotStart) {
  const struct {
    const char *command, *host;
    SocketStatus status;
  } cases[] = {
      {"no-such-command %h", "server", ENOENT},
      {" \t", "server", msg::ParameterIncorrect},
      {"nc %llh", "server", msg::ParameterIncorrect},
      {"nc %h", "-l", msg::ProxyTargetInvalid},
  };
  for (const auto& test : cases) {
    Use(test.command);
    EXPECT_EQ(Connect(test.host), test.status) << test.command;
    Close();
  }
  EXPECT_PRED_FORMAT2(IsSubstring,
                      "Failed to start command no-such-command (no-such-command server): No such",
                      trace_);
}

TEST_F(ProxyCommandTest, ACommandThatEndsEarlyEndsBothDirections) {
  UseScript("exec <&-; exit 3");
  ASSERT_EQ(Connect(), 0u);
  EXPECT_EQ(Read(*socket_), 0u);
  EXPECT_EQ(Read(*socket_), msg::SocketClosed);
  Write("late");
  EXPECT_EQ(Await(caller_->writes), SocketStatus{EPIPE});
  Close();
  EXPECT_PRED_FORMAT2(IsSubstring, "Proxy command exit status: 0x00000003", trace_);
}

TEST_F(ProxyCommandTest, ACommandThatNeverEndsIsKilled) {
  UseScript("trap '' TERM; echo ready; exec sleep 1000");
  ASSERT_EQ(Connect(), 0u);
  ASSERT_EQ(Read(*socket_), 0u);
  socket_->Read(nullptr, MakeObject<VBasicBuffer>(1).Get());
  Close();
  EXPECT_EQ(Await(caller_->reads), msg::SocketClosed);
  EXPECT_EQ(Read(*socket_), msg::SocketClosed);
  EXPECT_PRED_FORMAT2(IsSubstring, "Proxy command abandoned.", trace_);
}

TEST_F(ProxyCommandTest, ListensThroughACommand) {
  // The script gets as far as the connection only if its output is read.
  UseScript("head -c 200000 /dev/zero; echo $1 | nc -N $2 $3; cat",
            "%rbh:%rbp %llh %llp ann@192.0.2.7");
  EXPECT_EQ(socket_->Bind(nullptr, ParseInternetAddress("127.0.0.1").Get()), msg::IoPending);
  ASSERT_EQ(Await(caller_->outcomes), 0u);
  ASSERT_EQ(socket_->Listen(1), 0u);
  socket_->Accept(nullptr);
  ASSERT_EQ(Await(caller_->outcomes), 0u);
  AddressPointer remote;
  ASSERT_EQ(socket_->GetLocalAddress(remote.Receive()), 0u);
  EXPECT_EQ(remote->ToNarrowString(false), "192.0.2.7");

  const SocketPointer accepted = std::move(caller_->accepted);
  caller_->data.clear();
  accepted->SetSink(caller_.Get());
  EXPECT_EQ(Read(*accepted), 0u);
  EXPECT_EQ(caller_->data, "0.0.0.0:" + std::to_string(remote->GetPort()) + "\n");
  accepted->Close();
}

TEST_F(ProxyCommandTest, LooksUpTheHostOnWhichTheCommandListens) {
  const auto resolver = MakeObject<VHostnameResolver>();
  SetServerHostnameResolver(resolver.Get());
  UseScript("cat", "ann@localhost");
  socket_->Bind(nullptr, ParseInternetAddress("127.0.0.1").Get());
  SetServerHostnameResolver(nullptr);
  EXPECT_EQ(socket_->Listen(1), SocketStatus{EINVAL});
  ASSERT_EQ(Await(caller_->outcomes), 0u);
  ASSERT_EQ(socket_->Listen(1), 0u);
  AddressPointer remote;
  ASSERT_EQ(socket_->GetLocalAddress(remote.Receive()), 0u);
  EXPECT_TRUE(remote->IsLoopback());
}

TEST_F(ProxyCommandTest, DoesNotListenWithoutItsCommand) {
  for (const auto& [command, status] :
       {std::pair{"false", ENETDOWN}, {"no-such-command", ENOENT}}) {
    Use(command);
    socket_->Bind(nullptr, ParseInternetAddress("127.0.0.1").Get());
    ASSERT_EQ(Await(caller_->outcomes), 0u);
    EXPECT_EQ(socket_->Listen(1), static_cast<SocketStatus>(status));
    Close();
  }
}

TEST_F(ProxyCommandTest, AListenerOnAnyAddressIsReachedByLoopback) {
  for (const auto& [listener, word] :
       {std::pair{"0.0.0.0:9", "127.0.0.1:9"}, {"[::]:9", "[::1]:9"}}) {
    EXPECT_EQ(ExpandListenCommand("%llh:%llp", ParseInternetAddress(listener).Get(), nullptr),
              std::vector<std::string>{word});
  }
}

}  // namespace
