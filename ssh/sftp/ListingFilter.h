#pragma once

#include "ssh/sftp/SftpAttrib.h"

namespace SSH2 {

// What a listing of a remote folder shows besides ordinary entries. No program uses this yet, only
// its tests.
namespace listing_mode {
enum : uint32_t { kHidden = 0x1, kSystem = 0x2, kEverything = kHidden | kSystem };
}

// Entries without attribute bits, as all are before version 5, always match.
bool MatchesListingFilter(const SftpAttrib& entry, uint32_t mode);

}  // namespace SSH2
