#include "server/vfs/PathSyntax.h"
#include "tests/server/vfs/RootsFixture.h"

TEST(PathSyntaxTest, NormalizesPaths) {
  const struct {
    const char *path, *normal;
  } cases[] = {
      {"", ""},
      {"/", "/"},
      {"//a/./b//", "/a/b/"},
      {"/../a/../../b", "/b"},
      {"/a/..", "/"},
      {"a/..", ""},
      {"a/../../b", "../b"},
      {"../../b/..", "../.."},
      {"/...", "/..."},
      {"/a\\..\\b", "/a\\..\\b"},
      {"/\xC3\xA9", "/\xC3\xA9"},
      {"/\xE9.txt", "/\xC3\xA9.txt"},          // Latin-1
      {"/\xED\xB3\xA9", "/\xED\xB3\xA9"},      // a name that is no text on disk
      {"/a/\xED\xA0\x80", "/a/\xEF\xBF\xBD"},  // half a character
      {"/a/\xC0\xAE\xC0\xAE\xC0\xAFx", "/x"},  // dots and a slash, written too long
  };
  for (const auto& [path, normal] : cases) {
    EXPECT_EQ(std::string_view(NormalizePath(path)), normal) << path;
  }
}

TEST(PathSyntaxTest, KeepsWithinTheDirectoryOfAnotherServer) {
  const struct {
    const char *path, *directory, *moved;
  } cases[] = {
      {"/far", "/pub", "/pub"},
      {"/far/a/b", "/pub/", "/pub/a/b"},
      {"/far/..\\..\\x", "/pub", "/pub/x"},
      {"/far/a\\..\\..\\..\\x", "C:\\pub\\", "C:\\pub\\x"},
  };
  for (const auto& [path, directory, moved] : cases) {
    EXPECT_EQ(std::string_view(MovePathToServer(path, "/far", directory)), moved) << path;
  }
}

TEST_F(RootsTest, FindsTheRealPaths) {
  AddRoot("docs");
  AddRoot("other");
  Begin();
  std::filesystem::create_directory(folder / "docs/sub");
  std::filesystem::create_symlink("../../other", folder / "docs/sub/link");

  constexpr uint32_t kMissing = ENOENT;
  const struct {
    const char* path;
    const char* realPath;
    uint32_t error = 0;
  } cases[] = {
      {"/docs", "/docs"},
      {"/docs/x/../new", "/docs/new"},
      {"new", "/docs/new"},
      {"", "/docs"},
      {".", "/docs"},
      {"../other/new", "/other/new"},
      {"//docs//sub", "/docs/sub"},
      {"/docs/sub/link/new", "/docs/sub/link/new"},
      {"/docs/missing/new", nullptr, kMissing},
      {"/docsx", nullptr, kMissing},
      {"/DOCS", nullptr, kMissing},
      {"/docs/../etc/passwd", nullptr, kMissing},
      {"/", nullptr, msg::NoRealPath},
      {"/docs/../..", nullptr, msg::NoRealPath},
  };
  for (const auto& [path, realPath, error] : cases) {
    VirtualFileSystem::RealPath at;
    EXPECT_EQ(files->VirtualToRealPath(path, at).GetId(), error) << path;
    EXPECT_EQ(at.path.c_str(), realPath ? folder.GetPath() + realPath : "") << path;
  }
  // The system would open «a», whatever was checked.
  for (const VString& path : {VString("/docs/a\0.txt", 12), VString("/docs/a\xC0\x80.txt")}) {
    VirtualFileSystem::RealPath at;
    EXPECT_EQ(files->VirtualToRealPath(path, at).GetId(), EINVAL);
  }
  EXPECT_EQ(Write("/docs/new/", open_flag::kOpenOrCreate), static_cast<uint32_t>(EISDIR));
}

TEST_F(RootsTest, TellsCanonicalPathsAsTheClientSeesThem) {
  AddRoot("docs");
  AddRoot("other");
  Begin();
  std::filesystem::create_directory(folder / "docs/sub");
  std::filesystem::create_directory_symlink(folder / "other", folder / "docs/link");

  const struct {
    const char *path, *canonical;
  } cases[] = {
      {"sub/", "/docs/sub"}, {"/docs/link/../link", "/other"}, {"..", "/"}, {"missing", nullptr}};
  for (const auto& test : cases) {
    files->Realpath(test.path, [&](const Status& status, auto answer) {
      EXPECT_EQ(status.GetId(), test.canonical ? 0 : ENOENT) << test.path;
      if (!answer) return;
      EXPECT_EQ(std::string_view(answer->path), test.canonical);
      EXPECT_EQ(answer->attributes->type, SSH2::SftpFileType::Directory);
    });
  }

  VString path = "../x/";
  EXPECT_TRUE(files->ComposeClientPath(path, "/docs/sub"));
  EXPECT_EQ(path, "/docs/x/");
  path = "x";
  EXPECT_EQ(files->ComposeClientPath(path, "").GetId(), 36u);
  SSH2::SftpAttrib attributes(6);
  path = "/tmp";
  EXPECT_EQ(files->CheckRealPath(path, attributes).GetId(), ENOENT);
}

TEST_F(RootsTest, WhoeverIsUnrestrictedHasTheSystemsPaths) {
  Begin();
  ASSERT_TRUE(files->IsUnrestricted());
  std::filesystem::create_directory(folder / "a");
  std::filesystem::create_directory_symlink("a", folder / "link");

  VString path = (folder / "link/").c_str();
  SSH2::SftpAttrib attributes(6);
  EXPECT_TRUE(files->CheckRealPath(path, attributes));
  EXPECT_EQ(path.c_str(), folder / "a");
  EXPECT_EQ(attributes.type, SSH2::SftpFileType::Directory);

  files->GetVolumeInformation(path, [&](const Status& status, auto volumes) {
    ASSERT_TRUE(status);
    EXPECT_TRUE(IsPathWithin(path, VString(volumes->at(0).directory)));
    EXPECT_GT(volumes->at(0).maxNameLength, 0u);
  });

  std::filesystem::create_symlink(folder / "made", folder / "dangling");
  EXPECT_EQ(Write((folder / "dangling").c_str(), open_flag::kOpenOrCreate), 0u);
  EXPECT_EQ(ReadTestFile(folder / "made"), "new");
}
