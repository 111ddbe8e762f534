/*
 * Runs tables of paths through functions that split, join, relate and edit them, with roots, empty
 * parts and doubled slashes among the inputs.
 */
#include "Library/VUtils/system/Paths.h"

#include <gtest/gtest.h>

TEST(Paths, BothWaysToSplit) {
  const struct {
    const wchar_t *path, *directory, *name, *directoryWithSlash, *nameWithSlash;
  } cases[] = {
      {L"/usr/bin", L"/usr", L"bin", L"/usr", L"bin"},
      {L"/usr/bin/", L"/usr", L"bin", L"/usr/bin", L""},
      {L"/bin", L"/", L"bin", L"/", L"bin"},
      {L"bin", L"", L"bin", L"", L"bin"},
      {L"/", L"", L"", L"/", L""},
      {L"//", L"/", L"", L"/", L""},
      {L"", L"", L"", L"", L""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.path);
    VUnicodeString directory, name;
    // This split passes over a slash at the end, so /usr/bin/ gives /usr and bin; the other cuts
    // at the last slash and gives /usr/bin and an empty name.
    EXPECT_EQ(VSplitPath(c.path, name), c.directory);
    EXPECT_EQ(name, c.name);
    VSplitDirectoryAndName(c.path, directory, name);
    EXPECT_EQ(directory, c.directoryWithSlash);
    EXPECT_EQ(name, c.nameWithSlash);
  }
}

TEST(Paths, Combine) {
  // One slash is dropped where both sides bring one, and one is added where neither does, even
  // beside an empty part.
  const char* cases[][3] = {{"/usr/", "/bin", "/usr/bin"},
                            {"/usr", "bin", "/usr/bin"},
                            {"/usr/", "bin", "/usr/bin"},
                            {"a//", "/b", "a//b"},
                            {"", "b", "/b"},
                            {"a", "", "a/"}};
  for (const auto& [directory, name, path] : cases) EXPECT_EQ(VCombinePath(directory, name), path);
}

TEST(Paths, Relative) {
  const struct {
    const char *base, *target;
    bool caseSensitive;
    const char* relative;  // null: not within
  } cases[] = {
      {"/a/b", "/a/b/c/d", true, "c/d"},
      {"/a/b/", "/a//b", true, ""},
      {"/a/b", "/a\\b\\c", true, "c"},
      {"/a/b", "\\a\\b\\c", true, nullptr},
      {"/a/B", "/a/b/c", false, "c"},
      {"/a/B", "/a/b/c", true, nullptr},
      {"/a/b/c", "/a/b", true, nullptr},
      {"/a/b", "/a/bc", true, nullptr},
      {"", "x", true, "x"},
      {"/a", "", true, nullptr},
  };
  // A match has to end at a separator, so /a/bc is not within /a/b. Doubled slashes and
  // backslashes separate too, but not a backslash at the start.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.target);
    VString out;
    EXPECT_EQ(VMakeRelativePath(out, c.base, c.target, c.caseSensitive), c.relative != nullptr);
    EXPECT_EQ(out, c.relative ? c.relative : "");
  }
}

TEST(Paths, ExtensionsAndReplacedCharacters) {
  // The last dot of the whole text counts, even one in a directory name.
  EXPECT_EQ(VGetExtension("/dir.d/file", false), "d/file");
  EXPECT_EQ(VGetExtension("archive.tar.gz", true), ".gz");
  EXPECT_EQ(VGetExtension("file", true), "");
  EXPECT_EQ(VReplaceCharacters(L"a/b:c"), L"a_b:c");
  EXPECT_EQ(VReplaceCharacters(L"a/b:c", L":/"), L"a_b_c");
}
