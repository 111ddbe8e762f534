#pragma once

#include "Library/VUtils/text/VBasicString.h"

// A condition of a trigger. No program uses this yet: no option makes one, and the server runs the
// trigger without asking it.
struct TriggerCondition {
  VUnicodeString text;

  bool operator==(const TriggerCondition&) const = default;
};
