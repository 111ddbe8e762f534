#include "server/remote/RemoteAnswers.h"

#include "server/vfs/SystemPath.h"
#include "ssh/sftp/SftpAttribVersions.h"

using namespace SSH2;

Status ToStatus(const SftpReport& report) {
  return Status(report);
}

SftpChannel::StatusSink ToStatusSink(StatusCompletion done) {
  return [done = std::move(done)](const SftpReport& report) { done(ToStatus(report)); };
}

SftpChannel::StatSink ToStatSink(AttribCompletion done, uint32_t version) {
  return [done = std::move(done), version](const SftpReport& report, auto attributes) {
    if (attributes) attributes = ConvertFromServer(std::move(*attributes), version);
    done(ToStatus(report), std::move(attributes));
  };
}

bool ToServerPath(const SftpChannel& channel, VString& path) {
  std::string native;
  if (channel.UsesUtf8Names()) {
    path = ToPeerPath(path);
  } else if (ToSystemPath(path, native)) {
    path = VString(native);
  } else {
    return false;
  }
  return true;
}

VString FromServerPath(const SftpChannel& channel, const VString& path) {
  return channel.UsesUtf8Names() ? FromPeerPath(path) : FromSystemPath(path);
}
