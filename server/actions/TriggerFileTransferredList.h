#pragma once

#include <vector>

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
  std::vector<VString> GetDownloadedFiles(const KovelConfig& config) const {
    return Select(downloaded_, config);
  }
  std::vector<VString> GetUploadedFiles(const KovelConfig& config) const {
    return Select(uploaded_, config);
  }

 private:
  struct Entry {
    VString path;  // UTF-8
    bool succeeded;
  };

  static std::vector<VString> Select(const std::vector<Entry>& entries, const KovelConfig& config);

  std::vector<Entry> downloaded_, uploaded_;
};
