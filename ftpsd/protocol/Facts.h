#pragma once

#include <optional>
#include <string>

#include "ssh/sftp/SftpAttrib.h"

// What MLST, MLSD and MFF say about a file (RFC 3659): «type=file;size=12; a.txt».

namespace fact {
enum : uint32_t {
  kType = 0x10,
  kSize = 0x20,
  kModify = 0x40,
  kUnixMode = 0x100,
  kAllShown = kType | kSize | kModify | kUnixMode,
  kModifiable = kModify | kUnixMode,
  // These are no facts, but say how facts are written.
  kInListing = 0x1,  // "." has the type «cdir»
  kMilliseconds = 0x2,
};
}  // namespace fact

// The facts that the server shows, in this order. Their names are written as most servers write
// them, because PHP programs don't ignore the case.
struct FactInfo {
  uint32_t flag;
  const char* name;
};
inline constexpr FactInfo kFactTable[] = {{fact::kType, "type"},
                                          {fact::kSize, "size"},
                                          {fact::kModify, "modify"},
                                          {fact::kUnixMode, "UNIX.mode"}};
std::string ListFactNames(uint32_t facts);  // «type;size;»

// Those of `facts` that `attributes` has, a blank and the name.
VString FormatFactEntry(uint32_t facts, const SSH2::SftpAttrib& attributes, const VString& name);

// «20240201030405», in UTC. Empty outside the years 1000 to 9999.
std::string FormatFactTime(SSH2::SftpAttribTime time, bool withMilliseconds = false);
std::optional<SSH2::SftpAttribTime> ParseFactTime(std::string_view text);

// What the client wants to change.
struct ParsedFacts {
  uint32_t given = 0;  // of kModifiable, with kMilliseconds if the time has them
  SSH2::SftpAttribTime modifyTime;
  uint32_t mode = 0;
  VString path;
};
// Returns nothing unless the text consists of facts that can be changed, a blank and a path.
std::optional<ParsedFacts> ParseFacts(std::string_view text);
