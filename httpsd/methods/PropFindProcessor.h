#pragma once

#include "httpsd/methods/PropFindRequest.h"
#include "httpsd/methods/PropertyProcessor.h"

// PROPFIND: the properties of a file or directory, and of what lies below it as deep as "Depth"
// says.
class PropFindProcessor final : public PropertyProcessor {
 public:
  explicit PropFindProcessor(IRequestProcessorSink& sink) : PropertyProcessor(sink, "PROPFIND") {}

 private:
  void ProcessRequest(const XmlNode* root) override;
  Status AddTopMembers();
  Status AddMembers(HandlePointer directory, const std::string& path, int depth);
  void LogFailure(const std::string& path, const Status& status);

  std::optional<PropFindRequest> request_;
};
