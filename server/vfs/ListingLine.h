#pragma once

#include "ssh/sftp/SftpAttrib.h"

namespace listing_line {
enum : uint32_t {
  kColumns = 0x1,   // type and permissions, links, owner and group before the size
  kSlash = 0x2,     // behind the name of a directory
  kFullDate = 0x4,  // with year and time
  kPlainDay = 0x8,  // «Jan  5», as ls writes it; else «Jan 05», as FTP servers do
};
}

// One line of a listing, for people and for FTP's clients:
//   -rw-r--r--    1 ann      staff        1234 Jan 05 13:45 a.txt
// SFTP carries it beside each entry up to version 3.
VUnicodeString FormatListingLine(const VUnicodeString& name, const SSH2::SftpAttrib& attributes,
                                 uint32_t options);
