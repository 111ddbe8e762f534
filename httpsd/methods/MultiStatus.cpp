/*
 * Writes the nested elements of the answer. The constructor, OpenResponse and OpenPropStat each
 * leave their element open, so the caller must close it before beginning the next one beside it.
 */
#include "httpsd/methods/MultiStatus.h"

#include "httpsd/text/UrlText.h"

MultiStatus::MultiStatus() {
  AddDeclaration();
  Open("D:multistatus", {{std::string(kDavPrefix), std::string(kDavUri)}});
}

void MultiStatus::Open(std::string_view name, const NamedProperties::Namespaces& declared) {
  XmlWriter::Open(name);
  for (const auto& [prefix, uri] : declared) AddNamespace(prefix, uri);
}

void MultiStatus::OpenResponse(std::string_view path, bool isDirectory,
                               const NamedProperties::Namespaces& declared) {
  Open("D:response", declared);
  // A directory "/a" is written as "/a/", while "/" gets no second slash.
  AddElement("D:href", PercentEncode(path) + (isDirectory && !path.ends_with('/') ? "/" : ""));
}

void MultiStatus::OpenPropStat(HttpStatus status, const std::function<void()>& writeProperties,
                               const NamedProperties::Namespaces& declared) {
  Open("D:propstat", declared);
  XmlWriter::Open("D:prop");
  writeProperties();
  // Closes «prop», so `writeProperties` must have closed all that it opened.
  Close();
  AddElement("D:status", FormatStatusLine(status));
}
