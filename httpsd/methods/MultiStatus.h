#pragma once

#include <functional>

#include "httpsd/message/HttpStatus.h"
#include "httpsd/methods/NamedProperties.h"
#include "httpsd/text/XmlWriter.h"

// Writes the answer to PROPFIND or PROPPATCH, where "DAV:" has the prefix "D".
class MultiStatus : public XmlWriter {
 public:
  static constexpr std::string_view kDavPrefix = "D", kDavUri = "DAV:";

  MultiStatus();

  // Begins the element «response» of one file or directory, and writes its address.
  void OpenResponse(std::string_view path, bool isDirectory,
                    const NamedProperties::Namespaces& declared = {});
  // Begins an element «propstat», and writes the properties that have this status.
  void OpenPropStat(HttpStatus status, const std::function<void()>& writeProperties,
                    const NamedProperties::Namespaces& declared = {});

 private:
  void Open(std::string_view name, const NamedProperties::Namespaces& declared);
};
