#pragma once

#include <optional>

#include "Library/VUtils/system/VTime.h"

// The time of log lines as text. Many lines fall into one second, so the latest text is kept.
template <class Text>
class LineTime {
 public:
  using Format = Text (*)(VTime time);
  explicit LineTime(Format format) : format_(format) {}

  const Text& Get(VTime time) {
    if (time_ != time) {
      text_ = format_(time);
      time_ = time;
    }
    return text_;
  }

 private:
  const Format format_;
  std::optional<VTime> time_;
  Text text_;
};
