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
  bool SendMultiStatus();  // false: it was too large, and an error went instead

  MultiStatus answer_;

 private:
  std::string TakePiece();

  const std::string method_;
  SpooledText* document_ = nullptr;  // the answer, once it is complete
  size_t sent_ = 0;
};
