#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// An element of a document that was read, or a text between elements, which has no name.
struct XmlNode {
  std::string_view prefix, localName;
  std::optional<std::string_view> uri;  // of the namespace, if one is declared
  std::string_view text;                // the first text in the element
  std::vector<XmlNode> children;

  // The namespace, and the local name right after it: «DAV:propfind».
  bool Is(std::string_view expandedName) const;
};

// The body of a request. Its nodes point into it.
class XmlDocument {
 public:
  static constexpr ptrdiff_t kMostTags = 2000;  // more than any request needs

  XmlDocument() = default;
  XmlDocument(const XmlDocument&) = delete;
  XmlDocument& operator=(const XmlDocument&) = delete;

  // Returns false if the source isn't XML, has a prefix without a namespace, or has too many tags.
  bool Load(std::string source);
  const XmlNode* GetRootElement() const { return root_ ? &*root_ : nullptr; }

 private:
  std::string source_;
  std::optional<XmlNode> root_;
};
