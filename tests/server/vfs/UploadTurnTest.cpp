/*
 * Checks which of several uploads, downloads and deletions of one file may go on. An UploadTurn
 * enters for a file with a claim, asks before it writes, reads, empties or deletes, and gives up
 * its place when it is destroyed. The turns meet in one table, opened once for the suite, which
 * forked children use as well. Offsets are only announced to the table, so many tests need no real
 * file. Where order between processes matters, a pipe tells the parent how far the child has come.
 */
#include "server/vfs/UploadTurn.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <thread>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/VFile.h"
#include "server/vfs/VfsMessages.h"
#include "tests/support/ChildProcess.h"
#include "tests/support/TemporaryFolder.h"

class UploadTurnTest : public testing::Test {
 protected:
  using Claim = UploadTurn::Claim;

  static void SetUpTestSuite() {
    const TemporaryFolder folder;
    int error;
    ASSERT_TRUE(UploadTurn::OpenTable(&error, (folder / "turns").c_str()));
  }

  // Announces a write and ends it at once, without moving any bytes. EndWrite belongs only to a
  // write that was granted, so a refused one must not reach it.
  static bool Write(UploadTurn& turn, uint64_t offset, uint64_t size) {
    const Status status = turn.BeginWrite(offset, size);
    if (status) turn.EndWrite();
    return status.Succeeded();
  }

  // A device and an inode number, made up for tests that need no file on disk.
  const UploadTurn::File file = {1, 2};
};

// Its session was still busy with a log-in when a later one came, and perhaps was done.
TEST_F(UploadTurnTest, AnUploadThatWasAskedForEarlierIsNotTheLaterOne) {
  const auto before = std::chrono::steady_clock::now() - std::chrono::seconds(1);
  std::optional<UploadTurn> later(std::in_place);
  ASSERT_TRUE(later->Enter(file, {.user = "ann", .isWhole = true}));
  // The turn is a temporary and gone at the end of the statement, so one attempt does not stand in
  // the way of the next.
  const auto enter = [&](const UploadTurn::File& which) {
    return UploadTurn().Enter(which, {.user = "ann", .isWhole = true, .asked = before}).GetId();
  };
  EXPECT_EQ(enter(file), msg::UploadReplaced);
  EXPECT_TRUE(Write(*later, 0, 10));
  later.reset();
  // The later upload is over, but its end is remembered, so the one asked for before it still
  // comes too late.
  EXPECT_EQ(enter(file), msg::UploadReplaced);
  EXPECT_EQ(enter({1, 3}), 0u);
  // The system gives a new file the number of one that is gone.
  EXPECT_TRUE(
      UploadTurn().Enter(file, {.user = "ann", .isWhole = true, .isNew = true, .asked = before}));
  // Without an early `asked` the same claim counts as a new upload, which the ended one does not
  // hold back.
  EXPECT_TRUE(UploadTurn().Enter(file, {.user = "ann", .isWhole = true}));
  // Where it isn't sure at first whether the user may write the file.
  const UploadTurn::Claim late = {.user = "ann", .empties = true, .asked = before};
  EXPECT_EQ(UploadTurn().Enter(file, late).GetId(), msg::UploadReplaced);
  // The later one lies in a new file, which has the name now.
  later.emplace();
  ASSERT_TRUE(later->Enter({1, 4}, {.user = "ann", .isWhole = true}));
  struct stat successor = {};
  successor.st_dev = 1;
  successor.st_ino = 5;
  // From here on the upload also counts for file 5, so an earlier request that finds the new file
  // under the name is refused too.
  later->NoteSuccessor(successor);
  EXPECT_EQ(enter({1, 5}), msg::UploadReplaced);
  // His client has tried again at once.
  EXPECT_EQ(UploadTurn().Enter(file, {.user = "ann", .isWhole = true, .hasHungUp = true}).GetId(),
            msg::UploadReplaced);
}

TEST_F(UploadTurnTest, LaterUploadHasTheFileFromItsFirstByteOn) {
  // Beginning at the first byte replaces the earlier upload even where no bytes meet: with pieces
  // at 20 and 0 the earlier one ends, with pieces at 20 and 10 both go on. Otherwise overlap
  // decides. After bytes 0 to 9, a later start at 5 replaces at once, while one at 10 does so only
  // when the earlier upload wants to write at 10 itself.
  const struct {
    const char* name;
    uint64_t earlier, later;             // where they begin; each writes 10 bytes
    bool isWhole;                        // the later one empties the file
    bool isReplaced, mayGoOn, mayEmpty;  // the earlier one
  } kCases[] = {
      {"emptied", 0, 0, true, true, false, false},
      {"emptied behind a piece", 20, 0, true, true, false, false},
      {"written from its start", 20, 0, false, true, false, false},
      {"resumed", 0, 10, false, false, false, false},
      {"resumed too early", 0, 5, false, true, false, false},
      {"next piece but one", 0, 20, false, false, true, false},
      {"piece before", 20, 10, false, false, true, true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    UploadTurn earlier, later;
    ASSERT_TRUE(earlier.Enter(file, {.user = "ann"}));
    EXPECT_TRUE(Write(earlier, test.earlier, 10));
    ASSERT_TRUE(later.Enter(file, {.user = "ann", .isWhole = test.isWhole}));
    EXPECT_TRUE(Write(later, test.later, 10));
    EXPECT_EQ(earlier.IsReplaced(), test.isReplaced);
    EXPECT_EQ(Write(earlier, test.earlier + 10, 10), test.mayGoOn);
    // The refused write is what marks a resumed upload as replaced, so this can differ from the
    // answer two lines above.
    EXPECT_EQ(earlier.IsReplaced(), !test.mayGoOn);
    EXPECT_EQ(earlier.ChangeWhole([] { return Status(); }).Succeeded(), test.mayEmpty);
    EXPECT_FALSE(earlier.BeginDeletion());
    EXPECT_TRUE(Write(later, test.later + 10, 10));
    EXPECT_FALSE(later.IsReplaced());
  }
}

TEST_F(UploadTurnTest, WhoeverCameLastHasTheFileThoughAnotherBeginsFirst) {
  const UploadTurn::File another = {1, 6};  // no upload of it has ended
  UploadTurn earlier, later;
  const auto before = std::chrono::steady_clock::now() - std::chrono::seconds(1);
  // The two claims differ in `asked` alone. The earlier one may even write first, but loses its
  // turn once the later one has written from the start.
  Claim claim{.user = "ann", .isWhole = true, .keepsContent = true, .asked = before};
  ASSERT_TRUE(earlier.Enter(another, claim));
  claim.asked = std::chrono::steady_clock::now();
  ASSERT_TRUE(later.Enter(another, claim));
  EXPECT_TRUE(Write(earlier, 0, 10));
  EXPECT_TRUE(Write(later, 0, 10));
  EXPECT_FALSE(Write(earlier, 10, 10));
}

TEST_F(UploadTurnTest, WhoLooksFirstHasNoTurnOnceAnotherHasWritten) {
  // What counts is whether the other one writes after the look. Bytes written before it don't
  // matter, whether their upload is still there or not, but a write since then takes the turn away
  // even if its upload has left again.
  const struct {
    const char* name;
    bool writesBefore, writesAfter, leaves;  // the look
    bool hasTurn;
  } kCases[] = {
      {"has it open", false, false, false, true},     {"had it open", false, false, true, true},
      {"is writing", true, false, false, true},       {"has finished", true, false, true, false},
      {"has begun since", false, true, false, false}, {"came and went", false, true, true, false},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    UploadTurn looking;
    std::optional<UploadTurn> other(std::in_place);
    ASSERT_TRUE(other->Enter(file, {.user = "ann"}));
    EXPECT_TRUE(!test.writesBefore || Write(*other, 10, 10));
    ASSERT_TRUE(looking.Enter(file, {.user = "ann", .isLooking = true}));
    EXPECT_TRUE(!test.writesAfter || Write(*other, 10, 10));
    if (test.leaves) other.reset();
    EXPECT_EQ(looking.ChangeWhole([] { return Status(); }).Succeeded(), test.hasTurn);
    // Only an upload that has written and is still there can be replaced by the look. One that
    // merely has the file open keeps its turn.
    EXPECT_EQ(other && other->IsReplaced(), !test.leaves && test.writesBefore);
  }
}

TEST_F(UploadTurnTest, WhoWritesHereAndThereTakesWhatHeComesTo) {
  UploadTurn stalled, editor, other, next;
  const Claim sharing{.user = "ann", .isShared = true};
  ASSERT_TRUE(stalled.Enter(file, {.user = "ann"}) && Write(stalled, 0, 10));
  ASSERT_TRUE(editor.Enter(file, sharing) && other.Enter(file, sharing));
  // Bytes 20 to 24 and 10 to 19 don't meet, so the editor and the upload go on side by side.
  EXPECT_TRUE(Write(editor, 20, 5) && Write(stalled, 10, 10));
  // The editor comes to bytes 5 to 9, which the stalled upload wrote, and so ends it. Those who
  // share may write over each other's bytes without ending anyone.
  EXPECT_TRUE(Write(editor, 5, 5) && Write(other, 0, 10) && Write(editor, 0, 5));
  EXPECT_FALSE(Write(stalled, 10, 1));

  ASSERT_TRUE(next.Enter(file, {.user = "ann"}) && Write(next, 8, 10));
  // Bytes 8 and 9 belong to the next upload now. The refusal concerns this write alone: the editor
  // may still write bytes 0 to 4 afterwards.
  EXPECT_FALSE(Write(editor, 5, 5));
  EXPECT_TRUE(Write(editor, 0, 5) && Write(next, 18, 10));
}

// The file has 20 bytes, and the upload writes 10 while it is read.
TEST_F(UploadTurnTest, NobodyDownloadsNothingForAFileThatIsJustBeingMade) {
  const TemporaryFolder folder;
  VFile made, read;
  ASSERT_TRUE(made.Open((folder / "file").c_str(), kWriteData, FileDisposition::CreateNew));
  ASSERT_TRUE(read.Open((folder / "file").c_str(), kReadData, FileDisposition::OpenExisting));
  // The reader normally comes before the upload has entered and sees an empty file. EnterOpen has
  // to wait for the upload to show up instead of letting an empty file be sent.
  std::thread reader([&] {
    const Claim claim{.user = "bob", .kind = UploadTurn::Kind::Download};
    EXPECT_EQ(UploadTurn().EnterOpen(read, claim, /*isNew=*/false).GetId(), msg::FileBeingUploaded);
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  UploadTurn upload;
  EXPECT_TRUE(upload.EnterOpen(made, {.user = "ann"}, /*isNew=*/true));
  // The upload must keep its turn until the reader has its answer.
  reader.join();
}

// Whoever may write it could hold up all who fetch the folder.
TEST_F(UploadTurnTest, NobodyHoldsUpDownloadsByChangingTheModeOfAnEmptyFile) {
  const TemporaryFolder folder;
  VFile file;
  ASSERT_TRUE(file.Open((folder / "file").c_str(), kReadData, FileDisposition::CreateNew));
  std::atomic<int> changes = 0;
  std::jthread changing([&](std::stop_token end) {
    // The changes go on for at least five seconds, and then end so that a download that waits for
    // them fails the test instead of hanging. Fewer than 1000 changes at the end show that
    // EnterOpen did not wait for quiet.
    for (; !end.stop_requested() && changes < 1000; ++changes) {
      fchmod(file.GetDescriptor(), 0600 + changes % 2);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  });
  const Claim claim{.user = "bob", .kind = UploadTurn::Kind::Download};
  EXPECT_TRUE(UploadTurn().EnterOpen(file, claim, /*isNew=*/false));
  EXPECT_LT(changes, 1000);
}

TEST_F(UploadTurnTest, ADownloadIsOfOneVersion) {
  using Kind = UploadTurn::Kind;
  constexpr int kFails = -1;
  // The download begins with a size of 20. An upload that writes bytes 0 to 9 spoils a read at 5
  // but not yet one at 10. If bytes are added from 20 on, a read at 15 gets the 5 bytes up to the
  // old size. With an editor or a log it gets all 10, as those make no claim to a whole version.
  const struct {
    const char* name;
    Claim upload;
    uint64_t from;
    bool isEmptied;
    int at5, at10, at15AfterTheEnd;  // how many of 10 bytes a download gets there
  } kCases[] = {
      {"written over", {.user = "ann"}, 0, false, kFails, 10, kFails},
      {"emptied", {.user = "ann"}, 0, true, kFails, kFails, kFails},
      {"resumed", {.user = "ann"}, 20, false, 10, 10, 5},
      {"appended", {.user = "ann", .kind = Kind::Appending}, 20, false, 10, 10, 5},
      {"edited", {.user = "ann", .isShared = true}, 0, false, 10, 10, 10},
      {"logged", {.user = "ann", .kind = Kind::Logging}, 20, false, 10, 10, 10},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    const Claim claim{.user = "bob", .kind = Kind::Download, .size = 20};
    UploadTurn download;
    std::optional<UploadTurn> upload(std::in_place);
    ASSERT_TRUE(upload->Enter(file, test.upload) && download.Enter(file, claim));
    const auto read = [&](uint64_t offset) {
      // CheckRead may lower the count, so the result is how many of the bytes belong to the
      // version being read.
      size_t count = 10;
      return download.CheckRead(offset, count) ? static_cast<int>(count) : kFails;
    };
    EXPECT_EQ(read(0), 10);
    EXPECT_TRUE(!test.isEmptied || upload->ChangeWhole([] { return Status(); }));
    size_t none = 0;  // the end of the file, at its beginning
    // Reading nothing looks like the end of the file. Once the file has been emptied this must be
    // an error, or the download would pass for complete.
    EXPECT_EQ(download.CheckRead(0, none).GetId(), test.isEmptied ? msg::FileBeingUploaded : 0);
    EXPECT_TRUE(Write(*upload, test.from, 10));
    EXPECT_EQ(read(5), test.at5);
    EXPECT_EQ(read(10), test.at10);
    const bool isWhole = test.at15AfterTheEnd != 10;
    // A new download is refused as long as an upload is making the file whole, but may join an
    // editor or a log.
    EXPECT_EQ(UploadTurn().Enter(file, claim).GetId(), isWhole ? msg::FileBeingUploaded : 0);
    if (isWhole) {  // another one takes over what there is of it, and has written nothing yet
      UploadTurn later;
      EXPECT_TRUE(later.Enter(file, {.user = "ann", .isWhole = true}));
      EXPECT_EQ(UploadTurn().Enter(file, claim).GetId(), msg::FileBeingUploaded);
    }
    upload.reset();
    EXPECT_EQ(read(15), test.at15AfterTheEnd);
    EXPECT_TRUE(UploadTurn().Enter(file, claim));
  }
}

TEST_F(UploadTurnTest, WritesGoOnWhileTheSizeChanges) {
  UploadTurn earlier, later;
  ASSERT_TRUE(earlier.Enter(file, {.user = "ann"}));
  // Changes of size can be nested, and each needs its own end. A write in between is neither
  // refused nor held up by them.
  ASSERT_TRUE(earlier.BeginChange() && earlier.BeginChange());
  EXPECT_TRUE(Write(earlier, 0, 10));
  earlier.EndChange();
  earlier.EndChange();
  ASSERT_TRUE(later.Enter(file, {.user = "ann"}) && Write(later, 10, 10));
  EXPECT_FALSE(earlier.IsReplaced());
  // Bytes 10 to 19 only touched those of the earlier upload. Bytes 5 to 9 overlap them, which
  // shows that the changes of size left its range as it was.
  EXPECT_TRUE(Write(later, 5, 5));
  EXPECT_TRUE(earlier.IsReplaced());
}

TEST_F(UploadTurnTest, NobodyEndsALog) {
  UploadTurn log, upload;
  ASSERT_TRUE(log.Enter(file, {.user = "ann", .kind = UploadTurn::Kind::Logging}));
  EXPECT_TRUE(Write(log, 0, 10));
  ASSERT_TRUE(upload.Enter(file, {.user = "ann", .isWhole = true}) && Write(upload, 0, 10));
  // An upload that empties the file and writes from its start would replace any ordinary one, yet
  // the log goes on.
  EXPECT_TRUE(Write(log, 10, 5));
  EXPECT_FALSE(Write(upload, 10, 10));  // it would be written over
  EXPECT_FALSE(log.IsReplaced());
}

TEST_F(UploadTurnTest, NothingIsDeletedThatAnotherHasOpen) {
  UploadTurn broken;
  ASSERT_TRUE(broken.Enter(file, {.user = "ann"}));
  EXPECT_TRUE(Write(broken, 0, 10));
  {
    UploadTurn resumed;  // has not written yet
    ASSERT_TRUE(resumed.Enter(file, {.user = "ann"}));
    // An open turn is enough to prevent the deletion, even if it has written nothing.
    EXPECT_FALSE(broken.BeginDeletion());
  }
  EXPECT_TRUE(broken.BeginDeletion());

  // Whoever comes meanwhile waits, and finds it gone.
  VFile late;
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  ASSERT_TRUE(late.Open(path.c_str(), kWriteData, FileDisposition::CreateNew));
  struct stat status;
  ASSERT_TRUE(late.GetStatus(&status));
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t deletion = fork();
  if (deletion == 0) {
    UploadTurn given;
    // The byte is sent only when the deletion has begun, so the parent enters in the time between
    // that and the unlink. The exit code tells whether every step worked.
    const bool isBegun = given.Enter(UploadTurn::Identify(status), {.user = "ann"}) &&
                         given.BeginDeletion() && write(ends[1], "", 1) == 1;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    _exit(isBegun && unlink(path.c_str()) == 0 ? 0 : 1);
  }
  char end;
  EXPECT_EQ(read(ends[0], &end, 1), 1);
  close(ends[0]);
  close(ends[1]);
  UploadTurn turn;
  // `late` was opened while the file still had its name. EnterOpen waits for the deletion and then
  // reports that the open file is no longer the one at the path.
  EXPECT_EQ(turn.EnterOpen(late, {.user = "ann", .isShared = true}, /*isNew=*/false).GetId(),
            static_cast<uint32_t>(ESTALE));
  int result;
  EXPECT_EQ(waitpid(deletion, &result, 0), deletion);
  EXPECT_EQ(result, 0);
}

TEST_F(UploadTurnTest, ATryThatWasTakenTellsHowItLeftTheFile) {
  const UploadTurn::Written written{.size = 10, .seconds = 1};
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t first = fork();
  if (first == 0) {
    std::optional<UploadTurn> turn(std::in_place);
    bool isDone = turn->Enter(file, {.user = "ann"}).Succeeded();
    turn->SetCreated();
    // An unfinished account without a size. The second upload has to wait for the end of the
    // write, or it would be told this one.
    turn->SetWritten({.seconds = 1});
    isDone &= turn->BeginWrite(0, 10) && write(ends[1], "", 1) == 1;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    turn->SetWritten(written);
    turn->EndWrite();
    turn.reset();
    UploadTurn next;
    // The same process goes on with another file for another user, which must not change what the
    // second upload is told about the first.
    isDone &= next.Enter({3, 4}, {.user = "bob"}).Succeeded();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    _exit(isDone ? 0 : 1);
  }
  char end;
  EXPECT_EQ(read(ends[0], &end, 1), 1);
  close(ends[0]);
  close(ends[1]);
  UploadTurn second;
  ASSERT_TRUE(second.Enter(file, {.user = "ann"}));
  EXPECT_TRUE(second.TakeOwnTry() == written);
  int result;
  EXPECT_EQ(waitpid(first, &result, 0), first);
  EXPECT_EQ(result, 0);
}

TEST_F(UploadTurnTest, NobodyWaitsForAProcessThatIsStopped) {
  const pid_t stopped = fork();
  if (stopped == 0) {
    UploadTurn turn;
    if (turn.Enter(file, {.user = "ann"}) && turn.BeginWrite(0, 10)) raise(SIGSTOP);
    _exit(1);
  }
  int result;
  waitpid(stopped, &result, WUNTRACED);
  ASSERT_TRUE(WIFSTOPPED(result));
  UploadTurn later;
  EXPECT_TRUE(later.Enter(file, {.user = "bob", .isWhole = true}));
  EXPECT_EQ(waitpid(stopped, &result, 0), stopped);
  // The test sends no signal to end the child, and a stopped process cannot exit by itself. So
  // Enter has to have killed it.
  EXPECT_TRUE(WIFSIGNALED(result));
}

TEST_F(UploadTurnTest, WhomAKilledUploadHasOvertakenGetsNoMixture) {
  UploadTurn download, next;
  ASSERT_TRUE(
      download.Enter(file, {.user = "bob", .kind = UploadTurn::Kind::Download, .size = 20}));
  EXPECT_EQ(0, RunInChild([&] {
              auto* const killed = new UploadTurn;  // which leaves its turn as it is
              return killed->Enter(file, {.user = "ann"}) && Write(*killed, 0, 10);
            }));
  ASSERT_TRUE(next.Enter(file, {.user = "ann"}));
  EXPECT_TRUE(Write(next, 0, 5));
  size_t count = 5;
  // Neither upload wrote bytes 15 to 19, and the killed one is gone. The download is refused all
  // the same, because the file is no longer the version it began with.
  EXPECT_EQ(download.CheckRead(15, count).GetId(), msg::FileBeingUploaded);
}

// There, a file is known by its path alone.
TEST_F(UploadTurnTest, RenamesOnAnotherServerTakeUploadsAlong) {
  const auto begin = [](UploadTurn& turn, const char* path) {
    return turn.EnterOnServer(UploadTurn::Locate(path), {.user = "ann"}) && Write(turn, 0, 10);
  };
  // A renamed folder takes along what lies below it, so "a/b/file" becomes "b/c/d/b/file". A
  // common beginning is not enough: renaming "a" leaves "ab" where it is.
  const struct {
    const char *upload, *from, *to, *later;
  } kCases[] = {
      {"host:22/a/draft", "host:22/a/draft", "host:22/report", "host:22/report"},
      {"host:22/a/b/file", "host:22/a/", "host:22/b/c/d", "host:22/b/c/d/b/file"},
      {"host:22/ab", "host:22/a", "host:22/b", "host:22/ab"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.upload);
    UploadTurn earlier, later, replaced, next;
    ASSERT_TRUE(begin(replaced, test.to) && begin(earlier, test.upload));
    UploadTurn::OnRenamed(UploadTurn::Locate(test.from), UploadTurn::Locate(test.to),
                          UploadTurn::Moment::clock::now());
    ASSERT_TRUE(begin(next, test.from));
    EXPECT_TRUE(Write(earlier, 10, 10));
    ASSERT_TRUE(begin(later, test.later));
    EXPECT_FALSE(Write(earlier, 20, 10));
    // The upload whose file the rename replaced no longer owns the name, and the one begun at the
    // old name is a new file. Neither is disturbed by the others, though they all wrote the same
    // bytes.
    EXPECT_TRUE(Write(replaced, 10, 10) && Write(next, 10, 10));
  }
}

// Whichever file the server opens, the name is that of the one that came.
TEST_F(UploadTurnTest, AnOpenUnderWayStaysWithTheNameThatIsReplacedMeanwhile) {
  const auto draft = UploadTurn::Locate("host:22/draft"), report = UploadTurn::Locate("host:22/a");
  for (const bool isAnsweredFirst : {true, false}) {
    SCOPED_TRACE(isAnsweredFirst);
    UploadTurn opening, next;
    ASSERT_TRUE(opening.EnterOnServer(report, {.user = "ann", .isOpen = false}));
    // This moment lies before SetOpen in both rounds, so the rename was sent while the open was
    // under way, whichever answer comes first.
    const auto sent = UploadTurn::Moment::clock::now();
    if (isAnsweredFirst) opening.SetOpen(/*refusesOthers=*/true);
    UploadTurn::OnRenamed(draft, report, sent);
    if (!isAnsweredFirst) opening.SetOpen(/*refusesOthers=*/true);
    EXPECT_TRUE(Write(opening, 0, 10));
    EXPECT_EQ(next.EnterOnServer(report, {.user = "bob"}).GetId(), msg::FileInUse);
  }
}

TEST_F(UploadTurnTest, ARenameWaitsForTheOpensOfOthers) {
  const auto draft = UploadTurn::Locate("host:22/draft"), report = UploadTurn::Locate("host:22/a");
  int begun[2];
  ASSERT_EQ(pipe(begun), 0);
  const pid_t other = fork();
  if (other == 0) {
    UploadTurn opening;
    (void)opening.EnterOnServer(draft, {.user = "ann", .isOpen = false});
    (void)!write(begun[1], "", 1);
    usleep(100'000);
    opening.SetOpen(/*refusesOthers=*/true);
    sleep(5);
    _exit(0);
  }
  char none;
  EXPECT_EQ(read(begun[0], &none, 1), 1);
  // The child's open is answered only after a tenth of a second. The rename has to wait for that,
  // so that the child's refusal of others goes along to the new name, where bob then meets it.
  UploadTurn::AwaitOpens(draft, report);
  UploadTurn::OnRenamed(draft, report, UploadTurn::Moment::clock::now());
  UploadTurn next;
  EXPECT_EQ(next.EnterOnServer(report, {.user = "bob"}).GetId(), msg::FileInUse);
  kill(other, SIGKILL);
  waitpid(other, nullptr, 0);
  for (const int end : begun) close(end);
}

TEST_F(UploadTurnTest, NobodyFillsTheTableAlone) {
  UploadTurn rival;
  ASSERT_TRUE(rival.Enter(file, {.user = "bob"}));
  const auto hasTurn = [&](const char* user) {
    UploadTurn turn;
    // Bob's turn for this file is there all the time, so having no rivals means that the turn got
    // no place in the table.
    return turn.Enter(file, {.user = user}) && turn.HasRivals();
  };
  std::array<UploadTurn, 1200> turns, others;
  for (uint64_t i = 0; i < turns.size(); ++i) ASSERT_TRUE(turns[i].Enter({2, i}, {.user = "ann"}));
  EXPECT_TRUE(hasTurn("ann"));
  const auto fill = [&] {
    // Results don't matter here, since ann is meant to reach her limit: 1200 turns leave her room,
    // and up to 1200 more from this process don't. Eve still gets a place.
    for (uint64_t i = 0; i < others.size(); ++i) (void)others[i].Enter({3, i}, {.user = "ann"});
    return !hasTurn("ann") && hasTurn("eve");
  };
  EXPECT_EQ(RunInChild(fill), 0);
  EXPECT_TRUE(hasTurn("ann"));  // those of the other process have ended with it
}

TEST_F(UploadTurnTest, UsersAreKeptApartWhereOneDoesNotShare) {
  const Claim ann{.user = "ann", .refusesOthers = true}, bob{.user = "bob"};
  const Claim sharing{.user = "bob", .isShared = true};
  const Claim reader{.user = "bob", .refusesOthers = true, .kind = UploadTurn::Kind::Reading};
  const Claim otherReader{.user = "ann", .refusesOthers = true, .kind = UploadTurn::Kind::Reading};
  // A user never shuts himself out, and two readers get along even if both refuse others. Order
  // matters for one who shares: he is refused when ann is there first, but does not keep her out.
  const struct {
    Claim first, second;
    bool isRefused;
  } kCases[] = {{ann, bob, true},
                {bob, ann, true},
                {ann, ann, false},
                {bob, bob, false},
                {ann, reader, true},
                {reader, ann, true},
                {reader, otherReader, false},
                {ann, sharing, true},
                {sharing, ann, false}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    UploadTurn first, second, third;
    ASSERT_TRUE(first.Enter(file, test.first));
    EXPECT_EQ(second.Enter(file, test.second).GetId(), test.isRefused ? msg::FileInUse : 0);
    EXPECT_TRUE(third.Enter({1, 3}, test.second));
  }

  // An upload that a later one has ended keeps nobody out.
  UploadTurn stale;
  ASSERT_TRUE(stale.Enter(file, ann));
  // This replaces `stale` and ends at once. `stale` still exists, but its refusal no longer
  // counts.
  ASSERT_TRUE(UploadTurn().Enter(file, {.user = "ann", .refusesOthers = true, .isWhole = true}));
  EXPECT_TRUE(UploadTurn().Enter(file, bob));

  // Nor does a process that was killed, not even in the middle of a write, and however many
  // files it had open.
  EXPECT_NE(RunInChild([&] {
              std::array<UploadTurn, 3000> turns;
              for (UploadTurn& turn : turns) EXPECT_TRUE(turn.Enter(file, ann));
              // The signal ends the child between BeginWrite and EndWrite, without destructors, so
              // its turns stay in the table as they are.
              return turns[0].BeginWrite(0, 10) && raise(SIGKILL) != 0;
            }),
            0);
  UploadTurn next;
  EXPECT_TRUE(next.Enter(file, {.user = "bob", .isWhole = true}));
}
