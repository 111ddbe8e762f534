/*
 * Starts programs as a logged-in user and checks what they can see, inherit and reach. Most tests
 * run a shell command, collect what it prints and compare the text; if the program doesn't start,
 * the text holds the errno instead. The tests cover user, groups, umask, descriptors and signals,
 * then the chroot with its demands on home and shell, and last the programs that hang or can't
 * start. The chroot tests fill the home with copies of the shell and its libraries, because
 * nothing outside can be loaded from in there.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "server/users/ChildProgram.h"
#include "tests/server/users/UserFixture.h"

namespace {

// Reads until the last writer has closed the stream. A read error ends the loop too and gives the
// text so far.
std::string ReadAll(int stream) {
  std::string text;
  char block[4096];
  for (ssize_t count; (count = read(stream, block, sizeof block)) > 0;) {
    text.append(block, static_cast<size_t>(count));
  }
  return text;
}

struct Programs : UserTest {
  // What a shell command prints, also to its error stream.
  std::string Run(IUser& user, const char* command) {
    ProcessPipes pipes;
    if (!user.StartProcess(pipes, "/bin/sh", {"sh", "-c", command}, user.GetEnvironment())) {
      return "errno " + std::to_string(errno);
    }
    // The error stream comes second in the text, whenever it was written. One stream is read to
    // its end before the other, so a command must not print more than a pipe can hold.
    const std::string output = ReadAll(pipes.output) + ReadAll(pipes.error);
    pipes.Close();
    return output;
  }
};

TEST_F(Programs, BelongToTheUserAndHaveNothingOfTheServer) {
  const TestAccount account("", "-G daemon -d " + folder.GetPath());
  WriteSharedFile(".tervoxrc", "umask 026\n");
  chmod(folder.GetPath().c_str(), 0755);
  const UserPointer user = LogInAs(account.GetName());

  signal(SIGPIPE, SIG_IGN);
  // Opened without O_CLOEXEC on purpose, so that exec alone wouldn't close it. An ignored SIGPIPE
  // would likewise pass through exec.
  const int inherited = open("/", O_RDONLY);
  const std::string ids = std::to_string(user->GetUid()) + " " + std::to_string(user->GetGid());
  EXPECT_EQ(Run(*user, "echo $(id -u) $(id -G); umask; pwd; echo $HOME"),
            ids + " 1\n0026\n" + folder.GetPath() + "\n" + folder.GetPath() + "\n");
  EXPECT_EQ(Run(*user, "exec ls /proc/self/fd"), "0\n1\n2\n3\n");  // 3 is the folder that ls reads
  // Opening /dev/stdout opens the pipe anew, which needs rights to the pipe itself. Merely having
  // the descriptor isn't enough.
  EXPECT_EQ(Run(*user, "echo out > /dev/stdout; echo err > /dev/stderr"), "out\nerr\n");
  // Three masks of 16 hexadecimal digits give 48 zeros. tr also removes the digits a to f, but
  // then the text gets too short and differs as well.
  EXPECT_EQ(
      Run(*user, "cat /proc/self/status | grep -E 'Sig(Blk|Ign|Cgt)' | tr -d 'a-zA-Z:\\t\\n'"),
      std::string(48, '0'));
  close(inherited);
  signal(SIGPIPE, SIG_DFL);
}

TEST_F(Programs, CanUseStreamsOfTheCaller) {
  const UserPointer user = LogInAs("root");
  const int file = open((folder / "out").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  // All three share one open file and its position, so the second line follows the first instead
  // of overwriting it.
  ProcessPipes streams{file, file, file};
  EXPECT_TRUE(user->StartProcess(streams, "/bin/sh", {"sh", "-c", "echo out; echo err >&2"}, {}));
  // A file, unlike a pipe, doesn't show when its writer has ended, so the child is awaited before
  // the file is read.
  EXPECT_TRUE(server.ReapChild());
  EXPECT_EQ(ReadTestFile(folder / "out"), "out\nerr\n");
  streams.Close();
}

TEST_F(Programs, OfAChrootedUserSeeOnlyTheHome) {
  const TestAccount account("", "-d " + folder.GetPath());
  config->ChrootUsers.SetValue({Wide(account.GetName()).c_str()});
  chmod(folder.GetPath().c_str(), 0777);
  const UserPointer user = LogInAs(account.GetName());
  EXPECT_EQ(Run(*user, "pwd"), "errno " + std::to_string(ENOENT));  // no shell in there

  const std::string home = folder.GetPath();
  // ldd prints the programs and their libraries, and grep picks out the paths. Each is copied to
  // the same place below the home, so /bin/sh becomes ./bin/sh, with the set-user-id bit.
  ASSERT_TRUE(RunCommand("umask 022; cd " + home + " && mkdir -p a/b && " +
                         "for f in $(ldd /bin/sh /bin/id | grep -o '/[^ :]*'); do " +
                         "install -D -m 4755 $f .$f; done"));
  EXPECT_EQ(Run(*user, "pwd; echo $HOME /*; echo > /made"), "/\n/ /a /bin /lib /lib64\n");
  struct stat status = {};
  stat((folder / "made").c_str(), &status);
  EXPECT_EQ(status.st_uid, user->GetUid());
  // The user can change the libraries, so even set-user-id programs run as the user.
  EXPECT_EQ(Run(*user, "id -u"), std::to_string(user->GetUid()) + "\n");

  // A program doesn't get out of the home if its working directory is moved away, nor through the
  // root folder of another process.
  const TemporaryFolder other;
  chmod(other.GetPath().c_str(), 0755);
  std::string above;
  // The shell writes its process number to a file, and this thread waits for it. It then lists
  // what is above the program's root, moves the working directory out of the home and renames the
  // file. The renaming must come last, because the shell goes on as soon as it sees the new name.
  std::thread mover([&] {
    while (ReadTestFile(folder / "process").empty()) usleep(1000);
    const int process = std::stoi(ReadTestFile(folder / "process"));
    const std::string root = "/proc/" + std::to_string(process) + "/root/..";
    for (const auto& entry : std::filesystem::directory_iterator(root))
      above += entry.path().filename();
    rename((folder / "a").c_str(), (other / "a").c_str());
    rename((folder / "process").c_str(), (folder / "moved").c_str());
  });
  const char* const climb =
      "cd /a/b; echo $$ > /process; until test -e /moved; do :; done; cd -P ../../..";
  EXPECT_EQ(Run(*user, climb), "sh: 1: cd: can't cd to ../../..\n");
  // The list may be read only after the thread has ended.
  mover.join();
  EXPECT_EQ(above, "home");
}

// The user could put a shell in the place of nologin. If the home lies in another user's folder,
// that user could replace it by a link.
TEST_F(Programs, OfAChrootedUserNeedALoginShellAndATrustedHome) {
  const TestAccount account("", "-d " + (folder / "home"));
  config->ChrootUsers.SetValue({Wide(account.GetName()).c_str()});
  ASSERT_TRUE(RunCommand("umask 022; cd " + folder.GetPath() + " && mkdir home && chmod 755 . && " +
                         "for f in /bin/sh $(ldd /bin/sh | grep -o '/[^ :]*'); do " +
                         "install -D $f home$f; done"));
  ASSERT_TRUE(RunCommand("cd " + folder.GetPath() + " && mv home old && ln -s old home"));
  EXPECT_EQ(Run(*LogInAs(account.GetName()), "pwd"), "/\n");  // the link belongs to root
  // With -h the link itself changes its owner and not the folder it leads to.
  ASSERT_TRUE(RunCommand("chown -h daemon " + (folder / "home")));
  EXPECT_EQ(Run(*LogInAs(account.GetName()), "pwd"), "errno " + std::to_string(ELOOP));

  ASSERT_TRUE(RunCommand("cd " + folder.GetPath() + " && rm home && mv old home"));
  for (const std::string shell : {"/usr/bin/nologin", "/dev/null", "/only/there"}) {
    ASSERT_TRUE(RunCommand("usermod -s " + shell + " " + account.GetName()));
    const std::string output = Run(*LogInAs(account.GetName()), "pwd");
    // The third shell is the one with an o after the slash. It exists neither outside nor in the
    // home, but that doesn't bar the user, and Run starts /bin/sh in any case.
    EXPECT_EQ(output, shell[1] == 'o' ? "/\n" : "errno " + std::to_string(EACCES));
  }
}

// The user can suspend a child before exec, and the disk of the home may never answer.
TEST_F(Programs, ThatDoNotBeginAreGivenUp) {
  const int null = open("/dev/null", O_RDWR | O_CLOEXEC);
  char* const nothing[] = {nullptr};
  // The function at the end runs in the child before exec and stops it there. Start must come back
  // nevertheless, with a time-out in its report.
  const ChildProgram program = {"/bin/true", nothing, nothing, "/", {null, null, null}, [] {
                                  raise(SIGSTOP);
                                  return 0u;
                                }};
  std::vector<ChildReport> reports;
  const pid_t child = program.Start(reports);
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(reports[0].error, ETIMEDOUT);
  int status;
  // Start still returns the process number and leaves it to the caller to collect the child.
  // SIGKILL also ends a process that is stopped.
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(WTERMSIG(status), SIGKILL);
  close(null);
}

TEST_F(Programs, DoNotStartWhereSomethingIsMissing) {
  const TestAccount account("", "-d " + (folder / "missing"));
  const UserPointer user = MakeUser(account.GetName());
  EXPECT_EQ(Run(*user, "pwd"), "errno " + std::to_string(EACCES));  // not logged in

  const auto logIn = [&] {
    VReportMessageParams report;
    EXPECT_EQ(LogIn(*user, report), AccountOutcome::Allowed);
  };
  logIn();
  // The home is missing, so the program begins in the root folder instead.
  EXPECT_EQ(Run(*user, "pwd"), "/\n");
  ProcessPipes pipes;
  EXPECT_FALSE(user->StartProcess(pipes, "/tvx-missing", {"x"}, {}));
  EXPECT_EQ(errno, ENOENT);
  // A start that failed leaves no open pipe behind.
  EXPECT_EQ(pipes.output, -1);

  config->ChrootUsers.SetValue({L"*"});
  logIn();
  // For a chrooted user the missing home is an error: falling back to the root folder would undo
  // the chroot.
  EXPECT_EQ(Run(*user, "pwd"), "errno " + std::to_string(ENOENT));
}

}  // namespace
