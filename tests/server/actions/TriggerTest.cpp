#include "server/actions/Trigger.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <regex>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/actions/ActionMessages.h"
#include "server/actions/SessionTriggers.h"
#include "server/actions/TriggerQueue.h"
#include "server/interfaces/RunAs.h"
#include "tests/support/FakeServer.h"
#include "tests/support/FakeSession.h"
#include "tests/support/TemporaryFolder.h"

using Texts = std::vector<std::string>;

// A log destination that keeps the topic, user and text of each record.
struct LogRecorder : VReportMessageDestination {
  LogRecorder() { GetReportRouter().AddDestination(this); }
  ~LogRecorder() override { GetReportRouter().RemoveDestination(this); }

  void ReportMessage(const IReportMessageParams& message) override { ReportAsLogEvent(message); }
  void LogEvent(const VLogEvent& event) override {
    const std::string text = std::to_string(event.GetTopic()) + " " +
                             VWideToLocale(event.GetUserName()) + " " +
                             VWideToLocale(event.GetText());
    lines.push_back(std::regex_replace(text, std::regex("pid: \\d{5,}"), "pid: N"));
  }

  Texts lines;
};

class TriggerTest : public testing::Test {
 protected:
  TriggerTest() {
    CarryMessages({kActionMessages});
    SetProcessLoop(MakeObject<VSelector>().Get(), nullptr);
    SetServerConfig(config_);
    session_->triggerQueue = MakeObject<TriggerQueue>();
  }
  ~TriggerTest() override {
    EXPECT_EQ(GetActiveTriggerCount(), 0u);
    SetServerConfig(nullptr);
    SetProcessLoop(nullptr, nullptr);
  }

  void Fire(const std::vector<TriggerActionInfo>& actions) {
    VLogEvent record(topic::kAuthentication);
    session_->SetLogEventInfo(record);
    TriggerInfo trigger;
    trigger.actions = actions;
    Trigger::Fire(TriggerEvent::Login, trigger, *session_->triggerQueue, record, {});
  }

  // Lets one command end, and starts the actions that wait for it.
  bool FinishCommand() {
    const bool hadCommand = server_.ReapChild();
    GetSelector()->RunOnce(nullptr, 0);
    return hadCommand;
  }
  void FinishAll() {
    while (FinishCommand()) continue;
  }

  static TriggerActionInfo Command(const std::string& command, bool wait = false) {
    return {ActionInfoCommand{VUnicodeString(command.c_str())}, wait};
  }

  const TemporaryFolder folder_;
  const std::string output_ = folder_ / "output";
  const std::shared_ptr<KovelConfig> config_ = std::make_shared<KovelConfig>();
  FakeServer server_;
  const VUnknownPointer<FakeSession> session_ = MakeObject<FakeSession>();
  LogRecorder log_;
};

TEST_F(TriggerTest, TellsHowEachActionEnds) {
  Fire({Command("true"),
        Command("false"),
        Command("/no/such/program"),
        Command("/etc/passwd"),
        Command(" "),
        {ActionInfoEmail{}}});
  EXPECT_EQ(GetActiveTriggerCount(), 1u);
  FinishAll();
  EXPECT_EQ(log_.lines,
            (Texts{
                "3 bob 00007: Executed Login trigger command: 'true'\n",
                "3 bob 00007: Executed Login trigger command: 'false'\n",
                "3 bob 00007: Executed Login trigger command: '/no/such/program'\n",
                "101 bob 00007: Login trigger command '/no/such/program' failed: "
                "No such file or directory\n",
                "3 bob 00007: Executed Login trigger command: '/etc/passwd'\n",
                "101 bob 00007: Login trigger command '/etc/passwd' failed: Permission denied\n",
                "3 bob 00007: Executed Login trigger command: ''\n",
                "101 bob 00007: Login trigger command '' failed: Operation not supported\n",
                "3 bob 00007: Executed Login trigger command: 'Send email'\n",
                "101 bob 00007: Login trigger command 'Send email' failed: "
                "Operation not supported\n",
                "101 bob 00007: Completed Login trigger command: 'true'\n",
                "101 bob 00007: Login trigger info: Trigger 'true' succeeded (pid: N)\n",
                "3  Trigger 'true' succeeded (pid: N)\n",
                "101 bob 00007: Completed Login trigger command: 'false'\n",
                "101 bob 00007: Login trigger info: Trigger 'false' failed (pid: N)\n",
                "1  Trigger 'false' failed (pid: N)\n",
            }));
}

TEST_F(TriggerTest, ArgumentsBeyondTheSystemsLimitAreNamedAsTheCause) {
  Fire({Command("true " + std::string(200'000, 'x'))});
  EXPECT_TRUE(log_.lines.back().ends_with("' failed: Argument list too long\n"));
}

TEST_F(TriggerTest, CommandsRunAsTheDaemon) {
  const UserPointer user = MakeObject<NumberedUser>();
  RunAsUser(*user, [&] { Fire({Command("touch " + output_)}); });
  FinishAll();
  EXPECT_TRUE(std::filesystem::exists(output_));  // only root can write to that folder
}

TEST_F(TriggerTest, CommandsInheritNothing) {
  const int inheritable = open("/", O_RDONLY);
  const auto handler = signal(SIGUSR1, SIG_IGN);
  Fire({Command("sh -c \"[ /dev/stdout -ef /dev/null ] && readlink /proc/$$/fd/* > " + output_ +
                "; kill -USR1 $$; echo alive >> " + output_ + "\"")});
  signal(SIGUSR1, handler);
  close(inheritable);
  FinishAll();
  EXPECT_EQ(ReadTestFile(output_), "/dev/null\n" + output_ + "\n/dev/null\n");
}

// If the locale can't express a file name, the command would get another name.
TEST_F(TriggerTest, DoesNotRunForAnotherFile) {
  TriggerSubstitutions substitutions;
  substitutions.SetFilePath(VString((output_ + "\xED\xA0\x80").c_str()));
  TriggerInfo trigger;
  trigger.actions = {Command("touch $Filepath")};
  Trigger::Fire(TriggerEvent::Upload, trigger, *session_->triggerQueue, VLogEvent(102),
                substitutions);
  FinishAll();
  EXPECT_TRUE(std::filesystem::is_empty(folder_.GetPath()));
}

// If the next action of a trigger must wait, too, it waits after the actions of other triggers.
TEST_F(TriggerTest, QueueKeepsToItsLimitAndOrder) {
  const struct {
    bool isLimited;
    uint32_t limit;
    size_t running;
    const char* order;
  } cases[] = {
      {false, 1, 5, "abcde"}, {true, 1, 1, "abdec"}, {true, 0, 1, "abdec"}, {true, 4, 4, "abcde"}};
  for (const auto& [isLimited, limit, running, order] : cases) {
    config_->ConcurrentTriggerActionLimitEnabled.SetValue(isLimited);
    config_->ConcurrentTriggerActionLimit.SetValue(limit);
    log_.lines.clear();
    Fire({Command("true a"), Command("true b"), Command("true c")});
    Fire({Command("true d")});
    Fire({Command("true e")});
    EXPECT_EQ(GetActiveTriggerCount(), 3u);
    EXPECT_EQ(server_.GetChildCount(), running);
    while (FinishCommand()) EXPECT_LE(server_.GetChildCount(), running);

    std::string started;
    for (const std::string& line : log_.lines) {
      if (line.find("Executed") != line.npos) started += line[line.size() - 3];
    }
    EXPECT_EQ(started, order) << limit;
  }
}

TEST_F(TriggerTest, WaitsForTheActionsThatSaySo) {
  Fire({Command(" ", /*wait=*/true), Command("false", /*wait=*/true), Command("true")});
  EXPECT_EQ(server_.GetChildCount(), 1u);
  EXPECT_TRUE(FinishCommand());
  EXPECT_EQ(server_.GetChildCount(), 1u);
  FinishAll();
}

TEST_F(TriggerTest, SessionEventsRunWhatIsConfigured) {
  WriteTestFile(folder_ / "config",
                "LoginCommand sh -c \"echo $User $SourceIP $Protocol $NumFilesUploaded > " +
                    output_ + "\"\nLogoutCommand sh -c \"echo $S $NumFilesUploaded >> " + output_ +
                    "\"\n");
  VReportMessageParams error;
  ASSERT_TRUE(session_->config->Load(VUnicodeString((folder_ / "config").c_str()).c_str(), error));
  session_->transferredFiles.AddUploaded("/a", true);

  VSetLastError(ENOTDIR);
  FireSessionTriggers(TriggerEvent::AuthenticationFailedMax, *session_);
  EXPECT_EQ(GetActiveTriggerCount(), 0u);
  FireSessionTriggers(TriggerEvent::Login, *session_);
  EXPECT_EQ(VGetLastError(), ENOTDIR);
  FinishAll();
  FireSessionTriggers(TriggerEvent::Logout, *session_, &session_->transferredFiles);
  FinishAll();
  EXPECT_EQ(ReadTestFile(output_), "bob 192.0.2.7 ssh\n00007 1\n");
}
