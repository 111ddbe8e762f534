#pragma once

#include <functional>
#include <map>
#include <span>

#include "httpsd/message/HttpStatus.h"
#include "httpsd/methods/SpooledText.h"
#include "httpsd/text/XmlDocument.h"
#include "httpsd/text/XmlWriter.h"

// Writes the answer to PROPFIND or PROPPATCH, where "DAV:" has the prefix "D".
class MultiStatus : public XmlWriter {
 public:
  using Properties = std::span<const XmlNode* const>;

  MultiStatus();

  // To be asked before each piece of a long answer: it spools what was written. A request can ask
  // for any amount; without room nothing more is to be added, and what is there is incomplete.
  bool MakeRoom();
  SpooledText& Complete();

  // Up to the address. The namespaces of `named` are declared here.
  void OpenResponse(std::string_view path, bool isDirectory, Properties named = {});
  // Both stay open.
  void OpenPropStat(HttpStatus status, const std::function<void()>& writeProperties);
  // Of properties that the client named, by his own prefixes and without values.
  void OpenPropStat(HttpStatus status, Properties named);

 private:
  static constexpr size_t kLargest = 128 * 1024 * 1024;
  using Namespaces = std::map<std::string_view, std::string_view>;

  void Declare(std::string_view prefix, std::string_view uri);
  void DeclareMissing(Properties named, Namespaces& declared);
  void FinishPropStat(HttpStatus status, const std::function<void()>& writeProperties);

  Namespaces responseScope_;
  SpooledText text_;
};
