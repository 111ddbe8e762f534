#include "server/tervoxd/PrimesFile.h"

#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/tervoxd/TervoxdMessages.h"
#include "ssh/kex/GexModuli.h"
#include "ssh/transport/KexNegotiation.h"

VFileTime PrimesFile::Find() {
  for (const VUnicodeString& path : {own_, VUnicodeString(L"/etc/ssh/moduli")}) {
    const VFileStatus status(path.c_str());
    if (!status.Exists()) continue;
    path_ = path;
    return status.GetLastWriteTime();
  }
  return 0;
}

void PrimesFile::Load(const VString& kexMethods) {
  time_ = Find();
  if (time_ != 0) return Read();
  const bool isNeeded = SSH2::HasAlgorithm(kexMethods, "diffie-hellman-group-exchange-sha1");
  Report(isNeeded ? topic::kWarning : topic::kDebug, msg::PrimesFileMissing, path_);
}

void PrimesFile::Refresh() {
  const VFileTime last = std::exchange(time_, Find());
  if (time_ == last) return;
  if (time_ != 0) {
    Report(topic::kInformation, msg::PrimesFileChanged, path_);
    return Read();
  }
  Report(topic::kInformation, msg::PrimesFileRemoved, path_);
  VReportMessageParams ignored;
  SSH2::LoadGexModuliTable(nullptr, ignored);
}

void PrimesFile::Read() {
  VReportMessageParams report;
  const bool isRead = SSH2::LoadGexModuliTable(path_.c_str(), report);
  if (isRead && report == 0) return Report(topic::kInformation, msg::PrimesFileLoaded, path_);
  Report(topic::kInformation, isRead ? msg::PrimesFileFaulty : msg::PrimesFileNotLoaded, path_,
         report.GetSingleLineTextTrimmed());
}
