#include "httpsd/methods/MultiStatus.h"

#include "httpsd/text/UrlText.h"

static constexpr std::string_view kDavPrefix = "D", kDavUri = "DAV:";

MultiStatus::MultiStatus() {
  AddDeclaration();
  Open("D:multistatus");
  Declare(kDavPrefix, kDavUri);
}

bool MultiStatus::MakeRoom() {
  text_.Append(TakeWritten());
  return text_.GetLength() <= kLargest;
}

SpooledText& MultiStatus::Complete() {
  text_.Append(Finish());
  return text_;
}

void MultiStatus::Declare(std::string_view prefix, std::string_view uri) {
  AddAttribute(prefix.empty() ? "xmlns" : "xmlns:" + std::string(prefix), uri);
}

void MultiStatus::DeclareMissing(Properties named, Namespaces& declared) {
  for (const XmlNode* property : named) {
    if (property->uri && declared.emplace(property->prefix, *property->uri).second) {
      Declare(property->prefix, *property->uri);
    }
  }
}

void MultiStatus::OpenResponse(std::string_view path, bool isDirectory, Properties named) {
  Open("D:response");
  responseScope_ = {{kDavPrefix, kDavUri}};
  DeclareMissing(named, responseScope_);
  AddElement("D:href", PercentEncode(path) + (isDirectory && !path.ends_with('/') ? "/" : ""));
}

void MultiStatus::OpenPropStat(HttpStatus status, const std::function<void()>& writeProperties) {
  Open("D:propstat");
  FinishPropStat(status, writeProperties);
}

void MultiStatus::OpenPropStat(HttpStatus status, Properties named) {
  Open("D:propstat");
  Namespaces scope = responseScope_;
  DeclareMissing(named, scope);
  FinishPropStat(status, [&] {
    for (const XmlNode* property : named) {
      if (!MakeRoom()) return;
      const std::string prefix(property->prefix);
      Open(prefix + (prefix.empty() ? "" : ":") + std::string(property->localName));
      // The client may have used one prefix for several namespaces.
      const std::string_view uri = property->uri.value_or("");
      if (scope[property->prefix] != uri) Declare(prefix, uri);
      Close();
    }
  });
}

void MultiStatus::FinishPropStat(HttpStatus status, const std::function<void()>& writeProperties) {
  Open("D:prop");
  writeProperties();
  Close();
  AddElement("D:status", FormatStatusLine(status));
}
