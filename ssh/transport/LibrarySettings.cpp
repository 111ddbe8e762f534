/*
 * Keeps one set of library settings for the whole process behind plain functions. Nothing here
 * locks, so the setters must be done before other threads read. GetIdentification returns a
 * reference into the shared settings, which a later setter changes.
 */
#include "ssh/transport/LibrarySettings.h"

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/system/VTime.h"
#include "Library/VUtils/text/FormatText.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {
namespace {

constexpr uint64_t kDefaultRekeyLimit = 1 << 30;

struct Settings {
  Identification server, client;
  uint64_t serverRekeyLimit = kDefaultRekeyLimit;
  uint64_t initDuration = 0;
};

// Made on the first call, so it doesn't depend on the order in which globals are initialized.
Settings& GetSettings() {
  static Settings settings;
  return settings;
}

}  // namespace

void SetServerIdentification(const char* name, const char* version, const char* comment) {
  GetSettings().server = {name, version, comment};
}

void SetClientIdentification(const char* name, const char* version) {
  GetSettings().client = {name, version, {}};
}

const Identification& GetIdentification(bool isServer) {
  return isServer ? GetSettings().server : GetSettings().client;
}

void SetRekeyLimitMiB(uint64_t mebibytes) {
  // 1024 gives 1 GiB, the same as the default. Zero stays zero, which CountTraffic takes as no
  // limit.
  GetSettings().serverRekeyLimit = mebibytes << 20;
}

uint64_t GetRekeyByteLimit(bool isServer) {
  return isServer ? GetSettings().serverRekeyLimit : kDefaultRekeyLimit;
}

void SetInitDuration(uint64_t duration) {
  GetSettings().initDuration = duration;
}

uint64_t GetInitDuration() {
  return GetSettings().initDuration;
}

std::wstring GetLibraryVersionText() {
  const ProductVersion& version = kProductVersion;
  return VFormatText(0, L"%1!u!.%2!u!.%3!u!.%4!u!", version.major, version.minor, version.patch,
                     version.build);
}

VReportMessageParams GetLibraryVersionMessage(bool withTiming) {
  VReportMessageParams message(withTiming ? msg::LibraryVersionWithTiming : msg::LibraryVersion);
  message.With(GetLibraryVersionText());
  if (withTiming) {
    // The division drops the rest, so a start of less than a millisecond shows as 0.
    message.AddFormattedInsert(L"%1!I64u!", GetInitDuration() / kFileTimeMillisecond);
  }
  return message;
}

}  // namespace SSH2
