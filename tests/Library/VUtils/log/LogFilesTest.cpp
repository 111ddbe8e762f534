/*
 * Runs the plain and the W3C file destinations against real files in a temporary folder, under a
 * clock that the tests set by hand. Moving the clock decides which day's file the next event goes
 * to, and the files are then read back, whole or without their header. What a destination cannot
 * write it reports to the recording fallback, whose texts show how often it complained. Several
 * tests take away the folder, the disk space or the file itself, and check which events are held
 * back, written later or lost.
 */
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <functional>

#include "Library/VUtils/log/VFileDestination.h"
#include "Library/VUtils/log/VW3CFileDestination.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/support/FileSizeLimit.h"

// The UTF-8 byte order mark, with which each log file begins.
static const std::string kMark = "\xEF\xBB\xBF";

static std::wstring Wide(const std::string& text) {
  return VLocaleToUnicode(text);
}

// What follows the mark and the header.
static std::string ReadRecords(const std::string& path) {
  const std::string contents = ReadTestFile(path);
  EXPECT_TRUE(contents.starts_with(kMark)) << path;
  // Takes the last header, and starts after the line feed that ends its line. A plain file has no
  // such line, so its records start right after the three bytes of the mark.
  const size_t header = contents.rfind("\n#Fields:");
  const size_t start = header == contents.npos ? kMark.size() : contents.find('\n', header + 1) + 1;
  return contents.substr(start);
}

class LogFiles : public LogTest {
 protected:
  std::string Path(const std::string& name) const { return folder_ / name; }

  template <class Destination>
  static void AddTopics(Destination& destination) {
    // Events of a topic that is not added here, such as kDebug, are not written.
    destination.AddTopic(topic::kError, L"err ");
    destination.AddTopic(topic::kInformation, L"info");
  }

  // The last second of a day and of a month, so that a small step of the clock changes both.
  TestClock clock_{VTime(2024, 1, 31, 23, 59, 59)};
};

// Logs when it hears of a new file, as a server logs its version.
class Owner : public VUnknown<ILogFileDestinationSink> {
 public:
  // Calls back into the destination while that is still busy with its new file. The line must come
  // after the header and before the event that led to the new file.
  void OnLogFileCreated() override { destination->LogEvent(Event(topic::kInformation, L"began")); }
  VReportMessageDestination* destination = nullptr;
};

TEST_F(LogFiles, W3CFileOfEachDay) {
  Owner owner;
  VW3CFileDestination file(fallback_.Get(), L"Tervox", &owner, L"ssh-");
  // The destination needs its owner when it is built, so the way back can be set only afterwards.
  // It has to be there before SetLogFolder, which may already begin a file.
  owner.destination = &file;
  AddTopics(file);
  ASSERT_TRUE(file.SetLogFolder(Wide(folder_.GetPath()).c_str()));
  file.LogEvent(Event(topic::kError, L"one"));
  file.LogEvent(Event(topic::kDebug, L"not listed"));

  // The leading space lets this one string follow the time of either day.
  const std::string began = PlainRecord(" Tervox info", "began");
  EXPECT_EQ(ReadTestFile(Path("ssh-20240131.log")),
            kMark +
                "#Version: 1.0\n"
                "#Date: 2024-01-31 23:59:59\n"
                "#Fields: date time x-source x-topic x-session c-ip c-port cs-username cs-method"
                " uri-stem sc-status cs-bytes sc-bytes bytes s-ip s-port x-message\n"
                "2024-01-31 23:59:59" +
                began + PlainRecord("2024-01-31 23:59:59 Tervox err", "one"));

  // The next line comes on the 31st of another month.
  clock_.Set(VTime(2024, 3, 31, 0, 0, 0));
  // The day of the month is 31 as before, so a comparison of that number alone would go on in the
  // January file.
  file.LogEvent(Event(topic::kError, L"two"));
  EXPECT_EQ(ReadRecords(Path("ssh-20240331.log")),
            "2024-03-31 00:00:00" + began + PlainRecord("2024-03-31 00:00:00 Tervox err", "two"));
  // Users in the folder's default access list can read the new day's file, too.
  EXPECT_EQ(std::filesystem::status(Path("ssh-20240331.log")).permissions(),
            std::filesystem::perms(0640));
}

TEST_F(LogFiles, OldFilesAreDeleted) {
  // These names stay through the first clean-up: two are recent enough, and the others are not
  // exactly a valid date with ".log". A file with another prefix belongs to another log, even if
  // its date is old.
  const char* const kept[] = {"20240129.log", "20240130.log", "20240101.log.gz", "ssh-20240101.log",
                              "notes.log",    "2024x101.log", "00000000.log"};
  for (const char* name : kept) WriteTestFile(Path(name), "");
  WriteTestFile(Path("20240127.log"), "");
  WriteTestFile(Path("20240128.log"), "");
  VFileDestination file(fallback_.Get(), nullptr);
  AddTopics(file);
  file.SetLogFolder(Wide(folder_.GetPath()).c_str());

  // A negative number switches the deletion off.
  file.SetDaysToKeep(-1);
  EXPECT_TRUE(std::filesystem::exists(Path("20240127.log")));
  // Three days count today: on 31 January the files of the 29th, 30th and 31st stay, and those of
  // the 27th and 28th go.
  file.SetDaysToKeep(3);
  EXPECT_FALSE(std::filesystem::exists(Path("20240127.log")));
  EXPECT_FALSE(std::filesystem::exists(Path("20240128.log")));
  for (const char* name : kept) EXPECT_TRUE(std::filesystem::exists(Path(name))) << name;

  // With the new day's file the window moves on by one, to 30 January, 31 January and 1 February,
  // without another call of SetDaysToKeep.
  clock_.Set(VTime(2024, 2, 1, 0, 0, 1));
  file.LogEvent(Event(topic::kError, L"next day"));
  EXPECT_FALSE(std::filesystem::exists(Path("20240129.log")));
  EXPECT_TRUE(std::filesystem::exists(Path("20240130.log")));

  // The clock is a year ahead each time that the machine starts, until it is put right.
  clock_.Set(VTime(2025, 2, 1, 0, 0, 2));
  file.LogEvent(Event(topic::kError, L"next year"));
  // The results are those of keeping the newest three daily files, whatever the gap between them.
  // Here these are 20240131, 20240201 and 20250201; a count of calendar days would delete the two
  // of 2024. On the next day 20250202 joins them and 20240131 goes.
  file.SetDaysToKeep(3);
  EXPECT_TRUE(std::filesystem::exists(Path("20240131.log")));
  EXPECT_TRUE(std::filesystem::exists(Path("20240201.log")));
  clock_.Set(VTime(2025, 2, 2, 0, 0, 0));
  file.LogEvent(Event(topic::kError, L"again"));
  EXPECT_FALSE(std::filesystem::exists(Path("20240131.log")));
  EXPECT_TRUE(std::filesystem::exists(Path("20240201.log")));
}

TEST_F(LogFiles, PlainLines) {
  const std::string path = Path("import.log");
  WriteTestFile(path, "");
  VFileDestination file(fallback_.Get(), nullptr);
  AddTopics(file);
  ASSERT_TRUE(file.OpenFile(Wide(path).c_str()));
  VReportMessageParams message(msg::LogPathTooLong);
  message.SetTopic(topic::kError);
  // A name that a client has sent, which would forge a line and colour the terminal.
  file.ReportMessage(message.With("x\x1B[31m\r\n2024-01-31 23:59:59,info,forged"));
  // The same message, now wrapped in an event, must give the same record as it did through
  // ReportMessage.
  VLogEvent event(topic::kError);
  event.SetReportMessage(message);
  file.LogEvent(event);
  // Line feeds in the program's own text are kept, but the next line is indented by a tab so that
  // it cannot pass for a record. The one at the end adds no empty line.
  file.LogEvent(Event(topic::kInformation, L"lines\nof our own\n"));
  // Halves of surrogate pairs have no UTF-8 form, so each becomes U+FFFD, the bytes EF BF BD.
  file.LogEvent(Event(topic::kInformation, L"\xDCE9 and \xD800 are no characters"));
  // In an inserted text the escape character turns into a dot, and the line break into a backslash
  // and an "n", so the record stays on one line.
  const std::string record =
      "2024-01-31 23:59:59,err ,Log file path 'x.[31m.\\n2024-01-31 23:59:59,info,forged' too "
      "long.\n";
  EXPECT_EQ(ReadRecords(path),
            record + record +
                "2024-01-31 23:59:59,info,lines\n\tof our own\n"
                "2024-01-31 23:59:59,info,\xEF\xBF\xBD and \xEF\xBF\xBD are no characters\n");

  // Records of a daily file carry the time alone, as the date is in its name. A file opened by its
  // own path has the date in each record.
  ASSERT_TRUE(file.SetLogFolder(Wide(folder_.GetPath()).c_str()));
  file.LogEvent(Event(topic::kInformation, L"daily"));
  EXPECT_EQ(ReadRecords(Path("20240131.log")), "23:59:59,info,daily\n");
}

// logrotate may compress the moved file at once, and then deletes it.
TEST_F(LogFiles, MovedFileIsBegunAnew) {
  VFileDestination file(fallback_.Get(), nullptr);
  AddTopics(file);
  ASSERT_TRUE(file.SetLogFolder(Wide(folder_.GetPath()).c_str()));
  file.LogEvent(Event(topic::kError, L"one"));
  // The destination still has the deleted file open, where "two" would vanish. It has to notice
  // that the path is gone and create the file again.
  std::filesystem::remove(Path("20240131.log"));
  clock_.Set(VTime(2024, 1, 31, 12, 0, 1));
  file.LogEvent(Event(topic::kError, L"two"));
  std::filesystem::rename(Path("20240131.log"), Path("moved"));
  // An empty file now stands at the old path, as logrotate can create one. It is a different file
  // from the open one, so "three" goes here, after a new mark.
  WriteTestFile(Path("20240131.log"), "");
  clock_.Set(VTime(2024, 1, 31, 12, 0, 2));
  file.LogEvent(Event(topic::kError, L"three"));
  EXPECT_EQ(ReadRecords(Path("moved")), "12:00:01,err ,two\n");
  EXPECT_EQ(ReadRecords(Path("20240131.log")), "12:00:02,err ,three\n");
}

TEST_F(LogFiles, UsersGoOnInTheFileThatIsOpen) {
  VFileDestination file(fallback_.Get(), nullptr);
  AddTopics(file);
  ASSERT_TRUE(file.SetLogFolder(Wide(folder_.GetPath()).c_str()));
  file.LogEvent(Event(topic::kError, L"daemon"));
  std::filesystem::rename(Path("20240131.log"), Path("moved"));
  clock_.Set(VTime(2024, 1, 31, 12, 0, 0));
  // Needs a test run as root. The real user ID stays 0, which is what allows the way back two
  // lines on. Under the other ID the destination must keep to its open file although the path is
  // gone, and report nothing.
  ASSERT_EQ(seteuid(65534), 0);
  file.LogEvent(Event(topic::kError, L"user"));
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_EQ(ReadRecords(Path("moved")), "23:59:59,err ,daemon\n12:00:00,err ,user\n");
  EXPECT_EQ(fallback_->texts, std::vector<std::string>());
}

TEST_F(LogFiles, MissingFolder) {
  VFileDestination file(fallback_.Get(), nullptr);
  AddTopics(file);
  EXPECT_FALSE(file.SetLogFolder(Wide(Path("later")).c_str()));
  EXPECT_EQ(VGetLastError(), ENOENT);
  std::string expected;
  for (int i = 1; i <= 151; ++i) {
    if (i == 151) std::filesystem::create_directory(Path("later"));
    const std::string text = "line " + std::to_string(i);
    file.LogEvent(Event(topic::kError, Wide(text).c_str()));
    if (i > 50) expected += "23:59:59,err ," + text + "\n";
  }
  EXPECT_EQ(ReadRecords(Path("later/20240131.log")), expected);
  // The failure is reported once and not for each of the 150 events; the loss is reported when the
  // file opens.
  EXPECT_EQ(fallback_->texts,
            (std::vector<std::string>{
                "0 Unable to create log file '" + Path("later/20240131.log") +
                    "' due to error 'No such file or directory'.\n",
                "2 50 messages were lost while the log file could not be opened.\n"}));
  // The file destination has added the topics of its reports to the fallback.
  EXPECT_STREQ(fallback_->GetTopicName(topic::kError), L"Severe");
  EXPECT_STREQ(fallback_->GetTopicName(topic::kInformation), L"Informational");
}

TEST_F(LogFiles, LinksInTheFolderLeadNowhere) {
  WriteTestFile(Path("other"), "");
  // The link has the name of today's file and leads to a file that exists, so following it would
  // work and "line" would end up there.
  std::filesystem::create_symlink("other", Path("20240131.log"));
  VFileDestination file(fallback_.Get(), nullptr);
  AddTopics(file);
  EXPECT_FALSE(file.SetLogFolder(Wide(Path("")).c_str()));
  file.LogEvent(Event(topic::kError, L"line"));
  EXPECT_EQ(ReadTestFile(Path("other")), "");
}

TEST_F(LogFiles, FullDisk) {
  VW3CFileDestination file(fallback_.Get(), L"Tervox", nullptr);
  AddTopics(file);
  const std::string path = Path("20240131.log");
  std::string expected;
  const auto log = [&](const std::string& text) {
    file.LogEvent(Event(topic::kError, Wide(text).c_str()));
    // Lines logged while the disk is full are expected as well, because they are held and written
    // once there is room.
    expected += PlainRecord("2024-01-31 23:59:59 Tervox err", text);
  };
  {
    // Not even the header has room.
    const FileSizeLimit full(100);
    EXPECT_TRUE(file.SetLogFolder(Wide(folder_.GetPath()).c_str()));  // the daemon starts
    log("one");
    // The part of the header that did fit must be taken back. Otherwise the file would not look
    // empty, and the next attempt would not give it a whole header.
    EXPECT_EQ(std::filesystem::file_size(path), 0u);
  }
  log("two");
  EXPECT_EQ(ReadRecords(path), expected);
  {
    // Only half of the next line has room.
    const std::string before = ReadTestFile(path);
    // A record is longer than 30 bytes, so its write is cut short. The torn part has to go again,
    // or the held lines would later follow half a record.
    const FileSizeLimit full(before.size() + 30);
    log("three");
    log("four");
    EXPECT_EQ(ReadTestFile(path), before);
  }
  log("five");
  EXPECT_EQ(ReadRecords(path), expected);
  const std::string report =
      "0 Unable to open log file '" + path + "' due to error 'File too large'.\n";
  // One report for each of the two spells without room, though the second one holds back two
  // lines.
  EXPECT_EQ(fallback_->texts, (std::vector<std::string>{report, report}));
}

// Session processes write to the file of their parent, and all begin the file of a new day.
TEST_F(LogFiles, ForkedProcesses) {
  VW3CFileDestination file(fallback_.Get(), L"Tervox", nullptr);
  AddTopics(file);
  file.SetLogFolder(Wide(Path("later")).c_str());
  // The folder does not exist yet, so this event is held in memory, and each fork copies it into
  // the child.
  file.LogEvent(Event(topic::kError, L"parent"));
  std::filesystem::create_directory(Path("later"));
  constexpr int kProcesses = 16;
  for (int i = 0; i < kProcesses; ++i) {
    if (fork() != 0) continue;
    // Drops the inherited event, which is the parent's to write. Without this "parent" would
    // appear up to 17 times more than once.
    file.ResetAfterFork();
    for (int line = 0; line < 10; ++line) file.LogEvent(Event(topic::kError, L"child"));
    // Leaves without running destructors, as the child's copy of the temporary folder must not be
    // cleaned up while others still use it.
    _exit(0);
  }
  for (int i = 0; i < kProcesses; ++i) wait(nullptr);
  file.LogEvent(Event(topic::kError, L"parent"));

  const std::string contents = ReadTestFile(Path("later/20240131.log"));
  const auto count = [&](const std::string& text) {
    int found = 0;
    // Moves on by one character and not by the length of the match, because the line feed that
    // ends one record is also the one that begins the next match.
    for (size_t at = 0; (at = contents.find(text, at)) != contents.npos; ++at) ++found;
    return found;
  };
  EXPECT_TRUE(contents.starts_with(kMark + "#Version"));
  EXPECT_EQ(count("#Version"), 1);
  // The line feed in front counts a record only at the beginning of a line, so records that ran
  // into each other would be missing from the 160.
  EXPECT_EQ(count("\n" + PlainRecord("2024-01-31 23:59:59 Tervox err", "child")), 10 * kProcesses);
  EXPECT_EQ(count("\"parent\"\n"), 2);
}
