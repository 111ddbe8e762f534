#pragma once

#include "Library/VUtils/objects/IUnknown.h"

namespace SSH2 {

// Hears that a smart card was taken out of its reader.
class ISmartCardSink : public IUnknown {
 public:
  virtual void OnSmartCardEvent() = 0;
};

}  // namespace SSH2
