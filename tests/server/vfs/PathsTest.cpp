/*
 * Turns paths as clients write them into real ones, first as plain text through NormalizePath,
 * MoveBackslashPath and ClientSyntax, then against folders and links on disk. The tests with roots
 * add these first, then call Begin, and use «files» after that. Tables hold the cases, and a null
 * expectation stands for a failure, whose error code is compared too. The text rules and the disk
 * rules differ on purpose: «link/..» is cut as text by the first, but follows the link in the
 * second.
 */
#include "server/vfs/FileCalls.h"
#include "server/vfs/PathSyntax.h"
#include "tests/server/vfs/RootsFixture.h"

// Works on the text alone. A «..» above «/» is dropped, while a relative path keeps it: in
// «a/../../b» the first «..» cancels «a» and the second stays, which gives «../b». A trailing
// slash survives, an empty path stays empty, and a backslash is an ordinary character of a name.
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
      {"/\xED\xB3\xA9", "/\xED\xB3\xA9"},  // a name that is no text on disk
  };
  for (const auto& [path, normal] : cases) {
    EXPECT_EQ(std::string_view(NormalizePath(path)), normal) << path;
  }
}

// The prefix «/far» is exchanged for the given directory, and backslashes in the rest count as
// separators. A «..» can't climb above that directory: «..\..\x» below «/pub» still ends as
// «/pub/x».
TEST(PathSyntaxTest, KeepsWithinTheDirectoryOfAnotherServer) {
  const struct {
    const char *path, *directory, *moved;
  } cases[] = {
      {"/far", "/pub", "/pub"},
      {"/far/a/b", "/pub/", "/pub/a/b"},
      {"/far/..\\..\\x", "/pub", "/pub/x"},
      {"/far/a\\.\\x", "C:/pub/", "C:/pub/a/x"},
  };
  for (const auto& [path, directory, moved] : cases) {
    EXPECT_EQ(std::string_view(MoveBackslashPath(path, "/far", directory)), moved) << path;
  }
}

// Relative paths begin in «docs», the root added first, so «new» and «/docs/new» name the same
// place. Names match whole and by case: neither «/docsx» nor «/DOCS» is the root «docs». «/» has
// no real path, because it merely holds the roots.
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
      {"/docs/sub/../new", "/docs/new"},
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
    // After a failure the path must be empty, so that a caller can't go on with half a result.
    EXPECT_EQ(at.path.c_str(), realPath ? folder.GetPath() + realPath : "") << path;
  }
  // For the system the name ends at the NUL, so it would open «a».
  VirtualFileSystem::RealPath at;
  // The length counts 7 characters, the NUL and 4 more. Without it the literal would end at the
  // NUL, and the case would test plain «/docs/a».
  EXPECT_EQ(files->VirtualToRealPath(VString("/docs/a\0.txt", 12), at).GetId(), EINVAL);
  // A trailing slash asks for a folder, so creating a file by this name fails as it does in
  // open(2).
  EXPECT_EQ(Write("/docs/new/", open_flag::kOpenOrCreate), static_cast<uint32_t>(EISDIR));
}

// «link/..» means the same as for the system. Otherwise a client would change another file than its
// user means.
TEST_F(RootsTest, TheFolderAboveALinkIsThatOfItsTarget) {
  AddRoot("docs");
  AddRoot("other");
  std::filesystem::create_directories(folder / "docs/app/sub");
  std::filesystem::create_directories(folder / "docs/releases/7");
  std::filesystem::create_directories(folder / "other/deep/er");
  std::filesystem::create_directories(folder / "outside/deep");
  WriteTestFile(folder / "docs/app/file", "");
  // The targets are relative to docs/app, where the links lie. «twice» takes two steps to reach
  // docs/releases/7, «out» leaves both roots, and «dead» has no target.
  const std::pair<const char*, const char*> links[] = {
      {"current", "../releases/7"}, {"twice", "current"},          {"over", "../../other/deep/er"},
      {"root", "../../other"},      {"out", "../../outside/deep"}, {"dead", "nothing"}};
  for (const auto& [name, target] : links) {
    std::filesystem::create_symlink(target, folder / ("docs/app/" + std::string(name)));
  }
  // «current/../new» goes to docs/releases/7, up to docs/releases, and so to docs/releases/new;
  // cutting the text would give docs/app/new. What stands before «..» must exist and be a folder,
  // or the whole path fails.
  const struct {
    const char *path, *place;  // the path begins in docs/app; null for a failure
    uint32_t error = 0;
  } cases[] = {
      {"sub/../new", "docs/app/new"},
      {"current/../new", "docs/releases/new"},
      {"./twice//.././new", "docs/releases/new"},
      {"current/../../app/sub/../current/..", "docs/releases"},
      {"over/../new", "other/deep/new"},
      {"root/../docs/new", "docs/new"},  // above a root is "/", which holds all roots
      {"root/../new", nullptr, ENOENT},
      {"out/../new", nullptr, ENOENT},
      {"dead/../new", nullptr, ENOENT},
      {"missing/../new", nullptr, ENOENT},
      {"file/../new", nullptr, ENOTDIR},
  };
  // Runs the table from a given start. The relative start climbs from «docs» to «/» and comes
  // back, so both calls must give equal results.
  const auto check = [&](const std::string& start) {
    for (const auto& [path, place, error] : cases) {
      VirtualFileSystem::RealPath at;
      const VString asked((start + path).c_str());
      EXPECT_EQ(files->VirtualToRealPath(asked, at).GetId(), error) << asked.c_str();
      EXPECT_EQ(at.path.c_str(), place ? folder / place : std::string()) << asked.c_str();
    }
  };
  Begin();
  check("/docs/app/");
  check("../docs/app/");
  EXPECT_EQ(Write("/docs/app/current/../conf", open_flag::kCreateNew), 0u);
  // The file was created by way of «current» and is deleted by way of «twice». That succeeds if
  // both lead to docs/releases/conf.
  EXPECT_EQ(Run([&](auto done) { files->DeleteFile("/docs/app/twice/../conf", done); }), 0u);
  EXPECT_EQ(Write("/docs/app/missing/../conf", open_flag::kCreateNew),
            static_cast<uint32_t>(ENOENT));
  // Relative paths begin in the folder to which the link has led.
  EXPECT_TRUE(files->SetDefaultDirectory("/docs/app/current", /*isVirtual=*/true));
  // The default directory is now docs/releases/7, hence «../new» lies in docs/releases and not in
  // docs/app.
  VString path = "../new";
  EXPECT_TRUE(files->MakeAbsoluteClientPath(path));
  EXPECT_EQ(path, "/docs/releases/new");
}

TEST_F(RootsTest, TellsCanonicalPathsAsTheClientSeesThem) {
  AddRoot("docs");
  AddRoot("other");
  Begin();
  std::filesystem::create_directory(folder / "docs/sub");
  std::filesystem::create_directory_symlink(folder / "other", folder / "docs/link");

  // Links are resolved before «..»: «/docs/link» is «/other», above it is «/», and from there
  // «docs/link» leads to «/other» again. A missing file has no canonical path.
  const struct {
    const char *path, *canonical;
  } cases[] = {{"sub/", "/docs/sub"},
               {"/docs/link/../docs/link", "/other"},
               {"..", "/"},
               {"missing", nullptr}};
  for (const auto& test : cases) {
    files->FindCanonicalPath(test.path, [&](const Status& status, auto answer) {
      EXPECT_EQ(status.GetId(), test.canonical ? 0 : ENOENT) << test.path;
      if (!answer) return;
      EXPECT_EQ(std::string_view(answer->path), test.canonical);
      EXPECT_EQ(answer->attributes->type, SSH2::SftpFileType::Directory);
    });
  }

  VString path;
  EXPECT_TRUE(files->SetDefaultDirectory("/docs/link", /*isVirtual=*/true));
  EXPECT_TRUE(files->GetDefaultDirectory(path));
  // The default directory is told by its canonical path, not by the link that the client named.
  EXPECT_EQ(path, "/other");

  path = "../x/";
  EXPECT_TRUE(files->ComposeClientPath(path, "/docs/sub"));
  EXPECT_EQ(path, "/docs/x/");
  // With an empty base there is nothing to put before a relative path, and the call fails.
  path = "x";
  EXPECT_EQ(files->ComposeClientPath(path, "").GetId(), ENAMETOOLONG);
  SSH2::SftpAttrib attributes(6);
  // No root is called «tmp», so the system's own folder of this name isn't found.
  path = "/tmp";
  EXPECT_EQ(file_calls::ResolveSystemDirectory(*files, path, attributes).GetId(), ENOENT);
}

TEST_F(RootsTest, AnUnrestrictedUserHasTheSystemsPaths) {
  // No root was added before Begin, which leaves the user unrestricted.
  Begin();
  ASSERT_TRUE(files->IsUnrestricted());
  std::filesystem::create_directory(folder / "a");
  std::filesystem::create_directory_symlink("a", folder / "link");

  VString path = (folder / "link/").c_str();
  SSH2::SftpAttrib attributes(6);
  // Replaces the path by the folder to which the link leads, and fills in that folder's
  // attributes.
  EXPECT_TRUE(file_calls::ResolveSystemDirectory(*files, path, attributes));
  EXPECT_EQ(path.c_str(), folder / "a");
  EXPECT_EQ(attributes.type, SSH2::SftpFileType::Directory);

  files->GetVolumeInformation(path, [&](const Status& status, auto volumes) {
    ASSERT_TRUE(status);
    EXPECT_TRUE(IsPathWithin(path, VString(volumes->at(0).directory)));
    EXPECT_GT(volumes->at(0).maxNameLength, 0u);
  });

  std::filesystem::create_directories(folder / "b/c");
  std::filesystem::create_directory_symlink("b/c", folder / "deep");
  // «deep» leads to b/c, so the new file belongs in «b», beside «c», and not next to the link.
  EXPECT_EQ(Write((folder / "deep/../new").c_str(), open_flag::kCreateNew), 0u);
  EXPECT_EQ(ReadTestFile(folder / "b/new"), "new");

  // Opening follows the dangling link and creates the file that it names.
  std::filesystem::create_symlink(folder / "made", folder / "dangling");
  EXPECT_EQ(Write((folder / "dangling").c_str(), open_flag::kOpenOrCreate), 0u);
  EXPECT_EQ(ReadTestFile(folder / "made"), "new");
}

// With root prefixes, «/a» begins at the root of the base: «/docs/sub» gives «/docs/a», and the
// base «/» has no root and fails. «..» stops at that root as well. In kFirst a prefix counts at
// the start alone, where a leading «./» is ignored. In kNetwork host and share take the root's
// place.
TEST(PathSyntaxTest, KnowsRootsWithColonsAndNetworkPaths) {
  constexpr ClientSyntax kRoots{.hasRootPrefixes = true};
  constexpr ClientSyntax kFirst{.hasRootPrefixes = true, .hasRootsFirstOnly = true};
  constexpr ClientSyntax kNetwork{.hasRootPrefixes = true, .hasNetworkPaths = true};
  const struct {
    ClientSyntax syntax;
    const char *path, *base, *absolute;  // null for a syntax error
  } cases[] = {
      {kRoots, "other:/a/../../b/", "/docs/sub", "/other/b/"},
      {kRoots, "a/other:/b", "/docs/sub", "/other/b"},
      {kFirst, "a/other:/b", "/docs/sub", "/docs/sub/a/other:/b"},
      {kFirst, "./other:/b:", "/docs/sub", "/other/b:"},
      {kRoots, "/a", "/docs/sub", "/docs/a"},
      {kRoots, "../../../a", "/docs/sub", "/docs/a"},
      {kRoots, "", "/docs/sub", "/docs/sub"},
      {kRoots, "/a", "/", nullptr},
      {kRoots, "..:/a", "/docs", nullptr},
      {kNetwork, "//host//share/./a", "/docs", "//host/share/a"},
      {kNetwork, "../a", "//host/share", "//host/a"},
      {kNetwork, "/a", "//host/share", nullptr},
      {kNetwork, "//host/..", "/docs", nullptr},
      {{}, "//host/docs:/a", "/docs", "/host/docs:/a"},
  };
  for (const auto& [syntax, written, base, absolute] : cases) {
    VString path = written;
    const Status status = syntax.MakeAbsolute(path, base);
    EXPECT_EQ(status.GetId(), absolute ? 0 : msg::PathSyntaxIncorrect) << written;
    // EXPECT_STREQ takes two null pointers as equal, so a failure matches the null in the table.
    EXPECT_STREQ(status ? path.c_str() : nullptr, absolute) << written;
  }
  // None of these begins with a name, a colon and a slash, and there is no base that could
  // complete them.
  for (VString path : {"a/b:/c", "docs:", "/x"}) {
    EXPECT_EQ(kRoots.FromClientSyntax(path).GetId(), ENAMETOOLONG) << path.c_str();
  }
}

TEST_F(RootsTest, ServesOtherNotationsOfRoots) {
  AddRoot("docs");
  AddRoot("other");
  Begin();
  files->SetClientSyntax({.hasRootPrefixes = true});
  EXPECT_EQ(Write("other:/a", open_flag::kCreateNew), 0u);
  EXPECT_EQ(Run([&](auto done) { files->CreateLink("other:/link", "a", true, done); }), 0u);
  // The answer comes in the client's notation, with the link resolved.
  files->FindCanonicalPath(
      "other:/link", [](const Status&, auto found) { EXPECT_EQ(found.value().path, "other:/a"); });
  EXPECT_TRUE(files->SetDefaultDirectory("/other", /*isVirtual=*/true));
  VString path;
  EXPECT_TRUE(files->GetDefaultDirectory(path));
  EXPECT_EQ(path, "other:/");
  // The default directory lies in «other», so «/a» now means «other:/a», the file created above.
  EXPECT_EQ(Run([&](auto done) { files->Stat("/a", 0, done); }), 0u);
  EXPECT_EQ(Run([&](auto done) { files->Stat("/A", 0, done); }), ENOENT);
}

TEST_F(RootsTest, NetworkPathsNeedTheirDuplicateSeparator) {
  AddRoot("docs");
  Begin();
  files->SetClientSyntax({.hasNetworkPaths = true});
  // If duplicates are removed, «//docs» becomes «/docs» and is found. Otherwise it's a network
  // path, and doesn't lead to the root.
  for (const bool isRemoved : {true, false}) {
    session->config->RemoveDuplicatePathSeparators.SetValue(isRemoved);
    EXPECT_EQ(Run([&](auto done) { files->Stat("//docs", 0, done); }), isRemoved ? 0 : ENOENT);
  }
}

TEST_F(RootsTest, ResolvesInTheUsersIdentity) {
  AddRoot("docs");
  Begin();
  WriteTestFile(folder / "docs/file", "text");
  std::filesystem::permissions(folder / "docs", std::filesystem::perms::owner_all);
  VirtualFileSystem::RealPath at;
  EXPECT_TRUE(files->VirtualToRealPath("file", at));
  // The folder now has mode 0700 and another owner than this uid. The session has already begun,
  // so the identity must be looked up afresh for the call. An account that has vanished is refused
  // too, and doesn't fall back to the server's own rights.
  listedUser->uid = 54321;
  for (const bool exists : {true, false}) {
    listedUser->exists = exists;
    EXPECT_EQ(files->VirtualToRealPath("file", at).GetId(), EACCES);
  }
  EXPECT_EQ(Run([&](auto done) { files->DeleteFile("file", done); }), EACCES);
}
