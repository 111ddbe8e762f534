#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The lines by which scp announces files and directories. Names are bytes as the client has them
// (see ClientNames.h).

// «T1700000000 0 1700000000 0»: the times of the file or directory that comes next.
struct ScpTimes {
  int64_t modified = 0, accessed = 0;  // seconds since 1970
};

// «C0644 1234 report.txt» for a file, «D0755 0 folder» for a directory, whose entries follow
// until «E».
struct ScpItem {
  uint32_t mode = 0;
  uint64_t size = 0;
  std::string name;
};

// False for a malformed line, and for a name that would lead out of the directory.
bool ParseScpTimes(std::string_view line, ScpTimes& times);
bool ParseScpItem(std::string_view line, ScpItem& item);

// The text ends with a line feed.
std::string FormatScpTimes(const ScpTimes& times);
std::string FormatScpItem(char type, const ScpItem& item);
