/*
 * Sets up an SFTP session within the test process. The constructor makes a temporary folder the
 * user's home, installs the session's configuration as the server's and sends reports to a
 * recording log. Tests then send requests to the session through an SftpClient and look at the
 * folder or the log for the effects. The destructor detaches the log and the configuration while
 * both still exist.
 */
#pragma once

#include <gtest/gtest.h>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/vfs/VfsMessages.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/server/tervoxd/sftp/SftpClient.h"
#include "tests/support/TemporaryFolder.h"

// A user who sees the whole file system; relative paths begin in `folder`.
class SftpTest : public testing::Test {
 protected:
  using SSHPacket = SSH2::SSHPacket;

  SftpTest() {
    CarryMessages({kPlatformMessages, kVfsMessages, kSftpServerMessages});
    user->home = VUnicodeString(folder.GetPath().c_str());
    SetServerConfig(session->config);
    GetReportRouter().AddDestination(log.Get());
  }
  ~SftpTest() override {
    GetReportRouter().RemoveDestination(log.Get());
    SetServerConfig(nullptr);
  }

  bool HasLogged(const std::string& text) const {
    return std::ranges::any_of(
        log->texts, [&](const std::string& line) { return line.find(text) != line.npos; });
  }

  // May do everything except the commands in `denied`, which are rights of "SFTP Command Control".
  struct User : FakeUser {
    // Compares the address of the list, so `denied` has no effect on rights in other lists. It
    // reads the server's configuration, which must be set by then.
    bool CheckAccess(const AccessControlList& list, uint32_t rights) const override {
      return &list != &GetServerConfig()->SFTPCommandControl.GetValue() || !(rights & denied);
    }
    bool ImpersonateRaw() override { return isThere; }
    uint32_t denied = 0;
    bool isThere = true;
  };

  const VUnknownPointer<RecordingDestination> log = MakeObject<RecordingDestination>();
  const TemporaryFolder folder;
  const VUnknownPointer<User> user = MakeObject<User>();
  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>(user);
};
