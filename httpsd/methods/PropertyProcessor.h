#pragma once

#include "httpsd/methods/MultiStatus.h"
#include "httpsd/methods/RequestProcessor.h"

// What PROPFIND and PROPPATCH share: a request in XML, and an answer in XML.
class PropertyProcessor : public RequestProcessor {
 public:
  void ContinueResponse() override;

 protected:
  PropertyProcessor(IRequestProcessorSink& sink, const char* method)
      : RequestProcessor(sink), method_(method) {}

  void ProcessData(HttpData& data) override;
  virtual void ProcessRequest(const XmlNode* root) = 0;  // null for a body without elements

  void RefuseMalformed(uint32_t messageId);
  bool SendMultiStatus(MultiStatus& answer);  // false: it was too large, and an error went instead

 private:
  std::string_view TakePiece();

  const std::string method_;
  std::string document_;  // the answer, once there is one
  size_t sent_ = 0;
};
