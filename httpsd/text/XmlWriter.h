#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

bool IsAllowedInXml(wchar_t ch);
// Writes & < > " ' as entities, and U+FFFD for characters that XML can't hold.
std::string EscapeXml(std::string_view text);
// For HTML text, and for attributes in double quotes. Leaves the apostrophe, since some clients
// don't know its entity.
std::string EscapeHtml(std::string_view text);

// Writes a document from its first element to its last, in one line.
class XmlWriter {
 public:
  void AddDeclaration();

  void Open(std::string_view name);
  // To be called right after Open. The default namespace has an empty prefix.
  void AddAttribute(std::string_view name, std::string_view value);
  void AddNamespace(std::string_view prefix, std::string_view uri);
  void Close();
  void AddElement(std::string_view name, std::string_view text = {});
  void AddWritten(std::string_view elements);  // complete elements from another writer

  void CloseAll();

  // These work on the text that hasn't been taken yet. With `count`, at most so many bytes are
  // taken.
  size_t GetWrittenLength() const { return document_.size(); }
  std::string TakeWritten() { return std::exchange(document_, {}); }
  std::string TakeWritten(size_t count);
  std::string Finish();  // calls CloseAll, and takes all of it

 private:
  void BeginContent();

  std::string document_;
  std::vector<std::string> open_;
  bool isInTag_ = false;
};

// The form of answers to the browser client, and of errors: named values under one root element.
using XmlValue = std::pair<std::string_view, std::string>;
std::string MakeXmlResponseBody(const std::vector<XmlValue>& values);
// Names the encoding, because some libraries take texts for Latin-1 without it.
inline constexpr char kXmlContentType[] = "text/xml; charset=utf-8";
