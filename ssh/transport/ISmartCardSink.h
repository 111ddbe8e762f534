#pragma once

#include "Library/VUtils/objects/IUnknown.h"

namespace SSH2 {

// Notified when a smart card is taken out of its reader.
class ISmartCardSink : public IUnknown {
 public:
  virtual void OnSmartCardEvent() = 0;
};

}  // namespace SSH2
