#include "config/profile/ProfileFilename.h"

#include "Library/VUtils/system/VFileStatus.h"
#include "config/profile/ProfileMessages.h"

static bool CheckPath(const VUnicodeString& path, bool isDirectory, const wchar_t* name,
                      IReportMessageParams& report) {
  if (path.IsEmpty()) return true;
  const VFileStatus status(path.c_str());
  if (status.Exists() && status.IsDirectory() == isDirectory) return true;
  report.Reset(msg::ConfiguredPathNotValid);
  report.AddInsert(name);
  report.AddInsert(path.c_str());
  return false;
}

bool ProfileFilename::Validate(IReportMessageParams& report) const {
  return CheckPath(*this, false, GetName(), report);
}

bool ProfileFilenameArray::Validate(IReportMessageParams& report) const {
  bool isValid = true;
  for (const VUnicodeString& path : GetValue()) {
    isValid &= CheckPath(path, false, GetName(), report);
  }
  return isValid;
}

bool ProfilePathname::Validate(IReportMessageParams& report) const {
  VUnicodeString path = GetValue();
  const size_t variable = path.find(L'%');
  if (variable != 0 && variable != VUnicodeString::npos) path = path.Left(variable - 1);
  return CheckPath(path, true, GetName(), report);
}
