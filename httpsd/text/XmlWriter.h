#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

bool IsAllowedInXml(wchar_t ch);
// UTF-8 for XML: & < > " ' as entities, and U+FFFD for whatever XML can't hold.
std::string EscapeXml(std::string_view text);
// For HTML, within double quotes: some clients read no entity for the apostrophe.
std::string EscapeHtml(std::string_view text);

// Writes a document from its first element to its last, in one line.
class XmlWriter {
 public:
  void AddDeclaration();

  void Open(std::string_view name);
  // Right after Open. The default namespace has no prefix.
  void AddAttribute(std::string_view name, std::string_view value);
  void AddNamespace(std::string_view prefix, std::string_view uri);
  void Close();
  void AddElement(std::string_view name, std::string_view text = {});
  void AddWritten(std::string_view elements);  // whole ones, by another writer

  void CloseAll();

  // What has not been taken before. From its beginning at most `count` bytes.
  size_t GetWrittenLength() const { return document_.size(); }
  std::string TakeWritten() { return std::exchange(document_, {}); }
  std::string TakeWritten(size_t count);
  std::string Finish();  // all of it, after CloseAll

 private:
  void BeginContent();

  std::string document_;
  std::vector<std::string> open_;
  bool isInTag_ = false;
};

// What the browser client and error pages get: named values under one root element.
using XmlValue = std::pair<std::string_view, std::string>;
std::string MakeXmlResponseBody(const std::vector<XmlValue>& values);
// With the encoding: without it some libraries take texts for Latin-1.
inline constexpr char kXmlContentType[] = "text/xml; charset=utf-8";
