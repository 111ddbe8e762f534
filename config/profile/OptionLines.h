#pragma once

#include <map>

#include "config/profile/VProfileData.h"

// The lines in which the options of one file stand. If an option is given twice, only the last
// value counts: a second list of rights takes back all that the first one granted.
class OptionLines {
 public:
  void Add(const VProfileData& option, int line);
  // Logs one line for each option that was given again, however often.
  void WarnOfRepeated(const wchar_t* path) const;

 private:
  struct Lines {
    int replaced = 0;  // 0: the option stands once
    int last = 0;
  };
  std::map<const VProfileData*, Lines> lines_;
};
