#include <regex>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/LastError.h"
#include "server/actions/ActionMessages.h"
#include "server/actions/Trigger.h"
#include "server/actions/TriggerQueue.h"
#include "tests/server/vfs/RootsFixture.h"
#include "tests/support/FakeServer.h"

// Each event has a command that writes down what the trigger tells it.
class FileTriggersTest : public RootsTest {
 protected:
  FileTriggersTest() {
    CarryMessages({kVfsMessages, kActionMessages});
    SetProcessLoop(MakeObject<VSelector>().Get(), nullptr);
    session->triggerQueue = MakeObject<TriggerQueue>();
    std::string text;
    for (const std::string event :
         {"Upload", "UploadFailed", "Download", "DownloadFailed", "FileRename", "FileDelete",
          "FolderCreate", "FolderRename", "FolderDelete"}) {
      text += event + "Command sh -c \"echo '" + event +
              " $Filepath old=$OldFilepath $ErrorCode $Protocol $User bytes=$Bytes$EOF' >> " +
              folder / "output" + "\"\n";
    }
    WriteTestFile(folder / "config", text);
    VReportMessageParams error;
    const VUnicodeString path((folder / "config").c_str());
    EXPECT_TRUE(session->config->Load(path.c_str(), error)) << error.GetText();
    SetServerConfig(session->config);
    AddRoot("docs");
    AddRoot("fixed", root_right::kReadFile);
    Begin(VirtualFileSystem::Protocol::Scp);
    WriteTestFile(folder / "docs/file", "text");
  }
  ~FileTriggersTest() override {
    SetServerConfig(nullptr);
    SetProcessLoop(nullptr, nullptr);
  }

  // Returns what the commands have written since the last call.
  std::string TakeOutput() {
    while (server_.ReapChild()) continue;
    const std::string output = ReadTestFile(folder / "output");
    std::filesystem::remove(folder / "output");
    return std::regex_replace(output, std::regex(folder.GetPath()), "");
  }

  FakeServer server_;
};

TEST_F(FileTriggersTest, TellWhatHappenedToWhichFile) {
  const auto rename = [&](const char* from, const char* to) {
    return Run([&](auto done) { files->Rename(from, to, 0, done); });
  };
  const auto remove = [&](const char* path) {
    return Run([&](auto done) { files->DeleteFile(path, done); });
  };
  const auto create = [&](const char* path) {
    return Run([&](auto done) { files->CreateDirectory(path, SSH2::SftpAttrib(3), done); });
  };
  const auto removeDirectory = [&](const char* path) {
    return Run([&](auto done) { files->DeleteDirectory(path, done); });
  };
  const std::string kEnd = " scp bob bytes=$Bytes$EOF\n";
  const std::string kNone = " old=$OldFilepath ";

  const struct {
    std::function<uint32_t()> run;
    std::string output;
  } cases[] = {
      {[&] { return rename("file", "b c"); }, "FileRename /docs/b c old=/docs/file 0"},
      {[&] { return rename("missing", "x"); }, "FileRename /docs/x old=/docs/missing 2"},
      {[&] { return create("/docs/d"); }, "FolderCreate /docs/d" + kNone + "0"},
      {[&] { return create("d"); }, "FolderCreate /docs/d" + kNone + "17"},
      {[&] { return rename("d", "e"); }, "FolderRename /docs/e old=/docs/d 0"},
      {[&] { return removeDirectory("e"); }, "FolderDelete /docs/e" + kNone + "0"},
      {[&] { return removeDirectory("/no"); }, "FolderDelete /no" + kNone + "2"},
      {[&] { return remove("b c"); }, "FileDelete /docs/b c" + kNone + "0"},
      {[&] { return remove("/fixed/f"); }, "FileDelete /fixed/f" + kNone + "13"},
  };
  for (const auto& [run, output] : cases) {
    VSetLastError(EIO);  // left by another operation
    run();
    EXPECT_EQ(TakeOutput(), output + kEnd);
  }

  files->FireFileTrigger(/*isUpload=*/true, "new", EDQUOT);
  EXPECT_EQ(TakeOutput(), "UploadFailed /docs/new" + kNone + "122 scp bob bytes=00\n");
  files->FireFileTrigger(/*isUpload=*/false, "/no", ENOENT);
  EXPECT_EQ(TakeOutput(), "DownloadFailed /no" + kNone + "2 scp bob bytes=00\n");
}

// Otherwise a script that looks at each upload would find nothing, or another file.
TEST_F(FileTriggersTest, UploadsAreToldByTheNameThatTheyHaveAtTheEnd) {
  AddRoot("other");
  std::filesystem::create_directory(folder / "docs/d");
  std::filesystem::create_directory_symlink("d", folder / "docs/link");
  std::filesystem::create_directory(folder / "outside");
  Begin();
  const struct {
    const char* opened;
    const char *from, *to;  // on the disk; null: deleted
    const char* told;       // null: nothing
  } cases[] = {
      {"/docs/d/1", "docs/d/1", "other/x (deleted)", "/other/x (deleted)"},
      {"/docs/link/2", "docs/d", "docs/e", "/docs/e/2"},
      {"/docs/link/3", "docs/file", "docs/other", "/docs/link/3"},
      {"/docs/4", "docs/4", "outside/4", nullptr},
      {"/docs/5", "docs/5", nullptr, nullptr},
  };
  for (const auto& test : cases) {
    OpenRequest request;
    request.flags = open_flag::kCreateNew;
    request.access = file_access::kWriteData;
    files->CreateFile(test.opened, request, [&](const Status& status, auto handle) {
      ASSERT_TRUE(status) << test.opened;
      if (test.to) {
        std::filesystem::rename(folder / test.from, folder / test.to);
      } else {
        std::filesystem::remove(folder / test.from);
      }
      EXPECT_TRUE((*handle)->Close(0));
    });
    const std::string told =
        test.told ? "Upload " + std::string(test.told) + " old=$OldFilepath 0 sftp bob bytes=00\n"
                  : "";
    EXPECT_EQ(TakeOutput(), told);
    if (std::filesystem::exists(folder / "docs/e")) {
      std::filesystem::rename(folder / "docs/e", folder / "docs/d");
    }
  }
}

// With `put -p`, a user may write a colleague's file, whose times only the colleague can set.
TEST_F(FileTriggersTest, AnUploadIsWholeWithoutItsTimes) {
  AddRoot("filled", root_right::kWriteFile | root_right::kCreateFile);
  Begin();
  WriteTestFile(folder / "filled/file", "text");
  OpenRequest request;
  request.flags = open_flag::kOpenOrCreate;
  request.access = file_access::kWriteData;
  files->CreateFile("/filled/file", request, [&](const Status& status, auto handle) {
    ASSERT_TRUE(status);
    SSH2::SftpAttrib times(3);
    times.SetModifyTime({1, 0});
    EXPECT_EQ(Run([&](auto done) { (*handle)->SetStat(times, done); }), uint32_t{EACCES});
    EXPECT_TRUE((*handle)->Close(0));
  });
  EXPECT_EQ(TakeOutput(), "Upload /filled/file old=$OldFilepath 0 sftp bob bytes=00\n");
}

TEST_F(FileTriggersTest, FailuresOfFilesMayBeLeftOut) {
  session->config->FireFileTriggersOnError.SetValue(false);
  Run([&](auto done) { files->DeleteFile("missing", done); });
  Run([&](auto done) { files->Rename("missing", "new", 0, done); });
  EXPECT_EQ(TakeOutput(), "");
  Run([&](auto done) { files->DeleteDirectory("missing", done); });
  EXPECT_NE(TakeOutput(), "");
}
