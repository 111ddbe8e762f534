#pragma once

#include <string>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// A proposal to change the configuration so that a failed connection could succeed: algorithms that
// the peer offers and this side supports, but isn't configured to use.
class VConfigFixupOffer final : public VUnknown<IUnknown> {
 public:
  enum class Code { KeyExchange = 0, Ciphers = 1, Macs = 2 };

  void Set(Code code, const VReportMessageParams& report, std::string text);

  bool IsSet() const { return report_.has_value(); }
  // No program calls these yet.
  Code GetCode() const { return code_; }
  const VReportMessageParams* GetReport() const { return report_ ? &*report_ : nullptr; }
  const std::string& GetText() const { return text_; }

 private:
  Code code_ = Code::KeyExchange;
  std::optional<VReportMessageParams> report_;  // a question for the user
  std::string text_;                            // the algorithms
};
