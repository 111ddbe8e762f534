/*
 * Tests the remote SFTP file and directory handles against a scripted server, with both sides in
 * one thread. A handle's requests come out of s.Next, the test answers through s.Reply or
 * s.Status, and Turn runs the remote loop so that the answer reaches the handle and its callback.
 * The answer goes to the request numbered s.id, so a test that sets it can answer out of order.
 * The last test checks how a stored key and passphrase are offered to an authentication method.
 */
#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/remote/RemoteRoots.h"
#include "server/remote/RemoteSftpDirectoryHandle.h"
#include "server/remote/RemoteSftpFileHandle.h"
#include "server/remote/StoredCredentials.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/client/IPublicKeyUI.h"
#include "tests/ssh/sftp/client/ScriptedSftp.h"
#include "tests/support/FakeSession.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"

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
  // Answers all requests from one file, no more than 7 bytes at once.
  void Serve(const std::string& contents) {
    for (std::string request; !(request = s.Next()).empty(); Turn()) {
      if (request[0] == SSH_FXP_WRITE) {
        s.Status(SSH_FX_OK);
        continue;
      }
      // The type takes 1 byte and the handle "h" 4 + 1, so the offset begins at byte 6 and the
      // length at byte 14.
      const auto* const fields = reinterpret_cast<const uint8_t*>(request.data()) + 6;
      const auto offset = LoadBig<uint64_t>(fields);
      const uint32_t length = std::min(LoadBig<uint32_t>(fields + 8), 7u);
      if (offset < contents.size()) {
        s.Reply(SSH_FXP_DATA, Fields(contents.substr(offset, length)));
      } else {
        s.Status(SSH_FX_EOF);
      }
    }
  }
  // Reads four bytes at most. "end" is the end of the file, and "waits" a read without an answer
  // yet.
  std::string Read(IFileHandle& file, uint64_t offset, const std::string& contents) {
    // Serve handles the requests before this returns, so the text "waits" is left if they don't
    // complete the read. Any failure reads as "end".
    uint8_t buffer[4];
    std::string read = "waits";
    file.Read(buffer, offset, IFileHandle::Counting::None, [&](const Status& status, auto count) {
      read = status ? std::string(buffer, buffer + *count) : "end";
    });
    Serve(contents);
    return read;
  }
  VUnknownPointer<IFileHandle> Open(uint32_t access) {
    auto file = MakeObject<RemoteSftpFileHandle>(
        *files, s.MakeHandle(), OpenRequest{.access = access}, ReadAhead::kUnknownSize, traffic);
    file->SuppressReport();
    return file;
  }

  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>();
  const VUnknownPointer<VirtualFileSystem> files =
      MakeObject<VirtualFileSystem>(*session, VirtualFileSystem::Protocol::Sftp);
  const RemoteTrafficPointer traffic = std::make_shared<RemoteTraffic>();
  ScriptedSftp s{3, "", {.requestedVersion = "", .sendsOwnRequests = false}, &GetRemoteLoop()};
};

TEST_F(RemoteHandlesTest, ShortAnswersLeaveNoGap) {
  const std::string contents = "0123456789abcdefghij";
  const auto file = Open(file_access::kReadData);
  std::string read;
  // Each read begins where the last one really stopped, so bytes lost after a short answer would
  // be missing from the sum. A read that waits ends the test, as the loop would otherwise go on
  // without an end.
  for (std::string part; (part = Read(*file, read.size(), contents)) != "end"; read += part) {
    ASSERT_NE(part, "waits");
  }
  EXPECT_EQ(read, contents);
}

TEST_F(RemoteHandlesTest, WhatWasReadAheadIsNoOlderThanItMayBe) {
  constexpr VFileTime kNow = 1'000'000 * kFileTimeSecond;
  TestClock clock(kNow);
  const auto file = Open(file_access::kReadData), other = Open(file_access::kWriteData);
  // The answer brings 7 bytes, of which 3 are kept. The next read takes these as "aaa" and fetches
  // byte 7 anew.
  EXPECT_EQ(Read(*file, 0, "aaaaaaa"), "aaaa");
  EXPECT_EQ(Read(*file, 4, "bbbbbbbbbb"), "aaab");  // the file has grown since the end was met
  EXPECT_EQ(Read(*file, 0, "cccccccccc"), "cccc");  // what was read ahead is used once
  EXPECT_EQ(Read(*file, 4, "dddddddddd"), "dddd");
  EXPECT_EQ(Read(*file, 8, "eeeeeeeeeeeeeeee"), "ddee");
  // After two seconds, what was kept is too old, and after a write through another handle it may
  // be wrong, so the reads that follow either have to ask the server.
  clock.Set(kNow + 2 * kFileTimeSecond);
  EXPECT_EQ(Read(*file, 12, "ffffffffffffffffffffffff"), "ffff");
  EXPECT_EQ(Read(*file, 16, "gggggggggggggggggggggggg"), "gggg");
  uint8_t byte = 'h';
  other->Write({&byte, 1}, 20, [](const Status&) {});
  EXPECT_EQ(Read(*file, 20, "hhhhhhhhhhhhhhhhhhhhhhhh"), "hhhh");
  // The read that waits may get the old bytes, but not the next one.
  uint8_t buffer[4];
  file->Read(buffer, 24, IFileHandle::Counting::None, [](const Status&, auto) {});
  other->Write({&byte, 1}, 28, [](const Status&) {});
  Serve("iiiiiiiiiiiiiiiiiiiiiiiiiiiiiiiiii");
  EXPECT_EQ(Read(*file, 28, "jjjjjjjjjjjjjjjjjjjjjjjjjjjjjjjjjj"), "jjjj");
}

TEST_F(RemoteHandlesTest, WritesStopAtTheLimitAndAtAFailure) {
  const auto file = Open(file_access::kWriteData);
  const std::vector<uint8_t> data(1 << 20);
  std::vector<uint32_t> ends;
  const auto write = [&] {
    file->Write(data, ends.size() * data.size(),
                [&](const Status& status) { ends.push_back(status.GetId()); });
  };
  // The callbacks of four writes of 1 MiB run before the server has answered, and the fifth is
  // held back. The failed answer ends the waiting write and the one after it with the same error.
  for (int i = 0; i < 5; ++i) write();
  EXPECT_EQ(ends.size(), 4u);
  s.Next();
  s.Status(SSH_FX_NO_SPACE_ON_FILESYSTEM);
  Turn();
  write();
  EXPECT_EQ(ends, (std::vector<uint32_t>{0, 0, 0, 0, ENOSPC, ENOSPC}));
}

TEST_F(RemoteHandlesTest, SmallWritesWaitForOneAnother) {
  const auto file = Open(file_access::kWriteData);
  const uint8_t piece[10] = {};
  std::vector<uint32_t> requests;
  const auto count = [&] {
    Turn();
    while (!s.Next().empty()) requests.push_back(s.id);
    return requests.size();
  };
  // While earlier writes are unanswered, pieces of 10 bytes are gathered into larger requests, so
  // 100 pieces need fewer than 20.
  for (int i = 0; i < 100; ++i) {
    file->Write(piece, i * sizeof piece, [](const Status&) {});
    count();
  }
  const size_t sent = count();
  EXPECT_LT(sent, 20u);
  bool isConfirmed = false;
  file->Confirm([&](const Status& status) { isConfirmed = status.Succeeded(); });
  // The list grows during the loop, as an answer can release the gathered rest, so its size is
  // read at each step. That rest is the one request more, and Confirm succeeds once it's answered
  // too.
  for (size_t i = 0; i < requests.size(); ++i) {
    s.id = requests[i];
    s.Status(SSH_FX_OK);
    count();
  }
  EXPECT_EQ(requests.size(), sent + 1);
  EXPECT_TRUE(isConfirmed);
}

TEST_F(RemoteHandlesTest, WritesAreConfirmedByTheServer) {
  const auto file = Open(file_access::kWriteData);
  const uint8_t data[] = {'x'};
  std::vector<uint32_t> ends;
  const auto write = [&](uint64_t offset) {
    file->Write(data, offset, [](const Status&) {});
    file->Confirm([&](const Status& status) { ends.push_back(status.GetId()); });
    Turn();
    s.Next();
    return s.id;
  };
  const uint32_t first = write(0);
  write(100);
  // s.id still names the second write, so that one is answered first. Its confirmation has to wait
  // for the earlier write, and the failure of that one then reaches both.
  s.Status(SSH_FX_OK);
  Turn();
  EXPECT_TRUE(ends.empty());
  s.id = first;
  s.Status(SSH_FX_NO_SPACE_ON_FILESYSTEM);
  Turn();
  EXPECT_EQ(ends, (std::vector<uint32_t>{ENOSPC, ENOSPC}));
  // The client has been told of the failure, and the disk may have room again.
  write(0);
  s.Status(SSH_FX_OK);
  Turn();
  EXPECT_EQ(ends.back(), 0u);
}

TEST_F(RemoteHandlesTest, NothingIsReadAfterALostWrite) {
  const auto file = Open(file_access::kReadData | file_access::kWriteData);
  uint8_t buffer[3] = {'n', 'e', 'w'};
  Status read;
  // The write reports success before the server has answered it. If it then fails, the bytes that
  // the server sends for the read are outdated, so the read has to fail with the write's error.
  file->Write(buffer, 0, [](const Status& status) { EXPECT_TRUE(status); });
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
  // Close waits for the server's answer by itself, so the answer is queued on the loop beforehand.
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
  // Names with a slash, a backslash or a NUL, and the empty name, are left out of the listing. The
  // length 3 keeps the NUL inside its string, which would otherwise end at "a".
  for (const std::string& name : Lines{"..", "../near", "..\\x", "", {"a\0b", 3}, "file"}) {
    names += Fields(name, "", 0);
  }
  s.Next();
  s.Reply(SSH_FXP_NAME, names);
  s.Next();
  s.Status(SSH_FX_EOF);
  Turn();
  EXPECT_EQ(listed, ".. file ");
  EXPECT_EQ(end.GetId(), msg::NoMoreFiles);
  directory.Release();
  EXPECT_EQ(s.Next(), Fields(SSH_FXP_CLOSE, "h"));
}

TEST_F(RemoteHandlesTest, OfAListingLittleIsReadAhead) {
  const auto directory =
      MakeObject<RemoteSftpDirectoryHandle>(*files, *files->GetRoots()[0].backEnd, *s.channel, "d");
  directory->Open([](const Status&) {});
  s.Next();
  s.Reply(SSH_FXP_HANDLE, Fields("h"));
  std::string names = Fields(300);
  for (int i = 0; i < 300; ++i) names += Fields("name", "", 0);
  directory->GetNextEntries(1, [](const Status&, const auto&) {});
  int batches = 0;
  // The server answers as long as it's asked. One call for entries leads to two batches, 600
  // names, and the bound of 1000 stops a handle that would go on reading.
  for (; !s.Next().empty() && batches < 1000; ++batches) s.Reply(SSH_FXP_NAME, names);
  EXPECT_EQ(batches, 2);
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
    // With a passphrase, the first prompt gets it, and a repeated prompt or choice of key moves on
    // to the next method instead of offering the same again. Without one, the first prompt moves
    // on already.
    keys.PromptForPassphrase(VReportMessageParams(EACCES), {}, method.Get());
    keys.SelectIdentity(VReportMessageParams(), method.Get());
    EXPECT_EQ(method->told, usesPassphrase ? L"key phrase next next " : L"key next next next ");
  }
}
