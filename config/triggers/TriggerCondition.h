#pragma once

#include "Library/VUtils/text/VBasicString.h"

// A condition that is recorded with a trigger. It is copied and compared with it, but doesn't
// decide whether it runs, and no option makes one.
struct TriggerCondition {
  VUnicodeString text;

  bool operator==(const TriggerCondition&) const = default;
};
