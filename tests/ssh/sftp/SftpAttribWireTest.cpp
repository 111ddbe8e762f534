/*
 * Checks the bytes of SFTP attribute records in versions 2 to 6, written as hex so that each field
 * can be read off. Fixed records show the form of each version, and hand-made input shows what
 * decoding derives or refuses. Random records are encoded, decoded and encoded again, which must
 * give the same bytes. Two helpers carry this: one turns a record into hex, the other turns hex
 * into a packet.
 */
#include <gtest/gtest.h>

#include <random>

#include "ssh/sftp/SftpAttribVersions.h"

using namespace SSH2;

namespace {

// Sets every field to a value of its own, so that a swapped or missing one shows in the hex. The
// version decides which of them are sent.
SftpAttrib MakeFullRecord(uint32_t version) {
  SftpAttrib record(version);
  // Without kUidGid, versions 2 and 3 must get their numeric ids from the names: 1000@localhost
  // gives 0x3e8, and the group, which has no number, gives ffffffff.
  record.flags = 0x8000FFFF & ~sftp_attr::kUidGid;
  record.type = SftpFileType::Regular;
  record.size = 1234;
  record.allocationSize = 4096;
  record.permissions = 0100644;
  record.accessTime = {100, 5};
  record.createTime = {-1, 6};
  record.modifyTime = {300, 7};
  record.changeTime = {400, 8};
  record.owner = L"1000@localhost";
  record.group = L"gr\u00fc@b";
  record.acl = {{1, 2, 3, L"OWNER@"}};
  record.aclFlags = 9;
  record.bits = 0x5;
  record.validBits = 0x7;
  record.textHint = 1;
  record.mimeType = "a/b";
  record.linkCount = 2;
  record.untranslatedName = "\xff";
  record.extended = {{"x", {1, 2}}};
  return record;
}

// The two masks say what the other side supports. With kSize | kBits, only these two flags stay of
// the full record. The mask 0x4 turns its bits 0x5 into 4, while the valid bits stay 7.
std::string EncodeToHex(const SftpAttrib& record, uint32_t attributes = UINT32_MAX,
                        uint32_t bits = UINT32_MAX) {
  SSHPacket packet;
  record.Encode(packet, attributes, bits);
  std::string hex;
  for (const uint8_t byte : packet.GetView()) {
    hex += "0123456789abcdef"[byte >> 4];
    hex += "0123456789abcdef"[byte & 15];
  }
  return hex;
}

SSHPacket FromHex(std::string_view hex) {
  SSHPacket packet;
  // Takes two digits at a time; a single digit left at the end is ignored.
  for (size_t i = 0; i + 1 < hex.size(); i += 2) {
    packet.PutByte(static_cast<uint8_t>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));
  }
  return packet;
}

}  // namespace

TEST(SftpAttribWireTest, EachVersionHasItsForm) {
  const std::string size = "00000000000004d2", allocation = "0000000000001000";
  // Lengths count bytes of UTF-8, not characters: the group has five characters, but its ü takes
  // two bytes, hence 6.
  const std::string names =
      "0000000e"
      "31303030406c6f63616c686f7374"
      "00000006"
      "6772c3bc4062";
  // From version 4, each time is 64 bits of seconds and 32 of nanoseconds. The second one, -1,
  // shows that the sign is kept.
  const std::string times =
      "0000000000000064"
      "00000005"
      "ffffffffffffffff"
      "00000006"
      "000000000000012c"
      "00000007";
  const std::string entries =
      "00000001"
      "00000001"
      "00000002"
      "00000003"
      "00000006"
      "4f574e455240";
  const std::string extended =
      "00000001"
      "00000001"
      "78"
      "00000002"
      "0102";

  // Old versions keep the file type in the permissions, 0x81a4 being 0100644, and have 32-bit
  // times without fractions. Version 2 leaves out the extensions and their flag.
  EXPECT_EQ(EncodeToHex(MakeFullRecord(2)), "0000000f" + size +
                                                "000003e8"
                                                "ffffffff"
                                                "000081a4"
                                                "00000064"
                                                "0000012c");
  EXPECT_EQ(EncodeToHex(MakeFullRecord(3)), "8000000f" + size +
                                                "000003e8"
                                                "ffffffff"
                                                "000081a4"
                                                "00000064"
                                                "0000012c" +
                                                extended);
  // The type now has its own byte, so the permissions shrink to 0x1a4, which is 0644. The length
  // 0x1a covers the ACL: 4 bytes of count, 12 of numbers, 4 of length and 6 of text.
  EXPECT_EQ(EncodeToHex(MakeFullRecord(4)),
            "800001fd"
            "01" +
                size + names + "000001a4" + times + "0000001a" + entries + extended);
  EXPECT_EQ(EncodeToHex(MakeFullRecord(5)),
            "800003fd"
            "01" +
                size + names + "000001a4" + times + "0000001a" + entries + "00000005" + extended);
  // Version 6 puts the ACL's flags before its count, so the length grows by 4 to 0x1e, and the
  // valid bits follow the bits. The allocation size goes right behind the size.
  EXPECT_EQ(EncodeToHex(MakeFullRecord(6)),
            "8000fffd"
            "01" +
                size + allocation + names + "000001a4" + times +
                "0000000000000190"
                "00000008"
                "0000001e"
                "00000009" +
                entries +
                "00000005"
                "00000007"
                "01"
                "00000003"
                "612f62"
                "00000002"
                "00000001"
                "ff" +
                extended);
  // What a server doesn't support stays out.
  EXPECT_EQ(EncodeToHex(MakeFullRecord(6), sftp_attr::kSize | sftp_attr::kBits, 0x4),
            "00000201"
            "01" +
                size +
                "00000004"
                "00000007");
  // Even an empty record has its type byte from version 4 on.
  EXPECT_EQ(EncodeToHex(SftpAttrib(4)),
            "00000000"
            "05");
}

TEST(SftpAttribWireTest, TimesOfVersion3ComeTogether) {
  // One flag covers both times here, so setting one must supply the other. After the flags are
  // cleared, the old 7 no longer counts, and both become 9.
  SftpAttrib record(3);
  record.SetModifyTime({7});
  EXPECT_EQ(EncodeToHex(record),
            "00000008"
            "00000007"
            "00000007");
  record.flags = 0;
  record.SetAccessTime({9});
  EXPECT_EQ(EncodeToHex(record),
            "00000008"
            "00000009"
            "00000009");

  // The seconds are unsigned in this version: fffffffe is a late date, not -2.
  SSHPacket packet = FromHex(
      "00000008"
      "00000001"
      "fffffffe");
  ASSERT_TRUE(record.Decode(packet));
  EXPECT_EQ(record.flags, sftp_attr::kAccessTime | sftp_attr::kModifyTime);
  EXPECT_EQ(record.modifyTime, (SftpAttribTime{0xFFFFFFFE}));
}

TEST(SftpAttribWireTest, ReadsWhatPeersSend) {
  SftpAttrib old(3);
  // The type comes from the permissions, as version 3 has no byte for it. Bits above the lower 16
  // are dropped: 0x1a1ff becomes 0xA1FF.
  SSHPacket link = FromHex(
      "00000004"
      "0001a1ff");
  ASSERT_TRUE(old.Decode(link));
  EXPECT_EQ(old.permissions, 0xA1FFu);
  EXPECT_EQ(old.type, SftpFileType::SymbolicLink);

  SftpAttrib fifth(5);
  SSHPacket allocated = FromHex(
      "00000600"
      "01"
      "0000000000000003"
      "00000009");
  ASSERT_TRUE(fifth.Decode(allocated));
  EXPECT_EQ(fifth.allocationSize, 3u);
  EXPECT_EQ(fifth.bits, 9u);
  // Version 5 doesn't send valid bits, so all of them count as valid.
  EXPECT_EQ(fifth.validBits, UINT32_MAX);

  SftpAttrib sixth(6);
  SSHPacket bits = FromHex(
      "00000200"
      "01"
      "00000005"
      "00000001");
  ASSERT_TRUE(sixth.Decode(bits));
  // Of the bits 5, only those in the valid bits 1 are kept.
  EXPECT_EQ(sixth.bits, 1u);

  // An entry that allows and one that audits.
  SftpAttrib listed(4);
  // The last three numbers of an entry: its flags, its mask and an empty name. With the type
  // before them that is 16 bytes, so two entries and the count make 0x24.
  const std::string entry =
      "00000000"
      "00000000"
      "00000000";
  SSHPacket list = FromHex(
      "00000040"
      "01"
      "00000024"
      "00000002"
      "00000000" +
      entry + "00000002" + entry);
  ASSERT_TRUE(listed.Decode(list));
  EXPECT_EQ(listed.acl.size(), 2u);
  // Version 4 doesn't send these flags; they are derived from the types of the entries.
  EXPECT_EQ(listed.aclFlags, 0x13u);
}

TEST(SftpAttribWireTest, RandomRecordsComeBack) {
  // A fixed seed, so a failure comes back on the next run.
  std::mt19937 random(20);
  const auto number = [&] { return static_cast<uint32_t>(random()); };
  const auto text = [&] {
    VUnicodeString made;
    for (uint32_t left = number() % 5; left > 0; --left) {
      // From 1 to 0xD7FF, which leaves out zero and the surrogates, as neither would survive as
      // text.
      made.Append(static_cast<wchar_t>(1 + number() % 0xD7FF));
    }
    return made;
  };
  for (int round = 0; round < 4000; ++round) {
    SftpAttrib record(3 + number() % 4);
    // Any mix of flags may occur, so fields are often filled in but not sent. That is why the
    // records are compared by their encoded form and not field by field.
    record.flags = number() & 0x8000FFFF;
    record.type = static_cast<SftpFileType>(number() % 10);
    record.size = uint64_t{number()} << 32 | number();
    record.allocationSize = number();
    record.uid = number(), record.gid = number();
    record.permissions = number();
    for (SftpAttribTime* time :
         {&record.accessTime, &record.createTime, &record.modifyTime, &record.changeTime}) {
      *time = {static_cast<int32_t>(number()), number() % 1'000'000'000};
    }
    record.owner = text(), record.group = text();
    record.aclFlags = number();
    for (uint32_t i = number() % 3; i > 0; --i) {
      record.acl.push_back({number(), number(), number(), text()});
    }
    record.bits = number(), record.validBits = number();
    record.mimeType = "text/plain", record.untranslatedName = "\x80\0";
    record.textHint = static_cast<uint8_t>(number()), record.linkCount = number();
    for (uint32_t i = number() % 3; i > 0; --i) {
      record.extended.push_back({"name", std::vector<uint8_t>(number() % 9, 0xAB)});
    }

    SSHPacket packet;
    record.Encode(packet);
    SftpAttrib decoded(record.version);
    ASSERT_TRUE(decoded.Decode(packet)) << record.flags;
    EXPECT_EQ(packet.GetRemaining(), 0u);
    // In version 6, decoding drops the bits that aren't valid.
    if (record.version >= 6) record.bits &= record.validBits;
    ASSERT_EQ(EncodeToHex(decoded), EncodeToHex(record)) << record.version << ' ' << record.flags;

    // Wherever a record is cut, Decode returns false instead of throwing.
    const size_t length = number() % packet.GetLength();
    SSHPacket cut = SSHPacket::View(packet.GetView().first(length));
    EXPECT_FALSE(SftpAttrib(record.version).Decode(cut)) << record.flags;
  }
}

TEST(SftpAttribWireTest, OfAServersExtensionsNothingIsKept) {
  SftpAttrib record(6);
  record.extended.resize(1000);
  // A capacity of 0 means that the memory is given back too; clearing the list alone would keep
  // room for 1000.
  EXPECT_EQ(ConvertFromServer(std::move(record), 3).extended.capacity(), 0u);
}

TEST(SftpAttribWireTest, CountsWithoutEntriesEndAtOnce) {
  // A count or length of ffffffff with nothing behind it must fail at once, without a loop or an
  // allocation of that size. The last record is complete, but its owner is the byte ff, which
  // isn't UTF-8.
  for (const char* hex : {"80000000"
                          "01"
                          "ffffffff",
                          "00000040"
                          "01"
                          "00000008"
                          "00000000"
                          "ffffffff",
                          "00000040"
                          "01"
                          "ffffffff",
                          "00000080"
                          "01"
                          "00000001"
                          "ff"
                          "00000000"}) {
    SSHPacket packet = FromHex(hex);
    EXPECT_FALSE(SftpAttrib(6).Decode(packet)) << hex;
  }
}
