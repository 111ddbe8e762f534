#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"
#include "Library/VUtils/objects/VUnknown.h"

// Calls a function with the outcome of a look-up. What the function has captured lives until then.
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
