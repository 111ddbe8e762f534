#include "httpsd/text/XmlDocument.h"

#include <algorithm>
#include <map>
#include <memory>
#include <rapidxml/rapidxml.hpp>

#include "httpsd/text/AsciiText.h"

bool XmlNode::Is(std::string_view expandedName) const {
  const std::string_view namespaceUri = uri.value_or("");
  return expandedName.starts_with(namespaceUri) &&
         expandedName.substr(namespaceUri.size()) == localName;
}

namespace {

// Gives each element its namespace.
class TreeReader {
 public:
  XmlNode Read(const rapidxml::xml_node<>& parsed) {
    std::vector<std::string_view> declared;
    for (auto* attribute = parsed.first_attribute(); attribute;
         attribute = attribute->next_attribute()) {
      const auto [word, prefix] = Str::Cut({attribute->name(), attribute->name_size()}, ':');
      if (word != "xmlns") continue;
      declared.push_back(prefix.value_or(""));
      scopes_[declared.back()].emplace_back(attribute->value(), attribute->value_size());
    }

    XmlNode node;
    if (parsed.type() == rapidxml::node_element) SetName(node, {parsed.name(), parsed.name_size()});
    node.text = {parsed.value(), parsed.value_size()};
    for (auto* child = parsed.first_node(); child; child = child->next_sibling()) {
      node.children.push_back(Read(*child));
    }

    for (const std::string_view prefix : declared) scopes_[prefix].pop_back();
    return node;
  }

  bool HadAllPrefixesDeclared() const { return !lacksNamespace_; }

 private:
  void SetName(XmlNode& node, std::string_view name) {
    const auto [first, second] = Str::Cut(name, ':');
    node.prefix = second ? first : "";
    node.localName = second.value_or(name);
    const auto scope = scopes_.find(node.prefix);
    if (scope != scopes_.end() && !scope->second.empty()) node.uri = scope->second.back();
    if (second && node.uri.value_or("").empty()) lacksNamespace_ = true;
  }

  bool lacksNamespace_ = false;
  std::map<std::string_view, std::vector<std::string_view>> scopes_;  // the innermost last
};

}  // namespace

bool XmlDocument::Load(std::string source) {
  root_.reset();
  source_ = std::move(source);
  // The parser recurses for each element within another.
  if (std::ranges::count(source_, '<') > kMostTags) return false;

  const auto parsed = std::make_unique<rapidxml::xml_document<>>();
  try {
    parsed->parse<0>(source_.data());
  } catch (const rapidxml::parse_error&) {
    return false;
  }
  TreeReader reader;
  if (const auto* root = parsed->first_node()) root_ = reader.Read(*root);
  return reader.HadAllPrefixesDeclared();
}
