/*
 * Runs a GreetingServer inside the test process and checks how it reaps children, opens and swaps
 * listening sockets, warns about its configuration, reads its user database and follows its syslog
 * setting. The fixture writes a configuration file into a temporary folder, starts the server from
 * it and records the log, which the tests then search. Server, selector and report router belong
 * to the whole process, so the fixture takes its server and the log destinations away again after
 * a test. Sockets and children are served while Run or RunOnce turns the selector.
 */
#include <netinet/tcp.h>
#include <sys/wait.h>

#include <algorithm>

#include "Library/VUtils/net/InternetAddress.h"
#include "config/ConfigMessages.h"
#include "config/accounts/AccountMessages.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/filters/FilterMessages.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ProfileMessages.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/ProgramNames.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/server/daemon/GreetingServer.h"

// A daemon in the test's own process.
class ServerTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    CarryMessages({kConfigMessages, kItemMessages, kProfileMessages, kAccountMessages,
                   kDaemonMessages, kFilterMessages, kSessionMessages});
  }
  ServerTest() { GetReportRouter().AddDestination(log_.Get()); }
  ~ServerTest() override {
    // Members die after this body, so the server is released by hand while the log destination is
    // still there to take what it reports on its way out.
    server_.Release();
    GetReportRouter().RemoveAllDestinations();
  }

  void Configure(const std::string& options) {
    WriteTestFile(folder_ / "config", "PidFilename " + folder_ / "pid" + "\n" + options);
    SetConfigPath(VUnicodeString((folder_ / "config").c_str()));
  }
  void Start(const std::string& options) {
    Configure(options);
    VReportMessageParams error;
    ASSERT_TRUE(server_->Initialize(error));
    ASSERT_EQ(server_->Start(), 0u);
  }
  bool HasLogged(const std::string& text) const {
    return std::ranges::any_of(
        log_->texts, [&](const std::string& line) { return line.find(text) != line.npos; });
  }

  const TemporaryFolder folder_;
  const VUnknownPointer<RecordingDestination> log_ = MakeObject<RecordingDestination>();
  VUnknownPointer<GreetingServer> server_ = MakeObject<GreetingServer>();
};

// The child leaves through _exit, which skips the exit handlers and buffered output copied from
// the test process. WNOWAIT waits for its end without reaping it, so the server later meets a
// child that was dead before it was registered.
static pid_t ForkChild(int status) {
  const pid_t pid = fork();
  if (pid == 0) _exit(status);
  siginfo_t info;
  waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOWAIT);  // the child is a zombie now
  return pid;
}

// Ends the server's loop from the exit notice, so Run returns in the test because the notice came.
// 7 is the status that the test gives the expected child.
struct ChildSink final : VUnknown<IChildNotify> {
  void OnChildExit(pid_t pid, int status) override {
    EXPECT_EQ(pid, expected);
    EXPECT_EQ(WEXITSTATUS(status), 7);
    GetServer()->RequestExit(0);
  }
  pid_t expected = 0;
};

TEST_F(ServerTest, ReapsOnlyItsOwnChildren) {
  Start("");
  const pid_t silent = ForkChild(0), foreign = ForkChild(5);
  const auto sink = MakeObject<ChildSink>();
  sink->expected = ForkChild(7);
  server_->RegisterChild(silent, nullptr);
  server_->RegisterChild(sink->expected, sink.Get());
  EXPECT_EQ(server_->Run(), 0u);
  // The server has reaped this child although nobody asked for a notice, so nothing is left to
  // wait for. The unregistered one is still a zombie and hands its status 5 to the test.
  EXPECT_EQ(waitpid(silent, nullptr, 0), -1);
  int status = 0;
  EXPECT_EQ(waitpid(foreign, &status, 0), foreign);
  EXPECT_EQ(WEXITSTATUS(status), 5);
}

TEST_F(ServerTest, ListensWhereItCan) {
  Start("");
  // One malformed address, one that is reserved for documentation and so not expected on the
  // machine, and a wildcard whose port 0 lets the kernel choose. A single address that opens is
  // enough for Run to succeed.
  server_->entries = {{"nowhere"}, {"192.0.2.1:1"}, {"[::]:0"}};
  GetSelector()->QueueCall([&] { server_->RequestExit(0); });
  EXPECT_EQ(server_->Run(), 0u);
  EXPECT_TRUE(HasLogged("address nowhere is not a valid"));
  EXPECT_TRUE(HasLogged("Failed to start listening on address 192.0.2.1:1: "));
  EXPECT_TRUE(HasLogged("at address ::"));

  server_->entries = {{"192.0.2.1:1"}};
  EXPECT_EQ(server_->TestConfiguration(/*isForReload=*/false), 0u);  // this doesn't listen
  EXPECT_EQ(server_->Run(), msg::NoAddressUsable);

  // A malformed entry beside a well-formed one gives AddressNotUsable, and malformed entries alone
  // give NoAddressUsable. A repeated address is logged as in use but leaves the result 0.
  server_->entries = {{"192.0.2.1:1"}, {"nowhere"}};
  EXPECT_EQ(server_->TestConfiguration(/*isForReload=*/false), msg::AddressNotUsable);
  server_->entries = {{"192.0.2.1:1"}, {"192.0.2.1:2"}, {"192.0.2.1:1"}};
  EXPECT_EQ(server_->TestConfiguration(/*isForReload=*/false), 0u);
  EXPECT_TRUE(HasLogged("address 192.0.2.1:1: Address already in use"));
  server_->entries = {{"nowhere"}, {"1.2.3.400:22"}};
  EXPECT_EQ(server_->TestConfiguration(/*isForReload=*/false), msg::NoAddressUsable);
  EXPECT_TRUE(HasLogged("address 1.2.3.400:22 is not a valid"));
}

// Turns away entries without settings and notes the port of each socket that opens, in order, so
// the tests can reach addresses configured with port 0.
struct ListenOwner final : VUnknown<IListenOwner> {
  bool AcceptListenAddress(const ListenEntry& entry) override { return entry.settings != nullptr; }
  void OnListening(const ListenEntry&, IInternetAddress& local) override {
    opened.push_back(local.GetPort());
  }
  void OnAccept(void* context, SocketStatus status, ISocket* socket, IInternetAddress*,
                IInternetAddress*) override {
    if (status != 0) return;
    accepted = context;
    socklen_t size = sizeof noDelay;
    socket->GetOption(TCP_NODELAY, &noDelay, &size, IPPROTO_TCP);
    socket->Close();
  }

  // The context that OnAccept gets for a client of this port.
  std::shared_ptr<void> Connect(const ListenSockets& sockets, uint16_t port) {
    accepted = nullptr;
    const int client = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    // The kernel completes the connection from the listen queue, so this returns before the
    // selector accepts it and one thread can play both sides.
    EXPECT_EQ(connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    for (int i = 0; i < 1000 && !accepted; ++i) GetSelector()->RunOnce(nullptr, 10);
    close(client);
    const ListenEntry* const entry = sockets.FindEntry(accepted);
    return entry ? entry->settings : nullptr;
  }

  std::vector<uint16_t> opened;
  void* accepted = nullptr;
  int noDelay = 0;
};

TEST_F(ServerTest, ListenSocketsFollowTheirList) {
  Start("");
  const auto owner = MakeObject<ListenOwner>();
  ListenSockets sockets(*owner);
  const auto before = std::make_shared<int>(), after = std::make_shared<int>();
  sockets.Update({{"127.0.0.1:0", before}, {"127.0.0.2:0", before}, {"127.0.0.3:0"}}, false);
  sockets.Update({{"127.0.0.4:0", after}, {"127.0.0.1:0", after}}, false);
  ASSERT_EQ(owner->opened.size(), 3u);
  EXPECT_EQ(before.use_count(), 1);
  EXPECT_FALSE(sockets.IsListeningOn("127.0.0.2:0"));

  EXPECT_EQ(owner->Connect(sockets, owner->opened[0]), after);
  EXPECT_TRUE(owner->noDelay);
  sockets.CloseAll();
  GetSelector()->RunOnce(nullptr, 0);
}

TEST_F(ServerTest, AddressesOfOnePortTakeEachOthersPlace) {
  Start("");
  const auto owner = MakeObject<ListenOwner>();
  ListenSockets sockets(*owner);
  const auto before = std::make_shared<int>(), after = std::make_shared<int>();
  // Port 0 finds a free port, which is then closed so that the following lists can name it
  // explicitly.
  sockets.Update({{"127.0.0.1:0", before}}, false);
  const uint16_t port = owner->opened[0];
  sockets.CloseAll();
  const VString address = FormatHostPort("127.0.0.1", port), all = FormatHostPort("0.0.0.0", port);
  sockets.Update({{address, before}}, false);

  sockets.Update({{address, after, /*isUsable=*/false}}, false);
  EXPECT_EQ(owner->Connect(sockets, port), before);
  // The old address holds the port that the wildcard needs, so its socket has to close before the
  // new one can bind.
  sockets.Update({{all, after}}, false);
  EXPECT_EQ(owner->Connect(sockets, port), after);
  EXPECT_FALSE(sockets.IsListeningOn(address));

  // The IPv6 wildcard serves IPv4, too, until the list has an IPv4 address.
  const VString both = FormatHostPort("::", port);
  sockets.Update({{both, before}}, false);
  EXPECT_EQ(owner->Connect(sockets, port), before);
  sockets.Update({{both, before}, {all, after}}, false);
  EXPECT_EQ(owner->Connect(sockets, port), after);
  sockets.CloseAll();
  GetSelector()->RunOnce(nullptr, 0);
}

TEST_F(ServerTest, WarningsComeAtALoadAndNotAtALogin) {
  const std::string sub = folder_ / "sub";
  WriteTestFile(sub, "DenyRoot yes\nAccessControl { login{AllowUsers{tvx-late}} sftp{} }");
  const std::string text =
      "FileExtensionsAllowed {txt}\nFileExtensionsDenied {exe}\n"
      "SubconfigurationUserMap { {users{*} path\"" +
      sub + "\"} }\n";
  Start(text);
  const std::string warnings[] = {
      "FileExtensionsAllowed has no effect beside", "DenyRoot on line 1 : ",
      "line 2 in file '" + sub + "': Parse ACL: Could not resolve user name tvx"};
  // The first round adds nothing and checks the warnings of Start; the others check those of a
  // reload. Clearing the log then shows that applying the same subconfiguration to a configuration
  // of its own adds no line.
  for (const char* added : {"", "Port 1", "Nonsense"}) {
    Configure(text + added);
    if (*added) server_->ReloadConfiguration();
    for (const std::string& warning : warnings) EXPECT_TRUE(HasLogged(warning)) << warning;
    log_->texts.clear();
    VReportMessageParams error;  // as at a log-in
    EXPECT_TRUE(KovelConfig(*GetServerConfig())
                    .ApplySubconfiguration(ConfigText::Read(VUnicodeString(sub.c_str())), error));
    EXPECT_TRUE(log_->texts.empty()) << log_->texts[0];
  }

  Configure(
      "UploadCommand /none/scan $Filepath\nCommonPublicKeyFolder "
      "/none/keys\nSFTPVirtualDirectories {\n"
      " Alias \"a\" { Directory \"/none/$USER\" AllowUsers{*} }\n"
      " Alias \"b\" { Directory \"/none/docs\" AllowUsers{*} } }");
  EXPECT_EQ(server_->ReloadConfiguration(), 0u);
  server_->TestConfiguration(/*isForReload=*/false);
  EXPECT_TRUE(HasLogged("'Upload Command': '/none/scan'"));
  EXPECT_TRUE(HasLogged("'Common Public Key Folder': '/none/keys'"));
  EXPECT_TRUE(HasLogged("'SFTP Virtual Directories': '/none/docs'"));
  EXPECT_FALSE(HasLogged("'/none/$USER'"));
}

TEST_F(ServerTest, UserDatabaseIsReadWheneverItCanBeUsed) {
  const std::string path = folder_ / "users";
  WriteTestFile(path, ":Version 3\nbob:x:S-1-1:u:::\n");
  chmod(path.c_str(), 0640);
  Start("EnableUserDatabase yes\nUserDatabaseFile " + path + "\n");
  const auto hasBob = [&] {
    server_->RefreshFilters();
    return GetServerConfig()->UserDatabaseFile.GetUserDatabase().UserExists(L"bob");
  };
  EXPECT_FALSE(hasBob());
  EXPECT_TRUE(HasLogged("limit all access to root."));
  // A session's configuration made while the file is readable by its group finds no users either,
  // even after the options are applied to it again.
  KovelConfig session(*GetServerConfig());
  VReportMessageParams error;
  EXPECT_TRUE(session.ApplySubconfiguration(ConfigText::Read(GetConfigPath()), error));
  EXPECT_FALSE(session.UserDatabaseFile.GetUserDatabase().UserExists(L"bob"));
  chmod(path.c_str(), 0600);
  EXPECT_TRUE(hasBob());
  std::filesystem::remove(path);
  EXPECT_FALSE(hasBob());
}

// A syslog server. It never answers.
class SyslogServer {
 public:
  // Binding to port 0 gets a free port from the kernel, and getsockname tells which, so that two
  // of these servers can run at once.
  SyslogServer() {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(descriptor_, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(descriptor_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
  }
  ~SyslogServer() { close(descriptor_); }

  std::string GetOption() const { return "SyslogServer 127.0.0.1:" + std::to_string(port_) + "\n"; }
  // Logs the text until a line arrives, and returns whether that line has it.
  bool Hears(const std::string& text) const {
    for (int i = 0; i < 1000; ++i) {
      Report(topic::kError, msg::ConfigurationChanged, text);
      GetSelector()->RunOnce(nullptr, 10);
      char line[1000] = {};
      if (recv(descriptor_, line, sizeof line - 1, MSG_DONTWAIT) > 0) {
        return std::string(line).find(text) != std::string::npos;
      }
    }
    return false;
  }

 private:
  const int descriptor_ = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  int port_;
};

TEST_F(ServerTest, RemoteSyslogFollowsTheConfiguration) {
  const SyslogServer first, second;
  Start(first.GetOption());
  EXPECT_TRUE(first.Hears("one"));
  Configure(second.GetOption());
  EXPECT_EQ(server_->ReloadConfiguration(), 0u);
  EXPECT_TRUE(second.Hears("two"));
  // Counted while the second server is in use. Removing the option must take away exactly one
  // destination and leave the recorded log in place.
  const size_t destinations = GetReportRouter().GetDestinationCount();
  Configure("");
  EXPECT_EQ(server_->ReloadConfiguration(), 0u);
  EXPECT_EQ(GetReportRouter().GetDestinationCount(), destinations - 1);
}
