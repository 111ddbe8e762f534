#pragma once

#include <cstdio>
#include <memory>

#include "Library/VUtils/reports/VReportMessageParams.h"

// Iterates over the file systems in the mount configuration, without the usual pseudo file systems.
class VVolumeIterator {
 public:
  // What SFTP clients are told about a volume.
  struct VolumeInformation {
    VUnicodeString device;
    VUnicodeString label;      // none on this system
    VUnicodeString directory;  // where it is mounted
    VUnicodeString type;
    uint32_t serial = 0;
    uint32_t maxNameLength = 0;
    uint32_t flags = 0;
    uint32_t kind = 1;  // the same for every volume, as are serial and flags
    bool isQueried = false;
    VReportMessageParams error{};  // why maxNameLength is missing

    // The file system that holds a path; device and type stay empty.
    bool FromPath(const wchar_t* path);
    // Fills maxNameLength.
    bool Query();

   private:
    bool Fail();
  };

  explicit VVolumeIterator(const char* table = "/etc/fstab");

  // False at the end, and when the table couldn't be opened: then GetError says why.
  bool Next(VolumeInformation& out);
  const VReportMessageParams& GetError() const { return error_; }

 private:
  struct Closer {
    void operator()(FILE* table) const;
  };

  std::unique_ptr<FILE, Closer> table_;
  VReportMessageParams error_;
};
