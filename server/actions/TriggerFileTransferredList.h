#pragma once

#include <vector>

#include "config/KovelConfig.h"

// The files that a session's client has transferred, in the order of the transfers, for triggers
// that name them. A file transferred twice is listed twice. Each list names only as many files as
// one argument of a command can hold; further files are only counted.
class TriggerFileTransferredList {
 public:
  void AddDownloaded(const VString& path, bool succeeded) { Add(downloaded_, path, succeeded); }
  void AddUploaded(const VString& path, bool succeeded) { Add(uploaded_, path, succeeded); }

  // Transfers that succeeded, or all with "Fire File Triggers On Error".
  std::vector<VString> GetDownloadedFiles(const KovelConfig& config) const {
    return Select(downloaded_, config);
  }
  std::vector<VString> GetUploadedFiles(const KovelConfig& config) const {
    return Select(uploaded_, config);
  }
  uint64_t CountDownloadedFiles(const KovelConfig& config) const {
    return Count(downloaded_, config);
  }
  uint64_t CountUploadedFiles(const KovelConfig& config) const { return Count(uploaded_, config); }

 private:
  struct Entry {
    VString path;  // UTF-8
    bool succeeded;
  };
  struct List {
    std::vector<Entry> entries;
    uint64_t succeeded = 0, failed = 0;
    size_t length = 0;  // of all paths
  };

  static void Add(List& list, const VString& path, bool succeeded);
  static std::vector<VString> Select(const List& list, const KovelConfig& config);
  static uint64_t Count(const List& list, const KovelConfig& config);

  List downloaded_, uploaded_;
};
