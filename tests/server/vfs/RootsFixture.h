#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "tests/support/FakeSession.h"
#include "tests/support/TemporaryFolder.h"

// A session with virtual roots. Their folders lie in `folder`; what a test puts beside them must
// stay out of the client's reach.
class RootsTest : public testing::Test {
 protected:
  RootsTest() { CarryMessages({kVfsMessages}); }

  void AddRoot(const std::string& alias, uint32_t rights = root_right::kAll) {
    std::filesystem::create_directory(folder / alias);
    VirtualRoot root;
    root.alias = VUnicodeString(alias.c_str());
    root.directory = VUnicodeString((folder / alias).c_str());
    root.accessList.AddAllowEntry("*", /*isGroup=*/false, rights | root_right::kUse);
    VReportMessageParams error;
    EXPECT_TRUE(root.accessList.ResolveEntries(nullptr, AccessControlList::Warnings::Log, error));
    VirtualRootArray roots = session->config->SFTPVirtualDirectories;
    roots.push_back(root);
    session->config->SFTPVirtualDirectories.SetValue(roots);
  }

  // Makes the file system with the roots that were added so far. Relative paths begin in the first
  // one.
  void Begin(VirtualFileSystem::Protocol protocol = VirtualFileSystem::Protocol::Sftp) {
    files = MakeObject<VirtualFileSystem>(*session, protocol);
    files->SetupConfiguredRoots([](const Status& status, const Status&) {
      EXPECT_TRUE(status) << status.GetReport().GetText();
    });
    const auto& roots = files->GetRoots();
    if (!roots.empty()) {
      EXPECT_TRUE(files->SetDefaultDirectory(roots[0].virtualPath, /*isVirtual=*/true));
    }
  }

  // Runs an operation and returns the identifier of its status: 0 for a success.
  //
  //   Run([&](auto done) { files->DeleteDirectory("/docs/old", done); })
  template <class Operation>
  static uint32_t Run(Operation operation) {
    uint32_t id = UINT32_MAX;
    operation([&id](const Status& status, auto&&...) {
      EXPECT_EQ(geteuid(), 0u);
      id = status.GetId();
    });
    return id;
  }

  // Opens a file and writes a text to it if there is any.
  uint32_t Write(const VString& path, uint32_t flags, uint32_t access = file_access::kWriteData,
                 std::string_view text = "new") {
    OpenRequest request;
    request.flags = flags;
    request.access = access;
    uint32_t id = UINT32_MAX;
    files->CreateFile(path, request, [&](const Status& opened, auto handle) {
      id = opened.GetId();
      if (!opened) return;
      if (!text.empty()) {
        const std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
        id = Run([&](auto done) { dynamic_cast<IFileHandle&>(**handle).Write(bytes, 0, done); });
      }
      EXPECT_TRUE((*handle)->Close(0));
    });
    return id;
  }

  // Lists all that lies below a folder, with modes, contents and the texts of links.
  std::string Describe(const std::string& name) const {
    std::set<std::string> lines;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder / name)) {
      const std::string path = entry.path();
      std::string line = path.substr(folder.GetPath().size());
      if (entry.is_symlink()) {
        line += " -> " + std::filesystem::read_symlink(path).string();
      } else {
        line += " " + std::to_string(static_cast<int>(entry.status().permissions()));
        if (entry.is_regular_file()) line += " " + ReadTestFile(path);
      }
      lines.insert(line);
    }
    std::string all;
    for (const std::string& line : lines) all += line + "\n";
    return all;
  }

  // A user whose rights depend on the access lists alone.
  struct ListedUser : FakeUser {
    bool CheckAccess(const AccessControlList& list, uint32_t rights) const override {
      struct Anybody : IUserInfo {
        bool MatchesUser(const VString&) const override { return false; }
        bool MatchesGroup(gid_t) const override { return false; }
        bool MatchesIdentifier(const VSecurityIdentifier&) const override { return false; }
      };
      if (onCheck) onCheck();
      return list.IsAccessAllowed(Anybody(), rights);
    }
    bool Exists() const override { return exists; }
    bool IsInternalUser() const override { return isInternal; }
    bool ImpersonateRaw() override { return exists && seteuid(uid) == 0; }
    bool RevertRaw() override { return seteuid(0) == 0; }

    bool exists = true, isInternal = false;
    std::function<void()> onCheck;  // runs after a path was resolved, and before it is used
  };

  const TemporaryFolder folder;
  const VUnknownPointer<ListedUser> listedUser = MakeObject<ListedUser>();
  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>(listedUser);
  VUnknownPointer<VirtualFileSystem> files;
};
