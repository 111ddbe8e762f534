/*
 * Compares who the process is before, inside and after scopes in which it works as a user. A
 * snapshot puts user, groups and umask into one text, so that a single comparison notices a change
 * in any of them. The scopes are nested, left by an exception, mixed with file creation and with a
 * PAM login, and the process must get its own identity back each time. The last test gives up a
 * capability, so it works in child processes, which leaves the test process its rights.
 */
#include <linux/capability.h>
#include <sys/syscall.h>

#include <system_error>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/ProcessGroups.h"
#include "Library/VUtils/system/VFile.h"
#include "server/interfaces/RunAs.h"
#include "tests/server/users/UserFixture.h"
#include "tests/support/ChildProcess.h"

namespace {

// The effective user, the groups and the umask, which decide about access and new files.
std::string GetIdentity() {
  process_groups::RestoreOwn();  // does nothing while the process works as a user
  // The umask can be read only by setting another one, so the old value is put back at once.
  const mode_t mask = umask(0);
  umask(mask);
  gid_t groups[64];
  const int count = getgroups(std::size(groups), groups);
  std::string text = std::to_string(geteuid()) + ":" + std::to_string(getegid());
  for (int i = 0; i < count; ++i) text += "," + std::to_string(groups[i]);
  return text + " " + std::to_string(mask);
}

struct Identity : UserTest {
  // The group stands there twice, as the effective one and as the sole supplementary one. The
  // umask is printed in decimal: user 1001 with group 1002 gives "1001:1002,1002 23", as 027 is
  // 23.
  std::string GetExpected(const IUser& user) {
    const std::string group = std::to_string(user.GetGid());
    return std::to_string(user.GetUid()) + ":" + group + "," + group + " " + std::to_string(027);
  }
};

TEST_F(Identity, ScopesNestAndReturn) {
  const TestAccount first, second;
  const UserPointer a = MakeUser(first.GetName()), b = MakeUser(second.GetName());
  // Differs from the 027 of the users, so that a umask left over from a scope shows up in the
  // text.
  umask(077);
  const std::string self = GetIdentity();

  RunAsUser(*a, [&] {
    EXPECT_EQ(GetIdentity(), GetExpected(*a));
    // The end of an inner scope for the same user must not end the outer one, which the next line
    // and the last check in this scope test.
    RunAsUser(*a, [&] { EXPECT_EQ(GetIdentity(), GetExpected(*a)); });
    EXPECT_EQ(GetImpersonatedUser(), a.Get());
    {
      const Impersonator identity(*b);
      EXPECT_EQ(GetIdentity(), GetExpected(*b));
      RunAsSelf([&] {
        EXPECT_EQ(GetIdentity(), self);
        // The exception has to lead back to the process's own identity, which RunAsSelf set, and
        // not to that of b further out.
        EXPECT_THROW(RunAsUser(*a, [] { throw 1; }), int);
        EXPECT_EQ(GetIdentity(), self);
      });
      EXPECT_EQ(GetIdentity(), GetExpected(*b));
    }
    EXPECT_EQ(GetIdentity(), GetExpected(*a));
  });
  EXPECT_EQ(GetIdentity(), self);
  EXPECT_FALSE(GetImpersonatedUser());
}

// The daemon may begin a new log file while a client transfers one file after the other.
TEST_F(Identity, WhatTheDaemonCreatesBetweenTwoScopesIsItsOwn) {
  const TestAccount account;
  const UserPointer user = MakeUser(account.GetName());
  const TemporaryFolder folder;
  chmod(folder.GetPath().c_str(), 0777);
  umask(077);

  // Returns owner, group and mode of a new file, and the mode of a new folder. A umask of 027
  // turns 0666 into 0640 and 0777 into 0750, while 077 gives 0600 and 0700.
  const auto create = [&](const std::string& name) {
    const std::string path = folder / name;
    VFile file;
    struct stat status = {}, inner = {};
    EXPECT_TRUE(file.Open(path.c_str(), kGenericWrite, FileDisposition::CreateNew));
    EXPECT_TRUE(file.GetStatus(&status));
    EXPECT_TRUE(VCreateDirectory((path + ".d").c_str()) &&
                stat((path + ".d").c_str(), &inner) == 0);
    EXPECT_EQ(inner.st_gid, status.st_gid);
    return std::tuple(status.st_uid, status.st_gid, status.st_mode & 0777, inner.st_mode & 0777);
  };
  for (const std::string turn : {"1", "2"}) {
    RunAsUser(*user, [&] {
      EXPECT_EQ(create("user" + turn), std::tuple(user->GetUid(), user->GetGid(), 0640u, 0750u));
    });
    // An empty scope comes directly before the daemon's own files, which must get nothing from it.
    RunWithUidOf(*user, [] {});
    EXPECT_EQ(create("own" + turn), std::tuple(getuid(), getgid(), 0600u, 0700u));
  }
}

// pam_umask changes the umask of the whole process.
TEST_F(Identity, PamSessionsDoNotChangeTheUmask) {
  const TestAccount account;
  SetPamService("session required pam_umask.so umask=022");
  config->DefaultUmask.SetValue(077);
  const UserPointer user = MakeUser(account.GetName());
  umask(077);
  const std::string self = GetIdentity();
  std::string before;
  RunAsUser(*user, [&] { before = GetIdentity(); });

  VReportMessageParams report;
  EXPECT_EQ(LogIn(*user, report), AccountOutcome::Allowed);
  EXPECT_EQ(GetIdentity(), self);
  RunAsUser(*user, [&] { EXPECT_EQ(GetIdentity(), before); });
}

// Takes away the right to become another user, but not the right to set groups.
bool DropUserSwitching() {
  __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct data[2] = {};
  if (syscall(SYS_capget, &header, data) != 0) return false;
  // A capability can't be effective without being permitted, so the bit is cleared in both sets.
  // Capabilities below 32 are in the first of the two elements.
  data[0].effective &= ~(1u << CAP_SETUID);
  data[0].permitted &= ~(1u << CAP_SETUID);
  return syscall(SYS_capset, &header, data) == 0;
}

TEST_F(Identity, ASwitchThatFailsHalfWayIsUndone) {
  const TestAccount account;
  const UserPointer user = MakeUser(account.GetName());
  const int status = RunInChild([&] {
    umask(077);
    const std::string self = GetIdentity();
    if (!DropUserSwitching()) return false;
    try {
      const Impersonator identity(*user);
      // Getting here means that the switch worked, which counts as a failure just like a
      // capability that couldn't be dropped.
      return false;
    } catch (const std::system_error& error) {
      return error.code().value() == EPERM && GetIdentity() == self && !GetImpersonatedUser();
    }
  });
  EXPECT_EQ(status, 0);

  // RunAsUser can't return the failure, so it ends the process.
  const int end = RunInChild([&] {
    DropUserSwitching();
    RunAsUser(*user, [] {});
    return true;
  });
  // A normal end has no signal in its status, so this fails whatever the function in the child
  // returns.
  EXPECT_TRUE(WIFSIGNALED(end));
}

}  // namespace
