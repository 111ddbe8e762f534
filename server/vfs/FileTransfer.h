#pragma once

#include <cstdint>

#include "server/vfs/WriteGap.h"

// What a client has done with a file that it has open, and whether it went well.
struct FileTransfer {
  // The client has opened the file to create or empty it, or has written to it. That is an upload,
  // even of 0 bytes.
  bool isUpload = false;
  bool canRead = false;
  uint64_t bytesReceived = 0, bytesSent = 0;
  bool reachedEnd = false;  // the file was read to its end
  uint32_t lastError = 0;   // of the latest operation; 0 after a success
  uint32_t lossError = 0;   // the first error of a write or of close; never cleared
  WriteGap gap;

  void KeepLossError(uint32_t error) {
    if (lossError == 0) lossError = error;
  }

  // A file opened to be read, without a byte being read, counts as an empty download.
  bool IsDownload() const { return bytesSent > 0 || (!isUpload && canRead); }

  // Why the upload has failed, for triggers; 0 for a success. `reason` tells why the transfer was
  // cut short, or is 0. If the client has also read the file to its end, `lastError` may be
  // msg::EndOfFile, which is no failure.
  uint32_t GetUploadError(uint32_t reason) const {
    return lossError ? lossError : !reachedEnd && lastError ? lastError : reason;
  }
  // The failure that the log shows. For an upload, an error that has lost no data doesn't count.
  uint32_t GetLoggedError(uint32_t reason) const {
    return isUpload ? (lossError ? lossError : reason) : GetDownloadError(reason);
  }
  // A download that reached the end of the file succeeded, whatever failed afterwards.
  uint32_t GetDownloadError(uint32_t reason) const {
    return reachedEnd ? 0 : lastError ? lastError : reason;
  }
};
