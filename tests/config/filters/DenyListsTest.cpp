/*
 * Checks the lists that refuse hosts and users named in a file, along with the bans and the white
 * list that work beside the host list. Load reads the file again only if it changed, keeps the old
 * entries if the file can't be used, and drops them if it is gone. A host is judged by the file's
 * entries and by the temporary bans, which several lists share through one object, and the white
 * list goes before both. The fixture gives both lists the same path, sets the clock to a fixed
 * noon and records the log.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "config/filters/DenyHostsFilterList.h"
#include "config/filters/DenyUsersFilterList.h"
#include "config/filters/FilterMessages.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/config/filters/FakeTemporaryBans.h"

static constexpr time_t kNoon = 1782907200;  // 2026-07-01 12:00:00 UTC
// Four hours, so a ban that begins at kNoon ends at 16:00 UTC.
static constexpr uint32_t kUnbanMinutes = 240;

static AddressPointer Address(const char* text) {
  return CreateInternetAddressFromText(text, 50000);
}

class DenyListsTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { CarryMessages({kFilterMessages, kSystemMessages}); }

  DenyListsTest() { GetReportRouter().AddDestination(log_.Get()); }
  ~DenyListsTest() override { GetReportRouter().RemoveDestination(log_.Get()); }

  // The mode is set each time, as writing to an existing file keeps its old mode and a new one
  // depends on the umask. Load goes by the mode, so it must be exact.
  void WriteList(const std::string& contents, mode_t mode = 0600) {
    WriteTestFile(nativePath_, contents);
    chmod(nativePath_.c_str(), mode);
  }

  // 0 when the host may connect, else why it may not.
  uint32_t GetRefusal(std::vector<AddressPointer> addresses) {
    VReportMessageParams report;
    const bool allowed =
        hosts_.IsHostAllowed({{}, std::move(addresses), {}}, kUnbanMinutes, report);
    // A refusal must come with its reason, and a host that is let in must leave the report empty.
    EXPECT_EQ(allowed, report.GetMessageId() == 0);
    return report.GetMessageId();
  }
  uint32_t GetRefusal(const char* address) { return GetRefusal({Address(address)}); }

  // Replaces the earlier white list as a whole; with no texts it becomes empty.
  void SetWhiteList(std::initializer_list<const wchar_t*> texts) {
    DenyHostsWhiteList whiteList;
    for (const wchar_t* text : texts) EXPECT_TRUE(whiteList.AddText(text)) << VString(text);
    hosts_.SetWhiteList(std::move(whiteList));
  }

  // The order of these members matters. path_ points into pathText_, which is made from
  // nativePath_, and hosts_ refers to bans_, which must therefore be built earlier and destroyed
  // later.
  const TemporaryFolder folder_;
  const std::string nativePath_ = folder_ / "deny";
  const VUnicodeString pathText_ = VUnicodeString(nativePath_.c_str());
  const wchar_t* const path_ = pathText_.c_str();
  const VUnknownPointer<RecordingDestination> log_ = MakeObject<RecordingDestination>();
  TestClock clock_{VTime(kNoon)};
  FakeTemporaryBans bans_;
  DenyHostsFilterList hosts_{bans_};
  DenyUsersFilterList users_;
};

TEST_F(DenyListsTest, ReadsHostsAndReportsOtherLines) {
  WriteList("# refused\r\n10.1.2.3 # office\r\n\n10.1.2.300\n  2001:DB8:0::1\n::ffff:10.1.2.4");
  EXPECT_TRUE(hosts_.Load(path_));
  EXPECT_EQ(log_->texts,
            (std::vector<std::string>{"1 Line number 4 in the deny hosts file is invalid\n",
                                      "3 Deny hosts file '" + nativePath_ + "' loaded\n"}));
  for (const char* address : {"10.1.2.3", "2001:db8::1", "10.1.2.4"}) {
    EXPECT_EQ(GetRefusal(address), msg::HostInDenyFile) << address;
  }
  EXPECT_EQ(GetRefusal("10.1.2.5"), 0u);
  // One listed address is enough to refuse a host that has several.
  EXPECT_EQ(GetRefusal({Address("10.1.2.5"), Address("10.1.2.3")}), msg::HostInDenyFile);
}

// Such files may have the byte-order mark and line ends of Windows, and people's remarks.
TEST_F(DenyListsTest, ReadsUsersByWholeName) {
  // The byte-order mark is a literal of its own, because the B of Bob is a hexadecimal digit and
  // would be read as part of the escape before it.
  WriteList(
      "\xEF\xBB\xBF"
      "Bob\r\n carol # banned \n# gone\nj\xC3\xBCrgen\nsmith #2\t# left\nann, eve\nroot left\n"
      "<internal>\\dave\n");
  EXPECT_TRUE(users_.Load(path_));
  // A # may belong to a name or begin a remark, so such a line refuses both readings: "smith #2"
  // as well as "smith". Case doesn't matter, and dave is refused without the prefix that his line
  // has.
  for (const wchar_t* name :
       {L"bob", L"carol # banned", L"carol", L"J\u00FCrgen", L"smith #2", L"smith", L"dave"}) {
    EXPECT_FALSE(users_.IsUserAllowed(name)) << VString(name);
  }
  // A line that begins with # names nobody, and the line "ann, eve" is dropped whole, so ann isn't
  // refused by half of it.
  for (const wchar_t* name : {L"", L"gone", L"ann"}) {
    EXPECT_TRUE(users_.IsUserAllowed(name)) << VString(name);
  }
  EXPECT_EQ(log_->texts[0], "1 Line number 6 in the deny users file is invalid\n");
  EXPECT_EQ(log_->texts[1], "1 Line number 7 in the deny users file is invalid\n");
}

TEST_F(DenyListsTest, ReadsAgainOnlyWhatChanged) {
  WriteList("bob\n");
  EXPECT_TRUE(users_.Load(path_));
  EXPECT_TRUE(users_.Load(path_));
  // The only message is that of the first Load; the second found nothing changed.
  EXPECT_EQ(log_->texts.size(), 1u);

  // Another file of the same size and second.
  struct stat status;
  ASSERT_EQ(stat(nativePath_.c_str(), &status), 0);
  const std::string other = folder_ / "other";
  WriteTestFile(other, "eve\n");
  chmod(other.c_str(), 0600);
  // The times are copied to the nanosecond and both contents are four bytes long, so the list must
  // notice that another file has taken the place.
  const timespec times[] = {status.st_atim, status.st_mtim};
  ASSERT_EQ(utimensat(AT_FDCWD, other.c_str(), times, 0), 0);
  ASSERT_EQ(rename(other.c_str(), nativePath_.c_str()), 0);
  EXPECT_TRUE(users_.Load(path_));
  EXPECT_TRUE(users_.IsUserAllowed(L"bob"));
  EXPECT_FALSE(users_.IsUserAllowed(L"eve"));
}

TEST_F(DenyListsTest, KeepsEntriesUnlessTheFileIsGone) {
  WriteList("bob\n");
  EXPECT_TRUE(users_.Load(path_));

  WriteList("eve\n", 0620);  // another user may have written this
  EXPECT_FALSE(users_.Load(path_));
  EXPECT_FALSE(users_.IsUserAllowed(L"bob"));
  WriteList("eve\n");
  // Giving a file away needs root's rights, so this test has to run as root. The mode is right
  // this time, and the owner alone makes Load refuse the file.
  ASSERT_EQ(chown(nativePath_.c_str(), 1, 0), 0);
  EXPECT_FALSE(users_.Load(path_));
  EXPECT_FALSE(users_.IsUserAllowed(L"bob"));

  // Something that can't be read as a file is not the same as no file, so bob stays refused. The
  // directory gets a mode that gives others nothing, which leaves its kind as the reason.
  std::filesystem::remove(nativePath_);
  std::filesystem::create_directory(nativePath_);
  std::filesystem::permissions(nativePath_, std::filesystem::perms::owner_all);
  EXPECT_FALSE(users_.Load(path_));
  EXPECT_FALSE(users_.IsUserAllowed(L"bob"));

  std::filesystem::remove(nativePath_);
  EXPECT_FALSE(users_.Load(path_));
  // Only now, with nothing at the path, do the old entries go.
  EXPECT_TRUE(users_.IsUserAllowed(L"bob"));

  // When the daemon starts, it uses even a file that others may write to, as it would deny no user
  // without it. If others may only read the file, changes are used, too.
  for (const mode_t mode : {0620, 0644}) {
    DenyUsersFilterList atStart;
    WriteList("bob\n", mode);
    EXPECT_TRUE(atStart.Load(path_));
    EXPECT_FALSE(atStart.IsUserAllowed(L"bob"));
    WriteList("bob\neve\n", mode);
    // Mode 0620 is accepted for the first Load alone, so the added eve is not yet refused; with
    // 0644 the second Load takes her in.
    EXPECT_EQ(atStart.Load(path_), mode == 0644);
    EXPECT_EQ(atStart.IsUserAllowed(L"eve"), mode != 0644);
  }

  WriteList("bob\n");
  EXPECT_TRUE(users_.Load(path_));
  EXPECT_FALSE(users_.IsUserAllowed(L"bob"));
  EXPECT_TRUE(users_.Load(L""));
  EXPECT_TRUE(users_.IsUserAllowed(L"bob"));
}

// The server loads the file before every connection.
TEST_F(DenyListsTest, TellsOnceThatTheFileIsMissing) {
  // The second round shows that a successful Load in between makes the message due again: once for
  // each time that the file goes missing.
  for (int i = 0; i < 2; ++i) {
    EXPECT_FALSE(users_.Load(path_));
    EXPECT_FALSE(users_.Load(path_));
    EXPECT_EQ(log_->texts, std::vector<std::string>{"1 Deny users file '" + nativePath_ +
                                                    "' is not readable\n"});
    WriteList("bob\n");
    EXPECT_TRUE(users_.Load(path_));
    std::filesystem::remove(nativePath_);
    log_->texts.clear();
  }
}

TEST_F(DenyListsTest, AddsBansToTheFile) {
  // In July this zone is two hours ahead of UTC, so kNoon is written as 14:00:00. tzset makes the
  // C library take up the new value.
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  tzset();
  const std::string tail = " # Failure Count: 50, Time: 07-01-2026/14:00:00\r\n";

  hosts_.BanInFile(Address("10.1.2.3"), path_, 50);  // creates it
  EXPECT_EQ(ReadTestFile(nativePath_), "10.1.2.3" + tail);
  // The list that wrote the ban applies it at once, without a Load here.
  EXPECT_EQ(GetRefusal("10.1.2.3"), msg::HostInDenyFile);

  WriteList("10.1.2.4");  // without a line end
  EXPECT_TRUE(hosts_.Load(path_));
  // A client that has one address of a /64 network can use them all.
  hosts_.BanInFile(Address("2001:db8:1:2::1"), path_, 50);
  // This address lies in the /64 network that was just written, so no second line is added.
  hosts_.BanInFile(Address("2001:db8:1:2:a:b:c:d"), path_, 50);
  EXPECT_EQ(ReadTestFile(nativePath_), "10.1.2.4\r\n2001:db8:1:2::/64" + tail);

  // A list that knows the ban from the file alone: it must refuse another address of the /64
  // network and let in one from the network next to it.
  DenyHostsFilterList reader(bans_);
  EXPECT_TRUE(reader.Load(path_));
  VReportMessageParams report;
  EXPECT_FALSE(reader.IsHostAllowed({{}, {Address("2001:db8:1:2::3")}, {}}, 1, report));
  EXPECT_TRUE(reader.IsHostAllowed({{}, {Address("2001:db8:1:3::1")}, {}}, 1, report));
  const ResolvedHost neighbour = {{}, {Address("2001:db8:1:2::4")}, {}};
  // A trusted host gets in although its network is in the file.
  EXPECT_TRUE(reader.IsHostAllowed(neighbour, 1, report, /*isTrusted=*/true));

  unsetenv("TZ");
  tzset();
}

TEST_F(DenyListsTest, HoldsABanThatCannotBeWritten) {
  DenyHostsFilterList later(bans_);
  WriteList("10.1.2.9\n", 0666);
  EXPECT_TRUE(later.Load(path_));  // the first time only
  // The later list can't load the file any more, as others may write to it. It learns of this ban
  // through bans_, which it shares with hosts_.
  hosts_.BanInFile(Address("10.1.2.2"), path_, 50);
  EXPECT_FALSE(later.Load(path_));
  VReportMessageParams refusal;
  EXPECT_FALSE(later.IsHostAllowed({{}, {Address("10.1.2.2")}, {}}, kUnbanMinutes, refusal));

  // The first path can't be created as its folder doesn't exist. The second can be opened, but
  // writing to it fails as on a full disk. Both bans must still reach the other list.
  const std::pair<const char*, const char*> cases[] = {{"10.1.2.3", "/proc/no/such/file"},
                                                       {"10.1.2.4", "/dev/full"}};
  DenyHostsFilterList others(bans_);  // as the processes of later connections have it
  for (const auto& [address, path] : cases) {
    hosts_.BanInFile(Address(address), VUnicodeString(path).c_str(), 50);
    EXPECT_EQ(log_->texts.back(), std::string("2 The Deny Hosts file '") + path +
                                      "' could not be opened for writing\n");
    VReportMessageParams report;
    EXPECT_FALSE(others.IsHostAllowed({{}, {Address(address)}, {}}, kUnbanMinutes, report)) << path;
  }
  hosts_.BanInFile(Address("10.1.2.5"), L"", 50);
  VReportMessageParams report;
  EXPECT_TRUE(others.IsHostAllowed({{}, {Address("10.1.2.5")}, {}}, kUnbanMinutes, report));
}

TEST_F(DenyListsTest, TemporaryBansEndOnTheMinute) {
  hosts_.AddTemporaryBan(Address("10.1.2.3"), kNoon);
  EXPECT_EQ(GetRefusal("10.1.2.4"), 0u);

  // The time of day is an hour behind the clock that measures the ban. The ban must end after its
  // 240 minutes all the same, though the message gives the time as 15:00 and not 16:00.
  clock_.SetTimeOfDayBack(3600 * kFileTimeSecond);
  // One second before the end, 14399 seconds after the start, the ban still holds.
  clock_.Set(VTime(kNoon + 60 * kUnbanMinutes - 1));
  EXPECT_EQ(GetRefusal("10.1.2.3"), msg::HostTemporarilyBanned);
  EXPECT_TRUE(log_->texts.empty());
  clock_.Set(VTime(kNoon + 60 * kUnbanMinutes));
  // The check itself removes the ban that has run out, and writes the message.
  EXPECT_EQ(GetRefusal("10.1.2.3"), 0u);
  EXPECT_EQ(log_->texts,
            std::vector<std::string>{
                "3 IP address 10.1.2.3 removed from internal temporary deny hosts list "
                "on 2026-07-01 15:00:00.\n"});
}

TEST_F(DenyListsTest, WhiteListGoesBeforeEveryBan) {
  WriteList("10.1.2.3\n192.0.2.1\n192.0.2.2\n");
  EXPECT_TRUE(hosts_.Load(path_));
  hosts_.AddTemporaryBan(Address("10.1.2.4"), kNoon);
  SetWhiteList({L"N,10.0.0.0/8,", L"192.0.2.1,home"});
  // The first two are covered by the network and the third by its own entry, against the file as
  // well as against a temporary ban.
  for (const char* address : {"10.1.2.3", "10.1.2.4", "192.0.2.1"}) {
    EXPECT_EQ(GetRefusal(address), 0u) << address;
  }
  EXPECT_EQ(GetRefusal("192.0.2.2"), msg::HostInDenyFile);

  // An address on the white list isn't banned in the first place: the file stays as it was, and
  // the two hosts are still let in once the white list is empty.
  hosts_.BanInFile(Address("10.1.2.5"), path_, 50);
  hosts_.AddTemporaryBan(Address("10.1.2.6"), kNoon);
  EXPECT_EQ(ReadTestFile(nativePath_), "10.1.2.3\n192.0.2.1\n192.0.2.2\n");
  SetWhiteList({});
  EXPECT_EQ(GetRefusal("10.1.2.5"), 0u);
  EXPECT_EQ(GetRefusal("10.1.2.6"), 0u);
}

TEST(DenyHostsWhiteList, TakesAddressesAndNetworks) {
  DenyHostsWhiteList list;
  // The kind must be a capital letter, and a host name is not taken. Without a kind the text is a
  // single address, and what follows the first comma is its comment.
  EXPECT_FALSE(list.AddText(L"n,10.0.0.0/8,"));
  EXPECT_FALSE(list.AddText(L"host.test"));
  EXPECT_TRUE(list.AddText(L"10.1.2.3,home, upstairs"));
  EXPECT_TRUE(list.AddText(L"N,10.0.0.0/8,"));
  EXPECT_TRUE(list.Contains(Address("10.1.2.4").Get()));
  EXPECT_EQ(DenyHostsWhiteListEntry::Create(L"10.1.2.3,home, upstairs")->Format(),
            L"I,10.1.2.3,home, upstairs");

  list.Remove(*DenyHostsWhiteListEntry::Create(L"N,10.0.0.0/8,another comment"));
  EXPECT_TRUE(list.Contains(Address("10.1.2.3").Get()));
  EXPECT_FALSE(list.Contains(Address("10.1.2.4").Get()));
}
