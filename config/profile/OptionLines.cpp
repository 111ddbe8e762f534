#include "config/profile/OptionLines.h"

#include <string>

#include "config/profile/ProfileMessages.h"
#include "config/profile/ReadConfigFile.h"

void OptionLines::Add(const VProfileData& option, int line) {
  Lines& lines = lines_[&option];
  lines = {lines.last, line};
}

void OptionLines::WarnOfRepeated(const wchar_t* path) const {
  for (const auto& [option, lines] : lines_) {
    if (lines.replaced == 0) continue;
    WarnOfConfig(msg::OptionRepeated, option->GetOptionName(), std::to_string(lines.last), path,
                 std::to_string(lines.replaced));
  }
}
