#pragma once

#include "httpsd/methods/MultiStatus.h"
#include "httpsd/methods/RequestProcessor.h"

// What PROPFIND and PROPPATCH share: a request in XML, and an answer in XML. A long answer is made
// as the client reads it, so that little of it is in memory at a time.
class PropertyProcessor : public RequestProcessor {
 public:
  void ContinueResponse() override;

 protected:
  PropertyProcessor(IRequestProcessorSink& sink, const char* method)
      : RequestProcessor(sink), method_(method) {}

  void ProcessData(HttpData& data) override;
  virtual void ProcessRequest(const XmlNode* root) = 0;  // null for a body without elements

  void RefuseMalformed(uint32_t messageId);
  void RefuseTooMany();  // too many properties

  // Sends `answer_` and all that AddMore adds to it. After a failure nothing was sent.
  Status SendMultiStatus();
  virtual bool HasMore() const { return false; }
  virtual Status AddMore() { return {}; }
  virtual void OnAnswered() {}

  MultiStatus answer_;

 private:
  Status Fill(size_t length);

  const std::string method_;
  bool isAnswering_ = false, isChunked_ = false;
};
