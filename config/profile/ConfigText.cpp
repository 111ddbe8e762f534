#include "config/profile/ConfigText.h"

#include "Library/VUtils/system/VFile.h"

ConfigText ConfigText::Read(const VUnicodeString& path) {
  ConfigText result{path, {}};
  VFile file;
  char block[4096];
  size_t count = 0;
  bool isRead = file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting);
  while (isRead && (isRead = file.Read(block, sizeof block, &count)) && count != 0) {
    result.text.Append(block, count);
  }
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (std::string_view(result.text).starts_with(kByteOrderMark)) {
    result.text = result.text.Mid(kByteOrderMark.size());
  }
  if (!isRead) result.error = static_cast<uint32_t>(VGetLastError());
  return result;
}
