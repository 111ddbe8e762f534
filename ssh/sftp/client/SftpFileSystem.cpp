#include "ssh/sftp/client/SftpFileSystem.h"

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/system/Paths.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/sftp/SftpAttribVersions.h"
#include "ssh/sftp/client/SftpClientMessages.h"

namespace SSH2 {

template <class T>
void SftpFileSystem::Ask(const char* name, const SSHPacket& data, T (*read)(SSHPacket&),
                         Sink<T> sink) {
  channel_->Extended(name, data, [=](const SftpReport& report, SSHPacket* reply) {
    if (report != 0) return sink(report, {});
    SSHPacket nothing;  // what a plain success says
    std::optional<T> value;
    try {
      value = read(reply ? *reply : nothing);
    } catch (const SSHPacketError&) {
      VUnicodeString text;
      text.FormatMessage(L"Invalid '%1!hs!' response.", name);
      return sink(SftpStatusToReport(SSH_FX_BAD_MESSAGE, text.c_str()), {});
    }
    sink(report, std::move(value));
  });
}

// ---- The server. ----

VReportMessageParams SftpFileSystem::GetServerInformation() const {
  const SftpServerInfo& info = channel_->GetServerInfo();
  const std::string version =
      channel_->IsClosed() ? "<Unknown>" : std::to_string(channel_->GetVersion());
  if (channel_->IsClosed() || info.vendorName.IsEmpty()) {
    return VReportMessageParams(msg::SftpServerVendorUnknown).With(version);
  }
  VReportMessageParams text(msg::SftpServerVendor);
  text.With(info.vendorName).With(info.productName).With(info.productVersion);
  text.AddFormattedInsert(L"%1!08x!", info.productBuild >> 32);
  text.AddFormattedInsert(L"%1!08x!", info.productBuild & UINT32_MAX);
  return text.With(version);
}

VUnicodeString SftpFileSystem::MakeValidName(const VUnicodeString& name) const {
  const auto& attributes = channel_->GetServerInfo().defaultFsAttributes;
  const VUnicodeString valid = VReplaceCharacters(name, L"/");
  return attributes ? VReplaceCharacters(valid, attributes->invalidCharacters) : valid;
}

// ---- Files and folders. ----

// Leaves out attributes that the version can't express. They are only wishes for a new file.
static void PutAttributes(SSHPacket& data, SftpAttrib& attributes, uint32_t version) {
  if (!ConvertForServer(attributes, version)) attributes.version = version;
  attributes.Encode(data);
}

void SftpFileSystem::CopyFile(const VString& from, const VString& to, bool overwrite,
                              SftpAttrib attributes, StatusSink sink) {
  SSHPacket data;
  data.PutString(from);
  data.PutString(to);
  data.PutBoolean(overwrite);
  PutAttributes(data, attributes, channel_->GetVersion());
  channel_->ExtendedForStatus("copy-file", data, std::move(sink));
}

void SftpFileSystem::GetTempFolder(NameSink sink) {
  channel_->ExtendedForName("get-temp-folder", SSHPacket(), std::move(sink));
}

void SftpFileSystem::MakeTempFolder(SftpAttrib attributes, NameSink sink) {
  SSHPacket data;
  PutAttributes(data, attributes, channel_->GetVersion());
  channel_->ExtendedForName("make-temp-folder", data, std::move(sink));
}

void SftpFileSystem::GetHomeDirectory(const VUnicodeString& user, NameSink sink) {
  if (user.IsEmpty()) {
    return channel_->RealPath(".", {}, SftpChannel::Check::StatAlways, std::move(sink));
  }
  SSHPacket data;
  data.PutUTF8String(user.c_str());
  channel_->ExtendedForName("home-directory", data, std::move(sink));
}

// ---- Hashes. ----

// Returns no digests if the algorithm is unknown here.
static SftpFileSystem::Hashes ReadHashes(SSHPacket& reply) {
  SftpFileSystem::Hashes hashes;
  reply.GetString(hashes.algorithm);
  const CryptUtils::Hasher hasher(hashes.algorithm.c_str());
  while (hasher && reply.GetRemaining() >= hasher.GetDigestSize()) {
    std::vector<uint8_t>& digest = hashes.digests.emplace_back(hasher.GetDigestSize());
    reply.GetBytes(digest.data(), digest.size());
  }
  return hashes;
}

void SftpFileSystem::CheckFile(const char* name, SSHPacket& data, const HashRequest& request,
                               Sink<Hashes> sink) {
  data.PutString(request.algorithms);
  data.PutUInt64(request.offset);
  data.PutUInt64(request.length);
  data.PutUInt32(request.blockSize);
  Ask<Hashes>(name, data, ReadHashes, [sink](const SftpReport& report, auto hashes) {
    if (!hashes || CryptUtils::Hasher(hashes->algorithm.c_str())) {
      return sink(report, std::move(hashes));
    }
    SftpReport unknown(msg::AlgorithmNotSupported);
    unknown.SetExtraValue(SSH_FX_OP_UNSUPPORTED);
    sink(unknown.With(MakePrintable(hashes->algorithm)), {});
  });
}

void SftpFileSystem::CheckFileName(const VString& path, const HashRequest& request,
                                   Sink<Hashes> sink) {
  SSHPacket data;
  data.PutString(path);
  CheckFile("check-file-name", data, request, std::move(sink));
}

void SftpFileSystem::CheckFileHandle(const SftpHandleRep& handle, const HashRequest& request,
                                     Sink<Hashes> sink) {
  SSHPacket data;
  data.PutString(handle.GetBytes());
  CheckFile("check-file-handle", data, request, std::move(sink));
}

// ---- Changes. ----

static std::vector<SftpFileSystem::Change> ReadChanges(SSHPacket& reply) {
  std::vector<SftpFileSystem::Change> changes;
  while (reply.GetRemaining() > 0) {
    SftpFileSystem::Change& change = changes.emplace_back();
    reply.GetByte(&change.kind);
    reply.GetString(change.name);
    if (change.kind == change.kRenamed) reply.GetString(change.newName);
  }
  return changes;
}

void SftpFileSystem::ReadDirectoryChanges(const SftpHandleRep& handle,
                                          Sink<std::vector<Change>> sink) {
  SSHPacket data;
  data.PutString(handle.GetBytes());
  Ask("read-directory-changes@" VENDOR_DOMAIN, data, ReadChanges, std::move(sink));
}

// ---- Volumes. ----

static SftpFileSystem::Space ReadStatvfs(SSHPacket& reply) {
  vfstat s;
  for (uint64_t* field :
       {&s.blockSize, &s.fragmentSize, &s.blocks, &s.freeBlocks, &s.availableBlocks, &s.files,
        &s.freeFiles, &s.availableFiles, &s.fileSystemId, &s.flags, &s.maximumNameLength}) {
    reply.GetUInt64(field);
  }
  return {s, s.blocks};
}

// 0 stands for what the server doesn't know.
static SftpFileSystem::Space ReadSpaceAvailable(SSHPacket& reply) {
  constexpr uint64_t kUsualUnit = 512, kManyFiles = 0x7FFFFFFF, kUsualNameLength = 255;
  uint64_t total, unused, userTotal, userUnused;
  uint32_t unit;
  for (uint64_t* bytes : {&total, &unused, &userTotal, &userUnused}) reply.GetUInt64(bytes);
  reply.GetUInt32(&unit);
  if (unit == 0) unit = kUsualUnit;
  if (total == 0) total = userTotal;
  if (userTotal == 0) userTotal = total;
  if (unused == 0) unused = userUnused;
  return {{.blockSize = unit,
           .fragmentSize = unit,
           .blocks = total / unit,
           .freeBlocks = unused / unit,
           .availableBlocks = unused / unit,
           .files = kManyFiles,
           .freeFiles = kManyFiles,
           .availableFiles = kManyFiles,
           .maximumNameLength = kUsualNameLength},
          userTotal / unit};
}

void SftpFileSystem::GetSpaceAvailable(const VString& path, Sink<Space> sink) {
  SSHPacket data;
  data.PutString(path);
  if (channel_->GetServerInfo().IsExtensionSupported("space-available")) {
    return Ask("space-available", data, ReadSpaceAvailable, std::move(sink));
  }
  Ask("statvfs@openssh.com", data, ReadStatvfs, std::move(sink));
}

static SftpFileSystem::Volumes ReadVolumes(SSHPacket& reply) {
  SftpFileSystem::Volumes volumes;
  while (reply.GetRemaining() > 0) {
    VVolumeIterator::VolumeInformation& volume = volumes.emplace_back();
    for (VUnicodeString* text : {&volume.device, &volume.label, &volume.directory, &volume.type}) {
      reply.GetUTF8String(*text, /*sanitize=*/false);
    }
    for (uint32_t* number : {&volume.serial, &volume.maxNameLength, &volume.kind, &volume.flags}) {
      reply.GetUInt32(number);
    }
    reply.GetBoolean(&volume.isQueried);
  }
  return volumes;
}

void SftpFileSystem::GetVolumeInformation(const VString& path, Sink<Volumes> sink) {
  SSHPacket data;
  if (!path.IsEmpty()) data.PutString(path);
  Ask("get-volume-information@" VENDOR_DOMAIN, data, ReadVolumes, std::move(sink));
}

// ---- The session's user. ----

static constexpr char kSwitchUser[] = "sftp-su@" VENDOR_DOMAIN;
enum : uint8_t { kSwitch = 0, kRevert = 1 };

void SftpFileSystem::SwitchUser(const VUnicodeString& user, const VUnicodeString& password,
                                StatusSink sink) {
  SSHPacket payload(0, /*sensitive=*/true), data(0, /*sensitive=*/true);
  payload.PutByte(kSwitch);
  payload.PutUTF8String(user.c_str());
  payload.PutUTF8String(password.c_str());
  data.PutPacket(payload);
  channel_->ExtendedForStatus(kSwitchUser, data, std::move(sink));
}

void SftpFileSystem::RevertUser(StatusSink sink) {
  const uint8_t payload[] = {kRevert};
  SSHPacket data;
  data.PutString(SSHPacket::Bytes(payload));
  channel_->ExtendedForStatus(kSwitchUser, data, std::move(sink));
}

}  // namespace SSH2
