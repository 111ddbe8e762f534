#pragma once

#include "Library/VUtils/net/TransferRateMeter.h"
#include "Library/VUtils/objects/VUnknown.h"

// No sink, but the budget of a throttled connection, or of several that share it.
class VThrottleSocketSink final : public VUnknown<IUnknown> {
 public:
  TransferRateMeter sent;
  TransferRateMeter received;
};
