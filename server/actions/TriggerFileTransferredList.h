#pragma once

#include "Library/VUtils/text/VStringArray.h"
#include "config/KovelConfig.h"

// The files that a session's client has transferred, in their order, for the triggers that name
// them. A file transferred twice is there twice.
class TriggerFileTransferredList {
 public:
  void AddDownloaded(const VString& path, bool succeeded) {
    downloaded_.push_back({path, succeeded});
  }
  void AddUploaded(const VString& path, bool succeeded) { uploaded_.push_back({path, succeeded}); }

  // Those that succeeded, or all with "Fire File Triggers On Error".
  std::vector<VString> GetDownloadedFiles(const KovelConfig& config) const;
  std::vector<VString> GetUploadedFiles(const KovelConfig& config) const;

 private:
  struct Entry {
    VString path;  // UTF-8
    bool succeeded;
  };

  std::vector<Entry> downloaded_, uploaded_;
};
