#pragma once

#include "httpsd/methods/PropertyProcessor.h"

// PROPPATCH: sets the time of the last change. If the request names any other property, nothing is
// changed.
class PropPatchProcessor final : public PropertyProcessor {
 public:
  explicit PropPatchProcessor(IRequestProcessorSink& sink) : PropertyProcessor(sink, "PROPPATCH") {}

 private:
  void ProcessData(HttpData& data) override;
  void ProcessRequest(const XmlNode* root) override;
  void Apply(const std::vector<const XmlNode*>& properties);
  bool SetLastModified(const std::vector<const XmlNode*>& dates);
};
