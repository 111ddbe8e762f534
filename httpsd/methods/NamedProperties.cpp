/*
 * Turns the properties that a request names into text that no longer depends on its nodes. It
 * first collects the prefixes for a surrounding element, then writes an empty element for each
 * property.
 */
#include "httpsd/methods/NamedProperties.h"

#include "httpsd/methods/MultiStatus.h"

NamedProperties::NamedProperties(std::span<const XmlNode* const> properties) {
  std::map<std::string_view, std::string_view> scope = {
      {MultiStatus::kDavPrefix, MultiStatus::kDavUri}};
  for (const XmlNode* property : properties) {
    // The first URI of a prefix wins, and "D" is already taken. If a client binds "D" to "urn:x",
    // the element below declares that itself.
    if (property->uri) scope.emplace(property->prefix, *property->uri);
  }
  for (const auto& [prefix, uri] : scope) {
    if (prefix == MultiStatus::kDavPrefix) continue;
    namespaces_.emplace(prefix, uri);
    declaredLength_ += prefix.size() + uri.size();
  }

  XmlWriter writer;
  for (const XmlNode* property : properties) {
    // Tested before each element, so the last one may exceed the limit.
    if (AreTooMany()) return;
    const std::string prefix(property->prefix);
    writer.Open(prefix + (prefix.empty() ? "" : ":") + std::string(property->localName));
    // The client may have used one prefix for several namespaces.
    const std::string_view uri = property->uri.value_or("");
    const std::string_view declared = scope[property->prefix];
    if (declared != uri) writer.AddNamespace(prefix, uri);
    writer.Close();
    elements_ += writer.TakeWritten();
  }
}
