#pragma once

#include <unistd.h>

#include "tests/support/FakeSession.h"
#include "tests/support/FileSizeLimit.h"
#include "tests/support/TemporaryFolder.h"

// A user restricted to the home folder, as the account nobody: an input that gets out does no harm.
struct Guest : FakeUser {
  Guest() { uid = getuid() == 0 ? 65534 : getuid(); }
  bool IsRestrictedToHome(const KovelConfig&) const override { return true; }
  bool ImpersonateRaw() override { return seteuid(uid) == 0; }
  bool RevertRaw() override { return seteuid(getuid()) == 0; }
};

// A guest's session for one input, with a home that holds «file» and «folder».
struct GuestHome {
  GuestHome() {
    static const FileSizeLimit limit(1 << 20);
    WriteTestFile(folder / "file", "one\ntwo\n");
    std::filesystem::create_directory(folder / "folder");
    for (const char* name : {"", "file", "folder"}) {
      if (chown((folder / name).c_str(), user->uid, user->gid) != 0) abort();
    }
    user->home = VUnicodeString(folder.GetPath().c_str());
    SetServerConfig(session->config);
  }

  const TemporaryFolder folder{"/dev/shm"};
  const VUnknownPointer<Guest> user = MakeObject<Guest>();
  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>(user);
};
