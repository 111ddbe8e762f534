/*
 * Checks the extended requests of the SFTP subsystem, from volume sizes and home folders to
 * copies, digests and account names. The fixture agrees on version 6 before each test, and
 * AskExtended gives the outcome in words. Further fields are then taken from client.reply with
 * ReadNumbers, ReadRest or the packet's own getters, in the order in which they were sent, as
 * reading moves the position. Some tests start a second client on the same session, for another
 * version, other roots or an INIT with extension pairs.
 */
#include <sys/statvfs.h>
#include <unistd.h>

#include "CommonCrypto/Hasher.h"
#include "tests/server/tervoxd/sftp/SftpFixture.h"

using namespace SSH2;

namespace {

struct SftpExtensionsTest : SftpTest {
  SftpExtensionsTest() { client.Begin(6); }

  // The getter that is passed decides the size of the numbers read; the results are widened to 64
  // bits, so one kind of vector serves for both sizes.
  template <class Number>
  std::vector<uint64_t> ReadNumbers(size_t count, bool (SSHPacket::*get)(Number*)) {
    std::vector<uint64_t> numbers;
    Number number;
    for (; count > 0; --count) {
      (client.reply.*get)(&number);
      numbers.push_back(number);
    }
    return numbers;
  }
  std::string ReadRest() {
    const SSHPacket::Bytes rest = client.reply.GetUnread();
    return {rest.begin(), rest.end()};
  }

  SftpClient client{*session};
};

}  // namespace

TEST_F(SftpExtensionsTest, VolumesAreMeasured) {
  struct statvfs status;
  ASSERT_EQ(statvfs(folder.GetPath().c_str(), &status), 0);
  ASSERT_EQ(client.AskExtended("statvfs@openssh.com", "."), "reply");
  const auto values = ReadNumbers<uint64_t>(11, &SSHPacket::GetUInt64);
  EXPECT_EQ(values[0], status.f_bsize);
  EXPECT_EQ(values[2], status.f_blocks);
  EXPECT_EQ(values[10], status.f_namemax);

  ASSERT_EQ(client.AskExtended("space-available", "."), "reply");
  const auto bytes = ReadNumbers<uint64_t>(4, &SSHPacket::GetUInt64);
  // statvfs counts f_blocks in units of f_frsize, not of f_bsize, so this product is the size of
  // the volume in bytes.
  EXPECT_EQ(bytes[0], status.f_blocks * status.f_frsize);
  EXPECT_EQ(bytes[2], bytes[0]);
  EXPECT_LE(bytes[3], bytes[1]);
  EXPECT_EQ(client.reply.GetRemaining(), 4u);
  EXPECT_EQ(client.AskExtended("space-available", "missing"), "status 2");

  ASSERT_EQ(client.AskExtended("get-volume-information@marvoss.com", "."), "reply");
  VString text;
  for (int i = 0; i < 4; ++i) client.reply.GetString(text);
  // After the four texts there are four 32-bit numbers and a single byte: 4 * 4 + 1 = 17.
  EXPECT_EQ(client.reply.GetRemaining(), 17u);
  const auto numbers = ReadNumbers<uint32_t>(4, &SSHPacket::GetUInt32);
  EXPECT_EQ(numbers, (std::vector<uint64_t>{0, status.f_namemax, 1, 0}));
}

TEST_F(SftpExtensionsTest, HomesAndVendors) {
  EXPECT_EQ(client.AskExtended("home-directory", ""), "name " + folder.GetPath());
  EXPECT_EQ(client.AskExtended("home-directory", "root"), "name /root");
  EXPECT_EQ(client.AskExtended("home-directory", "no such user"), "status 4");
  // A user with virtual roots must not learn which accounts exist.
  VirtualRoot root;
  root.alias = L"files";
  root.directory = VUnicodeString(folder.GetPath().c_str());
  session->config->SFTPVirtualDirectories.SetValue({root});
  SftpClient confined(*session);
  confined.Begin(3);
  EXPECT_EQ(confined.AskExtended("home-directory", "root"), "status 2");
  EXPECT_EQ(confined.AskExtended("home-directory", "no such user"), "status 2");

  const SSHPacket vendor = SftpClient::Pack("Acme", "Mover", "1.2", uint64_t{5});
  EXPECT_EQ(client.AskExtended("vendor-id", vendor), "status 0");
  EXPECT_TRUE(HasLogged("Product Name=Mover"));
  // The request ends after the first of its three texts, so it is malformed.
  EXPECT_EQ(client.AskExtended("vendor-id", "Acme"), "status 5");
}

// Extension pairs in an INIT or in attributes may name the vendor, but they aren't requests.
TEST_F(SftpExtensionsTest, PairsAskForNothing) {
  const SSHPacket vendor = SftpClient::Pack("Acme", "Mover", "1.2", uint64_t{5});
  const SSHPacket rename = SftpClient::Pack("file", "new", 1);
  // In a pair the data is one string with its own length. In a request the same fields follow the
  // name directly, which is why the view is packed here and not the packet.
  const auto pair = [](const char* name, const SSHPacket& data) {
    return SftpClient::Pack(name, data.GetView());
  };
  WriteTestFile(folder / "file", "");
  SftpClient other(*session);
  EXPECT_EQ(other.Begin(6, pair("posix-rename@openssh.com", rename), pair("vendor-id", vendor)),
            6u);
  EXPECT_TRUE(HasLogged("Product Name=Mover"));
  // The flag 0x80000000 announces extension pairs. The type byte comes next, then the number of
  // pairs, 2.
  EXPECT_EQ(other.Ask(SSH_FXP_SETSTAT, "file", 0x80000000, uint8_t{1}, 2,
                      pair("posix-rename@openssh.com", rename), pair("vendor-id", vendor)),
            "status 0");
  // Had the rename been carried out, the file would now be called "new".
  EXPECT_TRUE(std::filesystem::exists(folder / "file"));
}

TEST_F(SftpExtensionsTest, CopiesOnTheServer) {
  WriteTestFile(folder / "file", "text");
  const SSHPacket attributes = SftpClient::Pack(0, uint8_t{1});
  // The false forbids overwriting, so the same request succeeds once and then fails because the
  // copy exists.
  EXPECT_EQ(client.AskExtended("copy-file", "file", "copy", false, attributes), "status 0");
  EXPECT_EQ(ReadTestFile(folder / "copy"), "text");
  EXPECT_EQ(client.AskExtended("copy-file", "file", "copy", false, attributes), "status 11");
  // Overwriting is allowed here, but the attributes lack the type byte that version 6 requires.
  EXPECT_EQ(client.AskExtended("copy-file", "file", "copy", true, 0), "status 5");
  // Without attributes, as in the draft, the copy gets the file's permissions.
  std::filesystem::permissions(folder / "file", std::filesystem::perms(0700));
  EXPECT_EQ(client.AskExtended("copy-file", "file", "program", false), "status 0");
  EXPECT_EQ(std::filesystem::status(folder / "program").permissions(),
            std::filesystem::perms(0700));
}

TEST_F(SftpExtensionsTest, MakesTemporaryFolders) {
  // The process number in the name keeps test runs at the same time from taking each other's
  // folders, as they share /tmp.
  user->name = VUnicodeString(("tvx" + std::to_string(getpid())).c_str());
  const std::string folders =
      "/tmp/Tervox_" + std::string(VString(user->name).c_str()) + "_0000000";
  EXPECT_EQ(client.AskExtended("get-temp-folder"), "name /tmp");
  // The flag 4 announces permissions, and the type 2 stands for a directory.
  const SSHPacket attributes = SftpClient::Pack(4, uint8_t{2}, 0700);
  for (const char* number : {"0", "1"}) {
    // The first request takes the name that ends in 0. The second finds it taken and goes on to 1.
    EXPECT_EQ(client.AskExtended("make-temp-folder", attributes), "name " + folders + number);
    EXPECT_EQ(std::filesystem::status(folders + number).permissions(),
              std::filesystem::perms(0700));
  }
  // These folders are outside the test's own folder, so they are removed here.
  for (const char* number : {"0", "1"}) std::filesystem::remove(folders + number);
  // Another name is tried only if one is taken. Other failures would be the same for all names.
  user->name = VUnicodeString(std::wstring(300, L'x').c_str());
  // A name of 300 characters is longer than the 255 that a file name may have on common Linux file
  // systems.
  EXPECT_EQ(client.AskExtended("make-temp-folder", attributes), "status 20");
}

TEST_F(SftpExtensionsTest, ComparesFilesByDigests) {
  const std::string block(256, 'x');
  WriteTestFile(folder / "file", block + block + "end");
  // Opens handle 0, which the requests by handle below refer to.
  client.Ask(SSH_FXP_OPEN, "file", 1, 2, SftpClient::Pack(0, uint8_t{1}));
  const auto digest = [](const std::string& text) {
    CryptUtils::Hasher hasher("md5");
    hasher.Update(text.data(), text.size());
    std::string out(16, '\0');
    EXPECT_TRUE(hasher.Final(reinterpret_cast<uint8_t*>(out.data()), out.size()));
    return out;
  };
  // The file has 256 + 256 + 3 = 515 bytes. Length 0 means up to the end, and block size 0 means
  // one digest for the whole range. With offset 256 and length 258 there is a full block and then
  // the two bytes "en". Offset 515 is the very end and gives no digests, but 512 + 4 = 516 is one
  // byte too far and gets status 1. A block size of 255 is refused with status 23, while 256 is
  // accepted.
  const struct {
    uint64_t offset, length;
    uint32_t blockSize;
    std::string answer, digests;
  } kCases[] = {
      {0, 0, 0, "reply", digest(block + block + "end")},
      {256, 0, 0, "reply", digest(block + "end")},
      {1, 3, 0, "reply", digest("xxx")},
      {0, 0, 256, "reply", digest(block) + digest(block) + digest("end")},
      {256, 258, 256, "reply", digest(block) + digest("en")},
      {515, 0, 256, "reply", ""},
      {512, 4, 256, "status 1", ""},
      {600, 0, 0, "status 1", ""},
      {0, 0, 255, "status 23", ""},
      {0, UINT64_MAX, 256, "status 23", ""},
  };
  for (const auto& [offset, length, blockSize, answer, digests] : kCases) {
    SCOPED_TRACE(std::to_string(offset) + " " + std::to_string(length));
    // The server takes the first algorithm of the list that it supports. It passes over crc32,
    // which is refused below when it stands alone, and answers with md5.
    const SSHPacket range = SftpClient::Pack("crc32,md5,sha1", offset, length, blockSize);
    for (const SSHPacket& file :
         {SftpClient::Pack("check-file-name", "file"),
          SftpClient::Pack("check-file-handle", SftpClient::MakeHandle(0))}) {
      ASSERT_EQ(client.Ask(SSH_FXP_EXTENDED, file, range), answer);
      if (answer != "reply") continue;
      VString algorithm;
      client.reply.GetString(algorithm);
      EXPECT_EQ(algorithm, "md5");
      EXPECT_EQ(ReadRest(), digests);
    }
  }
  const SSHPacket all = SftpClient::Pack(uint64_t{0}, uint64_t{0}, 0);
  EXPECT_EQ(client.AskExtended("check-file-name", "file", "crc32", all), "status 4");
  EXPECT_EQ(client.AskExtended("check-file-name", "missing", "md5", all), "status 2");
}

// A user must not learn which other accounts exist.
TEST_F(SftpExtensionsTest, AccountsHaveNamesOnceTheirFilesWereShown) {
  // Asks for one number both as a user and as a group, and returns the name from the first list of
  // the reply, which is that of the users.
  const auto ask = [&](uint32_t user) {
    const SSHPacket users = SftpClient::Pack(user), groups = SftpClient::Pack(user);
    SSHPacket request;
    request.PutPacket(users);
    request.PutPacket(groups);
    EXPECT_EQ(client.AskExtended("users-groups-by-id@openssh.com", request), "reply");
    SSHPacket names;
    VString name;
    client.reply.GetSubPacket(names);
    names.GetString(name);
    return std::string(name);
  };
  EXPECT_EQ(ask(2), "");
  // This lookup is what makes the name known. It gets neither client nor session, so what it
  // remembers isn't tied to them, and the first question has to come before it.
  SSH2::SftpNameFromId(2, /*isGroup=*/false);
  EXPECT_EQ(ask(2), "bin");
  EXPECT_EQ(ask(54321), "");
}

TEST_F(SftpExtensionsTest, LargeReadsAreOfferedWhereTheyFitIntoTheQueue) {
  const auto askForReadSize = [&] {
    EXPECT_EQ(client.AskExtended("limits@openssh.com"), "reply");
    // The second of the four limits is the largest read.
    return ReadNumbers<uint64_t>(4, &SSHPacket::GetUInt64)[1];
  };
  EXPECT_EQ(askForReadSize(), 128u << 10);
  // The setting changes in the middle of the conversation, and the next answer already follows it:
  // a queue of 3 MiB brings the offer down from 128 KiB to 32 KiB.
  session->config->SFTPSendQueueByteLimit.SetValue(3 << 20);
  EXPECT_EQ(askForReadSize(), 32u << 10);
}
