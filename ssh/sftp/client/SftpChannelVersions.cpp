// How both sides agree on a version, and what they tell of themselves.

#include <algorithm>

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/text/NumberText.h"
#include "ssh/sftp/client/SftpChannel.h"
#include "ssh/transport/LibrarySettings.h"

namespace SSH2 {

static constexpr uint32_t kNewestVersion = 6;

uint32_t SftpChannel::GetOfferedVersion() const {
  if (pump_.Has(kVersion4Server)) return 4;
  uint32_t requested;
  if (VParseUInt32(options_.requestedVersion.c_str(), &requested)) {
    return std::min(requested, kNewestVersion);
  }
  return pump_.CanDoSftpVersion4() ? kNewestVersion : 3;
}

void SftpChannel::OnVersion(SSHPacket& packet) {
  uint32_t version;
  packet.GetUInt32(&version);
  pump_.Trace(kLevelEvents, L"RECV : Server Sftp Version: %1!u!", version);
  if (version_ != 0 || version == 0 || version > kNewestVersion) throw SSHPacketError();
  version_ = version;

  const SSHPacketNoThrowScope noThrow(packet);
  VString name;
  for (SSHPacket data; version_ >= 3 && packet.GetString(name) && packet.GetSubPacket(data);) {
    info_.ReadExtension(name, data, pump_);
  }
  if (!options_.asksForRoots) info_.roots.clear();
  SelectVersion();
  info_.TakeDefaults(version_);
  if (version_ >= 3 && options_.sendsOwnRequests && pump_.HandlesUnknownSftpExtensions()) {
    SendOwnRequests();
  }
  ReleaseStartupHold();
}

// Sends "version-select", which must be the first request.
void SftpChannel::SelectVersion() {
  // After version 3, Green End's server converts names by its locale, which is often "C", and
  // doesn't list a folder with a name that it can't convert.
  const bool losesNames = info_.productName == L"Green End SFTP Server";
  const bool needsBytes = losesNames && options_.requestedVersion.IsEmpty();
  const SftpVersionChoice choice =
      needsBytes ? ChooseSftpVersion(info_.versions, "3", version_, 3)
                 : ChooseSftpVersion(info_.versions, options_.requestedVersion, version_,
                                     GetOfferedVersion());
  if (choice.entry.IsEmpty()) return;
  pump_.Trace(kLevelEvents, L"SELECT-NEW-VERSION: %1!hs!", choice.entry);
  SSHPacket data;
  data.PutString(choice.entry);
  ExtendedForStatus("version-select", data, [this](const SftpReport& report) {
    pump_.Trace(kLevelEvents, L"RECV : version-select-reply: %1!ls!",
                report.GetSingleLineTextTrimmed());
  });
  version_ = choice.version;
}

static SSHPacket DescribeClient() {
  const Identification& own = GetIdentification(/*isServer=*/false);
  SSHPacket data;
  data.PutString("Marvoss Software, Inc.");
  data.PutString(own.name);
  data.PutString(own.version);
  data.PutUInt16(kProductVersion.major);
  data.PutUInt16(kProductVersion.minor);
  data.PutUInt32(kProductVersion.build);
  return data;
}

void SftpChannel::SendOwnRequests() {
  const auto self = SftpChannelPointer::Retain(this);
  SSHPacket wantsRoots;
  wantsRoots.PutBoolean(options_.asksForRoots);
  ++startupHold_;
  Extended("fs-multiple-roots-supported@" VENDOR_DOMAIN, wantsRoots,
           [this, self](const SftpReport& report, SSHPacket* reply) {
             pump_.Trace(kLevelEvents, L"RECV : fs-multiple-roots-supported reply: %1!u!",
                         static_cast<uint32_t>(report.GetExtraValue()));
             if (report != 0) options_.asksForRoots = false;
             if (reply && options_.asksForRoots) info_.ReadRoots(*reply);
             ReleaseStartupHold();
           });
  pump_.Trace(kLevelEvents, L"SEND : fs-multiple-roots-supported request[%1]",
              options_.asksForRoots ? L"On" : L"Off");

  if (options_.asksForOpenEx) {
    ++startupHold_;
    ExtendedForStatus("openex@" VENDOR_DOMAIN, SSHPacket(),
                      [self](const SftpReport&) { self->ReleaseStartupHold(); });
    pump_.Trace(kLevelEvents, L"SEND : openex@" VENDOR_DOMAIN " request");
  }
  if (info_.hasLimits) {
    Extended("limits@openssh.com", SSHPacket(),
             [self](const SftpReport&, SSHPacket* reply) { self->OnLimits(reply); });
    pump_.Trace(kLevelEvents, L"SEND : limits@openssh.com request");
  }
  ExtendedForStatus("vendor-id", DescribeClient(), [](const SftpReport&) {});
  pump_.Trace(kLevelEvents, L"SEND : vendor-id request");
}

void SftpChannel::OnLimits(SSHPacket* reply) {
  uint64_t packet, read, write, handles;
  if (!reply || reply->GetRemaining() < 4 * sizeof(uint64_t)) {
    return pump_.Trace(kLevelEvents, L"RECV : limits@openssh.com failed");
  }
  for (uint64_t* limit : {&packet, &read, &write, &handles}) reply->GetUInt64(limit);
  pump_.Trace(kLevelEvents,
              L"RECV : limits@openssh.com reply: max packet %1!I64u!, max read %2!I64u!, "
              L"max write %3!I64u!, max handles %4!I64u!",
              packet, read, write, handles);
  if (read <= UINT32_MAX) info_.maxReadSize = static_cast<uint32_t>(read);
  if (write <= UINT32_MAX) info_.maxWriteSize = static_cast<uint32_t>(write);
}

void SftpChannel::ReleaseStartupHold() {
  const auto sink = sink_;
  if (--startupHold_ == 0 && sink) sink->OnReady();
}

// ---- What requests to this server may look like. ----

bool SftpChannel::UsesUtf8Names() const {
  return options_.usesUtf8Names.value_or(version_ > 3 || pump_.Has(kCrLfServer));
}

uint32_t SftpChannel::GetMaxReadLength() const {
  if (info_.maxReadSize != 0) return std::min(info_.maxReadSize, kLongestData);
  const IChannel* const channel = GetChannel();
  return channel ? channel->GetLocalMaxData() : kLongestData;
}

uint32_t SftpChannel::GetMaxWriteLength() const {
  constexpr uint32_t kHeaderSize = 29, kAcceptedByAll = 32 << 10;
  const IChannel* const channel = GetChannel();
  const uint32_t room = channel ? channel->GetRemoteMaxData() : 0;
  return room > kHeaderSize ? std::min(room - kHeaderSize, kAcceptedByAll) : kAcceptedByAll;
}

uint32_t SftpChannel::GetServerWriteLimit() const {
  return std::max(std::min(info_.maxWriteSize, kLongestData), GetMaxWriteLength());
}

}  // namespace SSH2
