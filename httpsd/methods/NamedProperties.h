#pragma once

#include <map>
#include <span>
#include <string>

#include "httpsd/text/XmlDocument.h"

// Properties that the client has named, as an answer names them: with the client's prefixes and
// without values. A listing repeats them with each file, when the request itself may be gone.
class NamedProperties {
 public:
  explicit NamedProperties(std::span<const XmlNode* const> properties = {});

  // The URI of each prefix that has to be declared around them.
  using Namespaces = std::map<std::string, std::string>;
  const Namespaces& GetNamespaces() const { return namespaces_; }
  const std::string& GetElements() const { return elements_; }
  // Whether the client has named more than any needs. Then some are missing here.
  bool AreTooMany() const { return declaredLength_ + elements_.size() > kLargest; }

 private:
  static constexpr size_t kLargest = 256 * 1024;

  Namespaces namespaces_;
  size_t declaredLength_ = 0;
  std::string elements_;
};
