// Runs userloom as an administrator would.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <functional>

#include "Library/VUtils/text/Encoding.h"
#include "config/accounts/UserDatabaseFile.h"
#include "tests/support/TemporaryFolder.h"

using namespace std::chrono_literals;

namespace {

// Answers false when it didn't happen within ten seconds.
bool WaitFor(const std::function<bool()>& condition) {
  const auto end = std::chrono::steady_clock::now() + 10s;
  // The condition comes before the time, so it is tried at least once, and then about every
  // millisecond.
  while (!condition()) {
    if (std::chrono::steady_clock::now() >= end) return false;
    usleep(1000);
  }
  return true;
}

// Added accounts are called "….test", as userloom warns if a Unix account has the same name.
class UserloomTest : public testing::Test {
 protected:
  // Only the configuration is written. The database file doesn't exist until a run makes it, which
  // several tests rely on.
  UserloomTest() { WriteTestFile(config_, "UserDatabaseFile " + path_ + "\n"); }

  struct Outcome {
    int status;
    std::string output;  // of standard error
  };
  // The arguments are in the shell's syntax.
  Outcome Run(const std::string& arguments) const {
    return RunExactly("--config '" + config_ + "' " + arguments);
  }
  // Adds no configuration, for tests of the command line itself.
  static Outcome RunExactly(const std::string& arguments) {
    // The order of the redirections matters: standard error goes to the pipe first, and then
    // standard output is thrown away. The other way round, both would be lost.
    FILE* const pipe = popen((USERLOOM " " + arguments + " 2>&1 >/dev/null").c_str(), "r");
    Outcome outcome;
    // Reads to the end before pclose, so that the child can't block on a full pipe. The int keeps
    // EOF apart from a byte of 0xFF.
    for (int c; (c = fgetc(pipe)) != EOF;) outcome.output += static_cast<char>(c);
    outcome.status = WEXITSTATUS(pclose(pipe));
    return outcome;
  }
  // Starts userloom without a shell, so that the number returned is its own, for signals and
  // /proc. The caller must wait for it. The strings need to live only until this returns, as the
  // child has its copy of the memory.
  pid_t Start(const std::vector<const char*>& arguments) const {
    std::vector<const char*> all = {USERLOOM, "--config", config_.c_str()};
    all.insert(all.end(), arguments.begin(), arguments.end());
    all.push_back(nullptr);
    const pid_t child = fork();
    if (child == 0) {
      execv(USERLOOM, const_cast<char**>(all.data()));
      // Reached only if execv fails. Unlike exit, it doesn't run the test program's exit handlers
      // or flush its copied buffers.
      _exit(1);
    }
    return child;
  }

  // As another run does.
  int HoldTemporaryFile() const {
    WriteTestFile(temporary_, "left");
    // Without O_CLOEXEC, a started userloom would inherit the descriptor, and the lock would
    // outlast the close in the test.
    const int file = open(temporary_.c_str(), O_RDONLY | O_CLOEXEC);
    EXPECT_EQ(flock(file, LOCK_EX), 0);
    return file;
  }
  // Tells only that the file exists, not whether somebody has locked it.
  bool IsHeld() const { return access(temporary_.c_str(), F_OK) == 0; }

  // Loads the file in the test process, to check what the runs have really stored. A message
  // number of 0 means that no error was reported.
  UserDatabaseFile Read() const {
    UserDatabaseFile database;
    database.SetPath(VFileNameFromNative(path_));
    VReportMessageParams error;
    database.Load(error);
    EXPECT_EQ(error.GetMessageId(), 0u);
    return database;
  }

  // The order counts: the paths below are built from folder_, and temporary_ from path_.
  const TemporaryFolder folder_;
  const std::string config_ = folder_ / "config", path_ = folder_ / "userdb",
                    temporary_ = path_ + ".tx_temp", lines_ = folder_ / "lines";
};

TEST_F(UserloomTest, ChangesTheDatabase) {
  // The cases run in order on one database, and later ones build on earlier ones. «Ann.test» is
  // refused because names are compared without regard to case.
  const struct {
    const char* arguments;
    const char* error;  // "" for a success
  } cases[] = {
      {"add -u ann.test -p one -n 'Ann Lee'", ""},
      {"ADD -u bob.test -p one", ""},
      {"add -g team.test -d 'All of us'", ""},
      {"add -g guests.test", ""},
      {"add -u Ann.test -p one", "'Ann.test' already exists in the internal database.\n"},
      {"add -u cid.test -p ''", "The password must not be empty.\n"},
      {"add -g ' '", "Invalid group name, a group name cannot consist entirely of spaces.\n"},
      {"mod -a -g team.test ann.test", ""},
      {"mod -a -g team.test cid.test", "User does not exist.\n"},
      {"password -u ann.test -p two", ""},
      {"password -u cid.test -p two", "User does not exist.\n"},
      {"rm -u bob.test", ""},
      {"rm -u bob.test", "The user 'bob.test' does not exist\n"},
      {"rm -g guests.test", ""},
      {"rm -g ann.test", "The group 'ann.test' does not exist\n"},
  };
  for (const auto& c : cases) {
    const Outcome outcome = Run(c.arguments);
    EXPECT_EQ(outcome.output, c.error) << c.arguments;
    EXPECT_EQ(outcome.status, *c.error ? 255 : 0) << c.arguments;
    // The temporary file must be gone after a failure as well as after a success.
    EXPECT_FALSE(IsHeld()) << c.arguments;
  }
  const UserDatabaseFile database = Read();
  // Left are ann.test, team.test and the built-in group: bob.test and guests.test were removed,
  // and the refused commands added nothing.
  EXPECT_EQ(database.GetEntities().size(), 3u);  // with the built-in group
  EXPECT_TRUE(database.CheckPassword(L"ann.test", L"two"));
  EXPECT_EQ(database.GetUser(L"ann.test")->GetFullName(), L"Ann Lee");
  EXPECT_EQ(database.GetGroup(L"team.test")->GetDescription(), L"All of us");
  // Only ann.test, as the attempt to add cid.test failed.
  EXPECT_EQ(database.GetMembers(*database.GetGroup(L"team.test")).size(), 1u);
}

// A new user gets the home of a removed one with the same name, and the keys in it still work.
TEST_F(UserloomTest, TellsOfHomesThatStay) {
  WriteTestFile(config_, "UserDatabaseFile " + path_ + "\nUserDatabaseHomeDirectory " +
                             folder_ / "homes" + "/$USER\n");
  // The home doesn't exist yet, so there is nothing to tell.
  EXPECT_EQ(Run("add -u ann.test -p one").output, "");
  std::filesystem::create_directories(folder_ / "homes/ann.test");
  const std::string home = folder_ / "homes/ann.test";
  // A change of password says nothing, although the folder is there now.
  EXPECT_EQ(Run("password -u ann.test -p two").output, "");
  // The removal must come first, so that the second command can add the same name again.
  for (const auto& [arguments, start] :
       {std::pair("rm -u ann.test", "' stays, and so do"),
        std::pair("add -u ann.test -p one", "' exists already.")}) {
    const Outcome outcome = Run(arguments);
    // Position 0 means that the output starts with this text; what follows is left open.
    EXPECT_EQ(outcome.output.find("The folder '" + home + start), 0u) << outcome.output;
    EXPECT_EQ(outcome.status, 0);
  }
}

TEST_F(UserloomTest, TellsOfAccountsThatItHidesOrShows) {
  // The machine needs the Unix account root and the groups root and users. The second case types
  // «root» but is told of «ROOT», the name as it was added.
  const std::pair<const char*, const char*> cases[] = {
      {"add -g ROOT", "There is a Unix group 'ROOT'"},
      {"rm -g root", "There is a Unix group 'ROOT'"},
      {"add -u root -p one", "There is a Unix account 'root'"},
      {"password -u root -p two", ""},
      {"rm -u root", "There is a Unix account 'root'"},
      {"add -u users -p one", ""},  // only a Unix group
  };
  for (const auto& [arguments, start] : cases) {
    const Outcome outcome = Run(arguments);
    // Compares the part before the first comma. Without a comma, find gives npos and substr the
    // whole output, so "" demands that nothing was said.
    EXPECT_EQ(outcome.output.substr(0, outcome.output.find(',')), start) << arguments;
    EXPECT_EQ(outcome.status, 0) << arguments;
  }
}

// Scripts often run in the locale C.
TEST_F(UserloomTest, KeepsNamesInTheLocaleC) {
  // The child of popen inherits this. The test process keeps the locale it has already set, so
  // Read below checks the stored name independently.
  setenv("LC_ALL", "C", 1);
  EXPECT_EQ(Run("add -u jürgen -p grün").output, "");
  unsetenv("LC_ALL");
  EXPECT_TRUE(Read().CheckPassword(L"jürgen", L"grün"));
}

// An administrator edits the file by hand, too, and may keep it elsewhere.
TEST_F(UserloomTest, KeepsWhatItCannotRead) {
  const std::string file = folder_ / "elsewhere";
  // Lines that must survive unchanged: a comment, an indented entry with a colon too many, and one
  // without a usable place for its fields.
  const std::string others = "# Of the office\n  ann:hash:S-1:u:Ann::Lee:S-3:\nstaff::S-3:g::::\n";
  WriteTestFile(file, ":Version 3\n" + others + "\nbob:hash:S-2:u::S-3:\n");
  // The target is relative, so it is looked up in the folder of the link, where the file is.
  std::filesystem::create_symlink("elsewhere", path_);
  // Adding a group and removing it again rewrites the file twice and leaves the same accounts.
  EXPECT_EQ(Run("add -g guests").status, 0);
  EXPECT_EQ(Run("rm -g guests").status, 0);
  // The entry that was understood moves up behind the version, the other lines follow in their old
  // order, and the blank lines are gone. The first three bytes are the UTF-8 byte order mark.
  EXPECT_EQ(ReadTestFile(file), "\xEF\xBB\xBF:Version 3\nbob:hash:S-2:u::S-3:\n" + others);
  // Now the link points nowhere. The next run must create its target and not put a file in place
  // of the link.
  std::filesystem::remove(file);
  EXPECT_EQ(Run("add -g guests").status, 0);
  EXPECT_TRUE(std::filesystem::exists(file));
  EXPECT_TRUE(std::filesystem::is_symlink(path_));
}

TEST_F(UserloomTest, ExplainsItsCommandLine) {
  const Outcome help = Run("help me");
  EXPECT_EQ(help.status, 0);
  EXPECT_EQ(help.output.find("Usage: userloom [options] command\n\nOptions:\n"), 0u);
  // No arguments give the same text as a request for help, but count as a failure.
  EXPECT_EQ(RunExactly("").output, help.output);
  EXPECT_EQ(RunExactly("").status, 255);
  EXPECT_EQ(RunExactly("--help").output, help.output);
  EXPECT_EQ(RunExactly("--help").status, 0);

  const std::string missing = "Missing command line argument after ",
                    invalid = "Invalid command line argument ",
                    tooMany = "Too many command line arguments after ";
  // An option without its value is blamed on the command, which is named in lower case: «RM -u»
  // gives 'rm'.
  const std::pair<const char*, std::string> cases[] = {
      {"--config", missing + "'--config'."},
      {"list", invalid + "'list'."},
      {"add", missing + "'add'."},
      {"add -U ann -p one", invalid + "'-U'."},
      {"add -u ann one", invalid + "'one'."},
      {"add -u ann -p one -n", missing + "'add'."},
      {"add -u ann -p one two", tooMany + "'add'."},  // not «two»: it may belong to the password
      {"add -u ann -p one -n Ann Lee", tooMany + "'add'."},
      {"add -g team -d", missing + "'add'."},
      {"mod -g team ann", invalid + "'-g'."},
      {"RM -u", missing + "'rm'."},
  };
  for (const auto& [arguments, error] : cases) {
    const Outcome outcome = RunExactly(arguments);
    EXPECT_EQ(outcome.output, error + "\n\n" + help.output) << arguments;
    EXPECT_EQ(outcome.status, 255) << arguments;
  }
  // The option is accepted in capitals, and a bad configuration file is reported even when only
  // help is wanted.
  EXPECT_EQ(RunExactly("--CONFIG /none/config help").output,
            "Unable to open the config file: '/none/config' : No such file or directory\n");
}

TEST_F(UserloomTest, RunsAFileAsAWhole) {
  using namespace std::string_literals;
  const std::string nul = "Syntax error on line 2: The line contains a NUL character.\n";
  // The first member is a std::string, with the s suffix where a line holds a NUL; a plain
  // character pointer would end the text there.
  const std::pair<std::string, std::string> cases[] = {
      {"add -g team.test\n\0add -g more.test\n"s, nul},
      {"add -g team.test\nadd -u ann.test -p one\0two\n"s, nul},
      {"add -u ann.test -p one\nmod -a -g team.test ann.test\n",
       "Invalid command on line 2: mod\n"},
      {"\nadd -u ann.test -p\n",
       "Syntax error on line 2: Missing command line argument after 'add'.\n"},
      {"add -u ann.test -p one\n\nadd -g Ann.test\n",
       "Unable to perform command on line 3: 'Ann.test' already exists in the internal "
       "database.\n"},
      {"add -u ann.test -p 'one two\n", "Syntax error on line 1: A quote is not closed.\n"},
      {"add -u ann.test  -p \"o'ne two\" -n 'Ann Lee' \r\n \nADD -g team.test -d O'Neil", ""},
  };
  // Every case but the last is refused. The last one has to stay last, because it creates the
  // database that the check at the top of the loop wants missing.
  for (const auto& [lines, error] : cases) {
    // Also shows that the case before stored nothing, even where its first line was valid.
    EXPECT_FALSE(std::filesystem::exists(path_));
    WriteTestFile(lines_, lines);
    const std::string expected =
        error.empty() ? "" : error + "Nothing of the file has been done.\n";
    EXPECT_EQ(Run("args -f '" + lines_ + "'").output, expected) << lines;
  }
  const UserDatabaseFile database = Read();
  // From the last case: ann.test, team.test and the built-in group. Its text has a CR LF, a blank
  // line, capitals and no final line end, and the quote inside O'Neil is an ordinary character.
  EXPECT_EQ(database.GetEntities().size(), 3u);
  EXPECT_TRUE(database.CheckPassword(L"ann.test", L"o'ne two"));
  EXPECT_EQ(database.GetUser(L"ann.test")->GetFullName(), L"Ann Lee");
  EXPECT_EQ(database.GetGroup(L"team.test")->GetDescription(), L"O'Neil");

  const std::string failure = "Unable to open args file '";
  EXPECT_EQ(Run("args -f /none").output, failure + "/none': No such file or directory\n");
  // This file can be opened but isn't accepted, which gives another message than a missing one.
  EXPECT_EQ(Run("args -f /dev/null").output, failure + "/dev/null': Invalid file.\n");
}

TEST_F(UserloomTest, TwentyRunsAtOnceLoseNoChange) {
  constexpr int kRuns = 20;
  std::vector<pid_t> runs;
  for (int i = 0; i < kRuns; ++i) {
    // Starts the runs without waiting in between, so that they compete for the database.
    runs.push_back(Start({"add", "-u", ("user" + std::to_string(i)).c_str(), "-p", "one"}));
  }
  for (const pid_t run : runs) {
    int status;
    waitpid(run, &status, 0);
    EXPECT_EQ(status, 0);
  }
  const UserDatabaseFile database = Read();
  // A run that wrote back a copy read before another's change would drop that user, and the count
  // would fall below 20.
  EXPECT_EQ(database.GetMembers(database.GetAllUsersGroup()).size(), size_t{kRuns});
}

TEST_F(UserloomTest, HidesPasswordsWhileItWaits) {
  // The lock makes the run wait, so that its command line can be looked at while it lives.
  const int other = HoldTemporaryFile();
  const pid_t run = Start({"add", "-u", "ann", "-p", "secret"});
  const std::string commandLine = "/proc/" + std::to_string(run) + "/cmdline";
  EXPECT_TRUE(WaitFor([&] {
    // The length is given because the text holds NULs, which separate the arguments in /proc: 4 +
    // 3 + 4 + 3 + 7 = 21. The six letters of «secret» have become six X's.
    return ReadTestFile(commandLine).ends_with(std::string("add\0-u\0ann\0-p\0XXXXXX\0", 21));
  }));
  close(other);
  int status;
  waitpid(run, &status, 0);
  EXPECT_EQ(status, 0);
  // The real password was stored, not the X's that cover it.
  EXPECT_TRUE(Read().CheckPassword(L"ann", L"secret"));
}

// userloom waits for ten seconds. A file that a killed run has left isn't locked, and is replaced.
TEST_F(UserloomTest, RefusesToReplaceATemporaryFileThatAnotherHas) {
  const int other = HoldTemporaryFile();
  const Outcome outcome = Run("add -g team");
  EXPECT_EQ(outcome.status, 255);
  EXPECT_EQ(outcome.output,
            "Another userloom is still at work on '" + temporary_ + "'; please try again.\n");
  // Neither the other's file nor the database was touched.
  EXPECT_EQ(ReadTestFile(temporary_), "left");
  EXPECT_FALSE(std::filesystem::exists(path_));
  close(other);
  // With the lock gone, the file left behind is no obstacle any more.
  EXPECT_EQ(Run("add -g team").status, 0);
}

TEST_F(UserloomTest, InterruptedChangesNothing) {
  std::string lines;
  // So many lines keep the run busy long enough for a signal to reach it before it finishes.
  for (int i = 0; i < 20'000; ++i) lines += "add -g g" + std::to_string(i) + "\n";
  WriteTestFile(lines_, lines);
  for (const int signal : {SIGINT, SIGTERM}) {
    const pid_t run = Start({"args", "-f", lines_.c_str()});
    EXPECT_TRUE(WaitFor([&] { return IsHeld(); }));
    kill(run, signal);
    int status;
    waitpid(run, &status, 0);
    // The run must die of the signal itself, not exit with a status, so that its parent can tell
    // that it was interrupted.
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == signal);
    EXPECT_FALSE(std::filesystem::exists(path_));
  }
}

}  // namespace
