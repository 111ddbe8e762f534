#include "config/profile/ValidateExtension.h"

#include "config/profile/ProfileMessages.h"

bool ValidateExtension(VUnicodeString& entry, IReportMessageParams* report) {
  entry.Trim();
  const VUnicodeString extension = entry[0] == L'.' ? entry.Mid(1) : entry;
  if (extension.IsEmpty()) {
    if (report) report->Reset(msg::ExtensionMissing);
    return false;
  }
  const size_t offending = extension.find_first_of(L"*.");
  if (offending == VUnicodeString::npos) return true;
  if (report) {
    report->Reset(msg::ExtensionCharacterNotSupported);
    report->AddInsert(extension.Mid(offending, 1).c_str());
  }
  return false;
}
