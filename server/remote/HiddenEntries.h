#pragma once

#include "ssh/sftp/SftpAttrib.h"

// For a listing without the files that the other server marks as hidden or as the system's. The
// daemons list all.

namespace listed {
enum : uint32_t { kHidden = 0x1, kSystem = 0x2 };
}

// `wanted` are bits of `listed`.
inline bool IsListed(const SSH2::SftpAttrib& entry, uint32_t wanted) {
  constexpr uint32_t kSystemBit = 0x2, kHiddenBit = 0x4, kFirstVersionWithBits = 5;
  if (entry.version < kFirstVersionWithBits || !entry.Has(SSH2::sftp_attr::kBits)) return true;
  const uint32_t unwanted =
      (wanted & listed::kHidden ? 0 : kHiddenBit) | (wanted & listed::kSystem ? 0 : kSystemBit);
  return !(entry.bits & unwanted);
}
