/*
 * Checks how a peer's identification line is split into name, version and comments, and which
 * capabilities follow from them. Each expected set starts from kDefault, with bits added or
 * removed for software known to differ. The second test covers the opposite direction, the line
 * that is sent to the peer.
 */
#include "ssh/packet/RemoteIdentification.h"

#include <gtest/gtest.h>

#include "ssh/packet/SshMessages.h"

using namespace SSH2;

TEST(RemoteIdentification, ReadsThePeersLine) {
  using enum Capability;
  constexpr uint32_t kTargetFirst = CapabilityWord(SymlinkTakesTargetFirst);
  constexpr uint32_t kOpenSsh = CapabilityWord(CertificateAlgorithms) | kTargetFirst;
  constexpr uint32_t kNewSftp = CapabilityWord(SftpVersion4);
  constexpr uint32_t kNewKex = CapabilityWord(Rekey, NewGroupExchange);
  constexpr uint32_t kLinkFirst = CapabilityWord(SymlinkInDraftOrder);
  constexpr uint32_t kDefault = IRemoteCapabilities::kDefault;
  const struct {
    const char* line;
    uint32_t error;
    const char* name;
    const char* version;
    const char* comments;
    uint32_t capabilities = kDefault;
  } cases[] = {
      {"SSH-2.0-OpenSSH_9.2p1 Debian-2", 0, "OpenSSH", "9.2p1", "Debian-2",
       (kDefault | kOpenSsh) & ~kNewSftp},
      {"SSH-2.0-mod_sftp", 0, "mod_sftp", "", "", (kDefault | kTargetFirst) & ~kNewSftp},
      {"SSH-1.99-OpenSSH_2.3.0", 0, "OpenSSH", "2.3.0", "", kDefault & ~kNewKex},
      {"SSH-2.0-OpenSSH_2.5.2p2", 0, "OpenSSH", "2.5.2p2", "", kDefault & ~kNewKex},
      {"SSH-2.0-OpenSSH_2.5.3", 0, "OpenSSH", "2.5.3", "", (kDefault | kOpenSsh) & ~kNewSftp},
      {"SSH-2.0-2.1.0_7 old", 0, "", "2.1.0.7", "old", kDefault & ~CapabilityWord(LongSha1MacKeys)},
      {"SSH-2.0-AsyncSSH_2.10.1", 0, "AsyncSSH", "2.10.1", "", kDefault | kLinkFirst},
      {"SSH-2.0-libssh_0.10.6", 0, "libssh", "0.10.6", "", kDefault | kLinkFirst},
      {"SSH-2.0-libssh-0.5.2", 0, "libssh-", "0.5.2", "", kDefault | kLinkFirst},
      {"SSH-2.0-libssh2_1.10.0", 0, "libssh", "2.1.10.0", ""},
      {"SSH-2.0-phpseclib_3.0 (gmp)", 0, "phpseclib", "3.0", "(gmp)", kDefault | kLinkFirst},
      {"SSH-2.0-ssh2js1.17.0", 0, "ssh", "2js1.17.0", "", kDefault | kLinkFirst},
      {"SSH-2.0-Plain", 0, "Plain", "", ""},
      {"SSH-2.0-evil\x1b[2J\xFF_1 ", 0, "evil.[", "2J..1", ""},
      {"SSH-1.5-Cisco-1.25", msg::ProtocolVersionMismatch, "Cisco-", "1.25", ""},
      {"SSH-2.0-", msg::IdentificationInvalid, "", "", ""},
      {"SSH-2.0", msg::IdentificationInvalid, "", "", ""},
      {"HTTP/1.1-x-y", msg::IdentificationInvalid, "", "", ""},
      {"", msg::IdentificationInvalid, "", "", ""},
  };
  for (const auto& expected : cases) {
    RemoteIdentification peer;
    VReportMessageParams error;
    // A refused line may still have been split, as the SSH-1.5 case shows with its name and
    // version. Its capabilities stay at the default.
    EXPECT_EQ(ParseRemoteIdentification(peer, expected.line, error), expected.error == 0);
    EXPECT_EQ(error.GetMessageId(), expected.error) << expected.line;
    EXPECT_EQ(peer.GetSoftwareName(), expected.name);
    EXPECT_EQ(peer.GetSoftwareVersion(), expected.version);
    EXPECT_EQ(peer.comments, expected.comments);
    EXPECT_EQ(peer.capabilities, expected.capabilities) << expected.line;
  }
}

TEST(RemoteIdentification, BuildsItsOwnLine) {
  EXPECT_EQ(BuildIdentificationString("keyassist", "2.1.0", "(build 17)"),
            "SSH-2.0-keyassist_2.1.0 (build 17)");
  // The underscore is written just between a name and a version, so a missing part leaves no stray
  // separator.
  EXPECT_EQ(BuildIdentificationString("", "2.1.0", ""), "SSH-2.0-2.1.0");
  EXPECT_EQ(BuildIdentificationString("name", "", ""), "SSH-2.0-name");
  // A line break let through here would end the identification early. Bytes outside ASCII are
  // dropped as well, so both bytes of the "é" go.
  EXPECT_EQ(BuildIdentificationString("a\r\nb\xC3\xA9", "", ""), "SSH-2.0-ab");
  // The protocol allows 255 characters including the final CR and LF, which leaves 253 for the
  // text.
  EXPECT_EQ(BuildIdentificationString(std::string(300, 'n'), "1", "").length(), 253u);
}
