#include "ssh/sftp/SftpOpenFlags.h"

uint32_t ExpandGenericAccess(uint32_t access) {
  using namespace file_access;
  uint32_t expanded = access & ~kGenericMask;
  if (access & kGenericRead) expanded |= kRead;
  if (access & kGenericWrite) expanded |= kWrite;
  if (access & kGenericExecute) expanded |= kExecute;
  if (access & kGenericAll) expanded |= kAll;
  return expanded;
}

uint32_t ToOldOpenFlags(uint32_t access, uint32_t flags) {
  using namespace old_open_flag;
  // Data, appending, named attributes, attributes, the access list and the owner.
  constexpr uint32_t kAnyWriting = 0xC0116;
  static constexpr uint32_t kByDisposition[open_flag::kDispositionMask + 1] = {
      kCreating | kExclusive, kCreating | kTruncating, 0, kCreating, kTruncating,
      kCreating | kTruncating};

  uint32_t old = kByDisposition[flags & open_flag::kDispositionMask];
  if (access & kAnyWriting) old |= kWriting;
  // A server that only takes uploads refuses a client that asks to read too.
  if (access & file_access::kReadData || !(old & kWriting)) old |= kReading;
  if (flags & (open_flag::kAppend | open_flag::kAppendAtomic)) old |= kAppending;
  if (flags & open_flag::kTextMode) old |= kText;
  return old;
}
