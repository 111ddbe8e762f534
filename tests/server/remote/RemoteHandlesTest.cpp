#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/remote/HiddenEntries.h"
#include "server/remote/RemoteRoots.h"
#include "server/remote/RemoteSftpDirectoryHandle.h"
#include "server/remote/RemoteSftpFileHandle.h"
#include "server/remote/StoredCredentials.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/client/IPublicKeyUI.h"
#include "tests/ssh/sftp/client/ScriptedSftp.h"
#include "tests/support/FakeSession.h"

using namespace SSH2;

class RemoteHandlesTest : public testing::Test {
 protected:
  RemoteHandlesTest() {
    RegisterRemoteRoots(L"Test");
    VirtualRoot root;
    root.protocol = VirtualRoot::Protocol::Sftp;
    root.alias = L"far";
    EXPECT_TRUE(files->AddVirtualDirectory(root));
  }
  ~RemoteHandlesTest() override {
    s.channel->Close();
    Turn();
  }

  static void Turn() { GetRemoteLoop().RunOnce(nullptr, 0); }
  VUnknownPointer<IFileHandle> Open(uint32_t access) {
    auto file = MakeObject<RemoteSftpFileHandle>(
        *files, s.MakeHandle(), OpenRequest{.access = access}, ReadAhead::kUnknownSize, traffic);
    file->SuppressAccessLog();
    return file;
  }

  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>();
  const VUnknownPointer<VirtualFileSystem> files =
      MakeObject<VirtualFileSystem>(*session, VirtualFileSystem::Protocol::Sftp);
  const RemoteTrafficPointer traffic = std::make_shared<RemoteTraffic>();
  ScriptedSftp s{3, "", {.requestedVersion = "", .sendsOwnRequests = false}, &GetRemoteLoop()};
};

TEST_F(RemoteHandlesTest, ACopyOfTheRootsHasItsOwnConnection) {
  const auto copy = MakeObject<VirtualFileSystem>(*session, VirtualFileSystem::Protocol::Sftp);
  copy->CopyRootsFrom(files->GetRootSet());
  EXPECT_NE(copy->GetRoots().at(0).backEnd.Get(), files->GetRoots().at(0).backEnd.Get());
}

TEST_F(RemoteHandlesTest, ShortAnswersLeaveNoGap) {
  const std::string contents = "0123456789abcdefghij";
  const auto file = Open(file_access::kReadData);
  std::string read;
  for (Status status; status;) {
    uint8_t buffer[4];
    bool isDone = false;
    file->Read(buffer, read.size(), IFileHandle::Counting::None,
               [&](const Status& end, auto count) {
                 isDone = true;
                 status = end;
                 read.append(buffer, buffer + count.value_or(0));
               });
    for (std::string request; !(request = s.Next()).empty(); Turn()) {
      const auto offset = LoadBig<uint64_t>(reinterpret_cast<const uint8_t*>(request.data()) + 6);
      offset < contents.size() ? s.Reply(SSH_FXP_DATA, Fields(contents.substr(offset, 7)))
                               : s.Status(SSH_FX_EOF);
    }
    ASSERT_TRUE(isDone);
  }
  EXPECT_EQ(read, contents);
}

TEST_F(RemoteHandlesTest, WritesStopAtTheLimitAndAtAFailure) {
  const auto file = Open(file_access::kWriteData);
  const std::vector<uint8_t> data(1 << 20);
  std::vector<uint32_t> ends;
  const auto write = [&] {
    file->Write(data, nullptr, ends.size() * data.size(),
                [&](const Status& status) { ends.push_back(status.GetId()); });
  };
  for (int i = 0; i < 5; ++i) write();
  EXPECT_EQ(ends.size(), 4u);
  s.Next();
  s.Status(SSH_FX_NO_SPACE_ON_FILESYSTEM);
  Turn();
  write();
  EXPECT_EQ(ends, (std::vector<uint32_t>{0, 0, 0, 0, ENOSPC, ENOSPC}));
}

TEST_F(RemoteHandlesTest, NothingIsReadAfterALostWrite) {
  const auto file = Open(file_access::kReadData | file_access::kWriteData);
  uint8_t buffer[3] = {'n', 'e', 'w'};
  Status read;
  file->Write(buffer, nullptr, 0, [](const Status& status) { EXPECT_TRUE(status); });
  file->Read(buffer, 0, IFileHandle::Counting::None,
             [&](const Status& status, auto) { read = status; });
  s.Next();
  s.Status(SSH_FX_NO_SPACE_ON_FILESYSTEM);
  s.Next();
  s.Reply(SSH_FXP_DATA, Fields("old"));
  Turn();
  EXPECT_EQ(read.GetId(), uint32_t{ENOSPC});
}

TEST_F(RemoteHandlesTest, AnUploadFailsWithItsClose) {
  GetRemoteLoop().QueueCall([this] {
    EXPECT_EQ(s.Next(), Fields(SSH_FXP_CLOSE, "h"));
    s.Status(SSH_FX_NO_SPACE_ON_FILESYSTEM);
  });
  EXPECT_EQ(Open(file_access::kWriteData)->Close(0).GetId(), uint32_t{ENOSPC});
}

TEST_F(RemoteHandlesTest, AListingHasOnlyNamesAndAnEnd) {
  auto directory =
      MakeObject<RemoteSftpDirectoryHandle>(*files, *files->GetRoots()[0].backEnd, *s.channel, "d");
  directory->Open([](const Status&) {});
  s.Next();
  s.Reply(SSH_FXP_HANDLE, Fields("h"));
  std::string listed;
  Status end;
  for (int i = 0; i < 2; ++i) {
    directory->GetNextEntries(0, [&](const Status& status, const auto& entries) {
      end = status;
      for (const DirectoryEntry& entry : entries) (listed += entry.name.c_str()) += ' ';
    });
  }
  std::string names = Fields(6);
  for (const std::string& name : Lines{"..", "../near", "..\\x", "", {"a\0b", 3}, "file"}) {
    names += Fields(name, "", 0);
  }
  for (int batches = 0; !s.Next().empty() && batches < 1000; ++batches) {
    s.Reply(SSH_FXP_NAME, batches == 0 ? names : Fields(0, false));
  }
  Turn();
  EXPECT_EQ(listed, ".. file ");
  EXPECT_EQ(end.GetId(), uint32_t{EIO});
  directory.Release();
  EXPECT_EQ(s.Next(), Fields(SSH_FXP_CLOSE, "h"));
}

TEST(RemoteListing, MayLeaveOutHiddenAndSystemFiles) {
  SftpAttrib entry(6);
  entry.flags = sftp_attr::kBits;
  entry.bits = 0x4;
  EXPECT_TRUE(IsListed(entry, listed::kHidden));
  EXPECT_FALSE(IsListed(entry, listed::kSystem));
  entry.bits = 0x2;
  EXPECT_FALSE(IsListed(entry, listed::kHidden));
  entry.version = 4;
  EXPECT_TRUE(IsListed(entry, 0));
}

TEST(StoredCredentials, AKeyAndItsPassphraseAreOfferedOnce) {
  struct Method final : VUnknown<IAuthenticatorPublicKey> {
    void Begin(const wchar_t*) override {}
    void NextMethod() override { told += L"next "; }
    void RestartMethods() override {}
    void Cancel() override {}
    void UseKeyStore(const wchar_t* name) override { (told += name) += L' '; }
    void SubmitPassphrase(const wchar_t* passphrase) override { (told += passphrase) += L' '; }
    void ProceedWithKey() override {}
    void SkipKey() override {}
    std::wstring told;
  };
  VirtualRoot::Remote settings;
  settings.keyStore = L"key";
  settings.passphrase = L"phrase";
  for (const bool usesPassphrase : {true, false}) {
    settings.usePassphrase = usesPassphrase;
    const auto method = MakeObject<Method>();
    const auto credentials = CreateStoredCredentials("publickey", settings);
    auto& keys = dynamic_cast<IPublicKeyUI&>(*credentials);
    keys.SelectIdentity(VReportMessageParams(), method.Get());
    keys.PromptForPassphrase(VReportMessageParams(), {}, method.Get());
    keys.PromptForPassphrase(VReportMessageParams(EACCES), {}, method.Get());
    keys.SelectIdentity(VReportMessageParams(), method.Get());
    EXPECT_EQ(method->told, usesPassphrase ? L"key phrase next next " : L"key next next next ");
  }
}
