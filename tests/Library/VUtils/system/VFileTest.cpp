/*
 * Exercises files on disk in a temporary folder: opening, appending, locking, reading lines,
 * setting times and copying. Open reports failure by its result and leaves the cause in
 * VGetLastError, which has to be read before another call changes it. Sharing is tested against a
 * second process, line reading against a pipe as well, and copying against a size limit that stops
 * it halfway.
 */
#include "Library/VUtils/system/VFile.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "tests/support/FileSizeLimit.h"
#include "tests/support/TemporaryFolder.h"

// Turns the folder's native names into the wide ones that LoadContents, SaveAs and CreateTempFile
// take.
static std::wstring Wide(const std::string& native) {
  return VFileNameFromNative(native).c_str();
}

TEST(VFile, DispositionsAndLastErrors) {
  const struct {
    FileDisposition disposition;
    bool exists;
    FileShare share;
    int error;  // after a success 0, or EEXIST with OpenAlways
    const char* contents;
  } cases[] = {
      {FileDisposition::CreateNew, true, FileShare::ReadWrite, EEXIST, "old"},
      {FileDisposition::CreateNew, false, FileShare::ReadWrite, 0, ""},
      {FileDisposition::CreateAlways, true, FileShare::ReadWrite, 0, ""},
      {FileDisposition::CreateAlways, true, FileShare::Nothing, 0, ""},
      {FileDisposition::OpenExisting, true, FileShare::Read, 0, "old"},
      {FileDisposition::OpenExisting, false, FileShare::ReadWrite, ENOENT, ""},
      {FileDisposition::OpenAlways, true, FileShare::Nothing, EEXIST, "old"},
      {FileDisposition::OpenAlways, false, FileShare::ReadWrite, 0, ""},
      {FileDisposition::TruncateExisting, true, FileShare::ReadWrite, 0, ""},
      {FileDisposition::TruncateExisting, false, FileShare::ReadWrite, ENOENT, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const TemporaryFolder folder;
    const std::string path = folder / "file";
    if (c.exists) WriteTestFile(path, "old");
    VFile file;
    file.SetShareMode(c.share);
    // OpenAlways succeeds on an existing file too, and EEXIST then only tells that the file was
    // there before.
    const bool opens = c.error == 0 || c.disposition == FileDisposition::OpenAlways;
    EXPECT_EQ(file.Open(path.c_str(), kGenericRead | kGenericWrite, c.disposition), opens);
    EXPECT_EQ(VGetLastError(), c.error);
    EXPECT_EQ(file.IsOpen(), opens);
    // Where the file is missing, the expected text is empty as well.
    EXPECT_EQ(ReadTestFile(path), c.contents);
    if (opens) {
      // Programs started by exec must not inherit the descriptor.
      EXPECT_TRUE(fcntl(file.GetDescriptor(), F_GETFD) & FD_CLOEXEC);
    }
  }
}

TEST(VFile, AppendedDataGoesToTheEnd) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  WriteTestFile(path, "old");
  VFile file;
  ASSERT_TRUE(file.Open(path.c_str(), kAppendData, FileDisposition::OpenExisting));
  // Would put the text at the start, giving "new", if kAppendData did not send each write to the
  // end.
  file.Seek(0, SEEK_SET);
  EXPECT_TRUE(file.WriteAll("new", 3));
  EXPECT_EQ(ReadTestFile(path), "oldnew");
}

TEST(VFile, LocksHoldOffOtherProcesses) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  WriteTestFile(path, "kept");
  // held tells the parent that the child has the file open; release lets the child go on to close
  // it.
  int held[2], release[2];
  ASSERT_EQ(pipe(held) | pipe(release), 0);
  const pid_t holder = fork();
  if (holder == 0) {
    VFile file;
    file.SetShareMode(FileShare::Nothing);
    // 1 if the file was opened, which the parent receives as isHeld.
    char byte = file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting);
    if (write(held[1], &byte, 1) != 1 || read(release[0], &byte, 1) != 1) _exit(1);
    usleep(50'000);  // so that the parent has to wait
    file.Close();
    _exit(0);
  }
  char isHeld = 0;
  ASSERT_EQ(read(held[0], &isHeld, 1), 1);
  ASSERT_TRUE(isHeld);

  VFile file;
  for (const FileShare share : {FileShare::Nothing, FileShare::Read}) {
    file.SetShareMode(share);
    // CreateAlways would empty the file, so it has to find the conflict before it cuts anything;
    // the text is checked after the loop.
    EXPECT_FALSE(
        file.Open(path.c_str(), kGenericRead | kGenericWrite, FileDisposition::CreateAlways));
    EXPECT_EQ(VGetLastError(), static_cast<int>(msg::FileInUse));
  }
  EXPECT_EQ(ReadTestFile(path), "kept");

  EXPECT_EQ(write(release[1], "", 1), 1);
  // From here Open waits for the holder to close instead of failing with FileInUse.
  file.SetLockWait(true);
  EXPECT_TRUE(file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting));
  int status = 0;
  EXPECT_EQ(waitpid(holder, &status, 0), holder);
  EXPECT_EQ(status, 0);
  for (const int descriptor : {held[0], held[1], release[0], release[1]}) close(descriptor);
}

TEST(VFile, TempFilesTakeTheFirstFreeName) {
  const TemporaryFolder folder;
  WriteTestFile(folder / "x1", "");
  const std::wstring directory = Wide(folder / "");  // ends in "/"
  VFile file;
  VUnicodeString path;
  // With 0 the search starts at 1, which is taken; a number other than 0 is used as it is, in
  // hexadecimal, without trying the next.
  EXPECT_TRUE(file.CreateTempFile(directory.c_str(), L"x", 0, &path));
  EXPECT_EQ(path, (directory + L"x2").c_str());
  EXPECT_TRUE(file.CreateTempFile(directory.c_str(), L"x", 255, &path));
  EXPECT_EQ(path, (directory + L"xFF").c_str());
  EXPECT_FALSE(file.CreateTempFile(directory.c_str(), L"x", 255, &path));
  EXPECT_EQ(VGetLastError(), EEXIST);
}

TEST(VFile, ReadsLinesFromFilesAndPipes) {
  const TemporaryFolder folder;
  const std::string path = folder / "file", longLine(1500, 'l');
  const std::string text = "ab\r\n" + longLine + "\n\ncd";
  WriteTestFile(path, text);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  ASSERT_EQ(write(ends[1], text.data(), text.size()), static_cast<ssize_t>(text.size()));
  // Without this the reader would wait for more data after cd instead of seeing the end.
  close(ends[1]);

  VFile file, piped;
  ASSERT_TRUE(file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting));
  piped.AttachDescriptor(ends[0]);
  for (VFile* source : {&file, &piped}) {
    VString line;
    // CR LF and LF are both cut off, an empty line counts, and so does a last line without an end.
    for (const std::string& expected : {std::string("ab"), longLine, std::string(), {"cd"}}) {
      EXPECT_TRUE(source->ReadLine(line));
      EXPECT_EQ(line, expected.c_str());
    }
    EXPECT_FALSE(source->ReadLine(line));
    EXPECT_EQ(VGetLastError(), static_cast<int>(msg::EndOfFile));
  }
}

TEST(VFile, SetTimesKeepsWhatIsNotGiven) {
  const TemporaryFolder folder;
  VFile file;
  ASSERT_TRUE(file.Open((folder / "file").c_str(), kGenericWrite, FileDisposition::CreateNew));
  const VFileTime early = VTimeToFileTime(-86400), late = VTimeToFileTime(1'000'000);
  EXPECT_TRUE(file.SetTimes(&early, &late));
  // The first time is the access time and null leaves it alone, so afterwards both are early, a
  // day before 1970.
  EXPECT_TRUE(file.SetTimes(nullptr, &early));
  struct stat status;
  ASSERT_TRUE(file.GetStatus(&status));
  EXPECT_EQ(status.st_atime, -86400);
  EXPECT_EQ(status.st_mtime, -86400);
  file.Close();
  EXPECT_TRUE(file.SetTimes(&late, &late));
  EXPECT_EQ(VFileStatus((folder / "file").c_str()).GetLastWriteTime(), late);
}

TEST(VFile, SavesWhatWasLoadedThoughTheFileGrew) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  WriteTestFile(path, "loaded");
  VFile file;
  ASSERT_TRUE(file.LoadContents(Wide(path).c_str()));
  WriteTestFile(path, "loaded and grown");
  // Writes the 6 bytes held in memory and not the longer file now on disk.
  EXPECT_TRUE(file.SaveAs(Wide(folder / "copy").c_str(), false));
  EXPECT_EQ(ReadTestFile(folder / "copy"), "loaded");
}

TEST(VFile, CutCopiesFailAndLeaveNothingBehind) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  WriteTestFile(path, std::string(10'000, 'x'));
  VFile loaded, streamed;
  ASSERT_TRUE(loaded.LoadContents(Wide(path).c_str()));
  ASSERT_TRUE(streamed.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting));
  // Set only after the 10,000 bytes are written, as it would cut the source too.
  const FileSizeLimit limit(5'000);
  for (VFile* source : {&loaded, &streamed}) {
    EXPECT_FALSE(source->SaveAs(Wide(folder / "copy").c_str(), true));
    EXPECT_EQ(VGetLastError(), EFBIG);
    EXPECT_FALSE(std::filesystem::exists(folder / "copy"));
  }
}
