#pragma once

#include "server/vfs/FileSystemHandle.h"

// The file of the browser client's speed test, which is on no disk: a pattern of letters that goes
// on from read to read, whatever their offsets. No transfer is recorded.
class SpeedTestHandle final : public IFileHandle {
 public:
  static constexpr std::string_view kPrefix = "/MarvossSpeedTest/";  // the size follows

  explicit SpeedTestHandle(VirtualFileSystem& owner) : IFileHandle(owner) {}

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void WriteData(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t) override { return {}; }

 private:
  size_t patternPosition_ = 0;
};
