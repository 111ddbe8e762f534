#include "httpsd/methods/SpeedTestHandle.h"

#include <algorithm>

#include "Library/VUtils/messages/PlatformMessages.h"

void SpeedTestHandle::Read(std::span<uint8_t> buffer, uint64_t, Counting, Completion<size_t> done) {
  constexpr std::string_view kPattern =
      "AaBbCcDdEeFfGgHhIiJjKkLlMmNnOoPpQqRrSsTtUuVvXxYyZz0123456789";
  for (std::span rest = buffer; !rest.empty();) {
    const std::string_view piece = kPattern.substr(patternPosition_, rest.size());
    std::ranges::copy(piece, rest.begin());
    rest = rest.subspan(piece.size());
    patternPosition_ = (patternPosition_ + piece.size()) % kPattern.size();
  }
  done({}, buffer.size());
}

void SpeedTestHandle::WriteData(SSH2::SSHPacket::Bytes, uint64_t, StatusCompletion done) {
  done(Status(msg::CallNotImplemented));
}

void SpeedTestHandle::Stat(uint32_t, AttribCompletion done) {
  done(Status(msg::CallNotImplemented), std::nullopt);
}

void SpeedTestHandle::ApplyAttributes(const SSH2::SftpAttrib&, StatusCompletion done) {
  done(Status(msg::CallNotImplemented));
}
