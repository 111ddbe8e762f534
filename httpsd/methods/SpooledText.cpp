#include "httpsd/methods/SpooledText.h"

#include <fcntl.h>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/ProcessGroups.h"

static constexpr size_t kMostInMemory = 1024 * 1024;

void SpooledText::Append(std::string_view text) {
  rest_ += text;
  if (maySpool_ && rest_.size() > kMostInMemory) maySpool_ = Spool();
}

bool SpooledText::Spool() {
  if (spooled_ == 0) {
    process_groups::RestoreOwn();
    file_.AttachDescriptor(open(VString(VGetTempDirectory()).c_str(),
                                O_TMPFILE | O_RDWR | O_CLOEXEC, S_IRUSR | S_IWUSR));
  }
  size_t count = 0;
  if (!file_.WriteAt(rest_.data(), rest_.size(), spooled_, &count)) return false;
  spooled_ += count;
  return rest_.erase(0, count).empty();
}

std::string SpooledText::Read(size_t offset, size_t count) {
  if (offset >= spooled_) return rest_.substr(offset - spooled_, count);
  std::string text(std::min(count, spooled_ - offset), '\0');
  text.resize(file_.ReadAt(text.data(), text.size(), offset, &count) ? count : 0);
  return text;
}
