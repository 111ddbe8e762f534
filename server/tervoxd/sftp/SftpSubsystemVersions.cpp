// How both sides agree on a version, and what they tell of themselves.

#include <algorithm>
#include <system_error>

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/ServerConfig.h"
#include "server/tervoxd/sftp/SftpPause.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"

using namespace SSH2;

// Handles the start of an SFTP session, from the client's INIT to the server's VERSION reply, and
// the later requests by which a client selects a version or names its vendor. INIT fixes a
// version, reads the client's extension pairs and sets up the roots, and only then is VERSION
// sent, as its list of extensions depends on all of these. The state shared with the other
// requests is version_, requestVersion_ and maySelectVersion_. Failures in this phase close the
// session.
static constexpr uint32_t kVersionOfOpenSsh = 3, kNewestVersion = 6;

static constexpr char kVersions[] =
    "3,4,5,6,draft-ietf-secsh-filexfer-11@" VENDOR_DOMAIN ",partial-v6@" VENDOR_DOMAIN;

void SftpSubsystem::AnswerInit(SSHPacket& init) {
  uint32_t offered;
  init.GetUInt32(&offered);
  isInitialized_ = true;
  Trace(msg::InitRequested);
  if (offered > kNewestVersion) Log(msg::SftpClientIsNewer);
  Log(msg::SftpInitialized, offered);
  if (!ChooseVersion(offered)) return Close();

  if (version_ >= 3) {
    // Reading past the last pair must end the loop, not raise an error.
    const SSHPacketNoThrowScope noThrow(init);
    VString name;
    SSHPacket::Bytes data;
    while (init.GetString(name)) {
      if (!init.GetStringInPlace(&data)) {
        // A name without data means that the rest can't be split into pairs. What was read so far
        // stays valid, and the session goes on.
        Log(msg::SftpExtensionWithoutData, name);
        break;
      }
      ReadExtensionPair(name, data);
    }
  }
  SetUpRoots();
}

// Takes the lower of what the client offers and what the server allows it, unless the
// configuration forces a version. For example, an offer of 6 gives 6 if knowsVersion4_ is set and
// 3 if not, and an offer of 2 stays 2.
bool SftpSubsystem::ChooseVersion(uint32_t offered) {
  const uint32_t forced = session_->GetConfig()->ForceSftpVersion;
  // OpenSSH's own client knows only version 3. If it seems to offer a newer one, another program is
  // using `ssh` for its connection. This program gets version 3, too: with a newer version it would
  // see question marks in names if it runs without a locale.
  SetVersion(std::min(offered, knowsVersion4_ ? kNewestVersion : kVersionOfOpenSsh));
  // Zero means that no version is forced.
  if (forced == 0) return true;
  if (offered < forced) {
    VReportMessageParams refusal(msg::SftpVersionForced);
    AddInsert(refusal, forced);
    // INIT has no request id, so 0 stands in its place.
    SendStatus(/*id=*/0, SSH_FX_FAILURE, refusal);
    Log(msg::SftpVersionForcedLog, forced);
    return false;
  }
  SetVersion(forced);
  // AnswerVersionSelect could otherwise leave the forced version. PutExtensions then doesn't offer
  // a choice either.
  maySelectVersion_ = false;
  return true;
}

// Keeps the versions of requests and replies and that of the file system's attributes equal. Only
// "partial-v6" in AnswerVersionSelect lets requestVersion_ differ.
void SftpSubsystem::SetVersion(uint32_t version) {
  version_ = requestVersion_ = version;
  files_->SetAttributeVersion(version);
}

void SftpSubsystem::SetUpRoots() {
  try {
    // Just a trial: the object is destroyed at once. If the server can't act as the user, this
    // throws, and the session ends before any root is set up.
    const Impersonator attempt(*user_);
  } catch (const std::system_error& error) {
    Log(msg::SftpImpersonationFailed, Status(static_cast<uint32_t>(error.code().value())));
    return Close();
  }
  Log(msg::SftpSendingVersion, version_);
  if (files_->IsReady()) return SendVersion();  // the client has sent INIT again
  files_->SetupConfiguredRoots(
      [this, pause = Pause(*this)](const Status&, const Status& forClient) {
        // The second status is the one meant for the client. On failure its text goes to the error
        // stream of the channel, as no VERSION has been sent that could begin a normal SFTP reply.
        if (forClient) return SendVersion();
        const VString text = VUnicodeToUTF8(forClient.GetReport().GetSingleLineText());
        if (IChannel* const channel = packets_->GetChannel()) {
          channel->SendExtendedData(
              kExtendedDataStderr, {reinterpret_cast<const uint8_t*>(text.c_str()), text.length()});
        }
        Close();
      });
}

// ---- What the server tells. ----

void SftpSubsystem::SendVersion() {
  constexpr size_t kUsualSize = 2048;
  const auto reply = MakeObject<SSHPacket>(kUsualSize);
  // The first four bytes of a packet are its length, and this zero holds their place. MakeReply
  // isn't used because VERSION has no request id.
  reply->PutUInt32(0);
  reply->PutByte(SSH_FXP_VERSION);
  reply->PutUInt32(version_);
  if (version_ >= 3) PutExtensions(*reply);
  Send(reply);
}

void SftpSubsystem::PutExtensions(SSHPacket& version) const {
  const auto put = [&version](const char* name, const auto& data) {
    version.PutString(name);
    version.PutString(data);
  };
  // Some extensions have a string as their data, which brings a length of its own.
  const auto putAsString = [&put](const char* name, const char* text) {
    SSHPacket string;
    // The text thus gets two lengths: "\n" becomes five bytes, a length of 1 and the character,
    // and put adds the length 5 in front.
    string.PutString(text);
    put(name, string.GetView());
  };

  putAsString("newline@" VENDOR_DOMAIN, "\n");
  if (version_ >= 4) put("newline", "\n");

  constexpr uint32_t kCasePreserved = 0x1, kCaseSensitive = 0x2;
  SSHPacket fileSystem;
  fileSystem.PutUInt32(kCasePreserved | kCaseSensitive);
  fileSystem.PutString("/");
  fileSystem.PutUInt32(0);
  put("default-fs-attribs@" VENDOR_DOMAIN, fileSystem.GetView());

  put("posix-rename@openssh.com", "1");
  put("supported", ListCapabilities(/*isSupported2=*/false).GetView());
  put("supported2", ListCapabilities(/*isSupported2=*/true).GetView());

  SSHPacket vendor;
  vendor.PutString("Marvoss Software, Inc.");
  vendor.PutString("Tervox");
  vendor.PutUTF8String(FormatVersionText(kProductVersion).c_str());
  // These three numbers fill eight bytes, which a reader can take as one 64-bit build number, as
  // LogVendor does. Version 9.2 with build 5 gives 0x0009000200000005.
  vendor.PutUInt16(kProductVersion.major);
  vendor.PutUInt16(kProductVersion.minor);
  vendor.PutUInt32(kProductVersion.build);
  put("vendor-id", vendor.GetView());

  // The choice is offered just while AnswerVersionSelect would accept it. The two forms differ in
  // the inner length that putAsString adds.
  if (maySelectVersion_ && wantsVersionsAsPlainString_) put("versions", kVersions);
  if (maySelectVersion_ && !wantsVersionsAsPlainString_) putAsString("versions", kVersions);
  put("statvfs@openssh.com", "2");
  put("limits@openssh.com", "1");
  put("hardlink@openssh.com", "1");
  put("fsync@openssh.com", "1");
  // The account numbers of another server stand for other accounts here.
  const bool areAllLocal = std::ranges::all_of(files_->GetRoots(), &VirtualDirectory::isLocal);
  if (areAllLocal) put("users-groups-by-id@openssh.com", "1");
}

// Builds the data of "supported" and "supported2". They begin alike, but the second has more
// fields and a count before the names, while in the first the names run to the end.
SSHPacket SftpSubsystem::ListCapabilities(bool isSupported2) const {
  SSHPacket list;
  list.PutUInt32(kSupportedAttributes);
  list.PutUInt32(0);  // attribute bits
  list.PutUInt32(kSupportedOpenFlags);
  list.PutUInt32(isSupported2 ? 0 : uint32_t{file_access::kAll});
  list.PutUInt32(kOfferedLength);
  if (isSupported2) {
    list.PutUInt16(0);  // ways to block others from an open file
    list.PutUInt16(0);  // and to lock parts of it
    list.PutUInt32(0);  // extensions of attributes
    // The one more is "check-file", which is added after the loop. The count must match the names
    // that follow, or the client would misread the list.
    list.PutUInt32(static_cast<uint32_t>(kExtensions.size()) + 1);
  }
  for (const ExtensionType& extension : kExtensions) list.PutString(extension.name);
  list.PutString("check-file");  // the drafts' name for both check-file requests
  return list;
}

// ---- What the client chooses. ----

void SftpSubsystem::AnswerVersionSelect(uint32_t id, SSHPacket& request) {
  // A client that asks although the choice is closed gets a failure, and the session ends.
  if (!maySelectVersion_) {
    SendStatus(id, SSH_FX_FAILURE, VReportMessageParams(msg::SftpRenegotiation));
    Log(msg::SftpRenegotiationLog);
    return Close();
  }
  VString name;
  {
    const SSHPacketNoThrowScope noThrow(request);
    request.GetString(name);
  }
  Log(msg::SftpVersionSelected, name);

  if (name == "partial-v6@" VENDOR_DOMAIN) {
    // Only requests are read as version 6 from here on. Replies keep the layout of version_.
    requestVersion_ = 6;
  } else if (name == "draft-ietf-secsh-filexfer-11@" VENDOR_DOMAIN) {
    SetVersion(6);
  } else if (name.length() == 1 && name[0] >= '3' && name[0] <= '6') {
    SetVersion(name[0] - '0');
  } else {
    SendStatus(id, SSH_FX_BAD_MESSAGE, VReportMessageParams(msg::SftpNotSupported));
    Log(msg::SftpVersionNotSupported);
    return Close();
  }
  SendStatus(id, Status());
}

void SftpSubsystem::AnswerVendorId(uint32_t id, SSHPacket& request) {
  LogVendor(request);
  SendStatus(id, Status());
}

void SftpSubsystem::LogVendor(SSHPacket& fields) const {
  VUnicodeString name, product, version;
  for (VUnicodeString* const text : {&name, &product, &version}) {
    fields.GetUTF8String(*text, /*sanitize=*/false);
  }
  uint64_t build;
  // The build number is the last field. If it can't be read, the record is left out.
  if (!fields.GetUInt64(&build)) return;
  VReportMessageParams message = MakeMessage(msg::SftpClientVendor, name, product, version);
  // The number is logged as two halves of eight hexadecimal digits, as these inserts format 32
  // bits each: 0x100000002 becomes 00000001 and 00000002.
  message.AddFormattedInsert(L"%1!08x!", build >> 32);
  message.AddFormattedInsert(L"%1!08x!", build & UINT32_MAX);
  LogReport(topic::kFiles, message);
}
