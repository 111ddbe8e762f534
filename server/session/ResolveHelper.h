#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"
#include "Library/VUtils/objects/VUnknown.h"

// Hands the outcome of a look-up to a function. What the function holds lives as long as the
// look-up.
class ResolveHelper final : public VUnknown<IHostnameResolverSink> {
 public:
  using Function =
      std::function<void(const IReportMessageParams& status, const HostnameResolution& result)>;

  explicit ResolveHelper(Function function) : function_(std::move(function)) {}

  void OnResolved(void*, const IReportMessageParams* status,
                  const HostnameResolution* result) override {
    function_(*status, *result);
  }

 private:
  const Function function_;
};
