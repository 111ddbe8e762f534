#pragma once

#include <cstdint>

// How a file is opened: the flags and access bits of SFTP versions 5 and 6.
namespace open_flag {
enum : uint32_t {
  kDispositionMask = 0x7,
  kCreateNew = 0,
  kCreateTruncate = 1,
  kOpenExisting = 2,
  kOpenOrCreate = 3,
  kTruncateExisting = 4,
  kAppend = 0x8,
  kAppendAtomic = 0x10,
  kTextMode = 0x20,
  // Others may not do this meanwhile. The server heeds only kBlockWrite: an upload locks its file.
  kBlockRead = 0x40,
  kBlockWrite = 0x80,
  kBlockDelete = 0x100,
};
}  // namespace open_flag

constexpr bool IsCreating(uint32_t openFlags) {
  const uint32_t disposition = openFlags & open_flag::kDispositionMask;
  return disposition == open_flag::kCreateNew || disposition == open_flag::kCreateTruncate ||
         disposition == open_flag::kOpenOrCreate;
}

constexpr bool IsEmptying(uint32_t openFlags) {
  const uint32_t disposition = openFlags & open_flag::kDispositionMask;
  return disposition == open_flag::kCreateTruncate || disposition == open_flag::kTruncateExisting;
}

namespace file_access {
enum : uint32_t {
  kReadData = 0x1,
  kWriteData = 0x2,
  kAppendData = 0x4,
  kReadAttributes = 0x80,
  kWriteAttributes = 0x100,
  kReadAcl = 0x20000,
  kExecute = 0x1200A0,
  kAll = 0x1F01FF,
  kGenericAll = 0x10000000,
  kGenericExecute = 0x20000000,
  kGenericWrite = 0x40000000,
  kGenericRead = 0x80000000,
  kGenericMask = 0xF0000000,
  // The complete masks that clients send for reading and for writing.
  kRead = 0x120089,
  kWrite = 0x120116,
};
}  // namespace file_access

constexpr bool IsWriting(uint32_t access) {
  return (access & (file_access::kWriteData | file_access::kAppendData)) != 0;
}

constexpr bool IsOnlyAppending(uint32_t access) {
  return IsWriting(access) && !(access & file_access::kWriteData);
}

// How a file is opened in versions 3 and 4.
namespace old_open_flag {
enum : uint32_t {
  kReading = 0x1,
  kWriting = 0x2,
  kAppending = 0x4,
  kCreating = 0x8,
  kTruncating = 0x10,
  kExclusive = 0x20,
  kText = 0x40,
};
}  // namespace old_open_flag

// Replaces the generic bits with those that they stand for.
uint32_t ExpandGenericAccess(uint32_t access);

uint32_t ToOldOpenFlags(uint32_t access, uint32_t flags);
