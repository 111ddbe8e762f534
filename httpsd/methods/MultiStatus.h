#pragma once

#include <functional>

#include "httpsd/message/HttpStatus.h"
#include "httpsd/methods/NamedProperties.h"
#include "httpsd/methods/SpooledText.h"
#include "httpsd/text/XmlWriter.h"

// Writes the answer to PROPFIND or PROPPATCH, where "DAV:" has the prefix "D".
class MultiStatus : public XmlWriter {
 public:
  static constexpr std::string_view kDavPrefix = "D", kDavUri = "DAV:";

  MultiStatus();

  // To be asked before each piece of a long answer: it spools what was written. A request can ask
  // for any amount; without room nothing more is to be added, and what is there is incomplete.
  bool MakeRoom();
  SpooledText& Complete();

  // Up to the address.
  void OpenResponse(std::string_view path, bool isDirectory,
                    const NamedProperties::Namespaces& declared = {});
  // Both stay open.
  void OpenPropStat(HttpStatus status, const std::function<void()>& writeProperties,
                    const NamedProperties::Namespaces& declared = {});
  // Their namespaces must be declared around them.
  void OpenPropStat(HttpStatus status, const NamedProperties& named,
                    const NamedProperties::Namespaces& declared = {});

 private:
  static constexpr size_t kLargest = 128 * 1024 * 1024;

  void Open(std::string_view name, const NamedProperties::Namespaces& declared);

  bool isIncomplete_ = false;
  SpooledText text_;
};
