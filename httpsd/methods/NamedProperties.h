#pragma once

#include <map>
#include <span>
#include <string>

#include "httpsd/text/XmlDocument.h"

// The XML with which an answer names properties from the request: empty elements with the client's
// prefixes. A listing repeats them for each file, when the request itself may be gone.
class NamedProperties {
 public:
  explicit NamedProperties(std::span<const XmlNode* const> properties = {});

  // The prefixes, each with its URI, that an element around GetElements must declare.
  using Namespaces = std::map<std::string, std::string>;
  const Namespaces& GetNamespaces() const { return namespaces_; }
  const std::string& GetElements() const { return elements_; }
  // Whether the client has named more than any client needs. Then some are missing here.
  bool AreTooMany() const { return declaredLength_ + elements_.size() > kLargest; }

 private:
  static constexpr size_t kLargest = 256 * 1024;

  Namespaces namespaces_;
  size_t declaredLength_ = 0;
  std::string elements_;
};
