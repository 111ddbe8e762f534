#include "httpsd/text/XmlWriter.h"

#include <algorithm>

#include "Library/VUtils/text/Encoding.h"
#include "httpsd/text/AsciiText.h"

bool IsAllowedInXml(wchar_t ch) {
  if (ch < ' ') return ch == '\t' || ch == '\n' || ch == '\r';
  return !IsHighSurrogate(ch) && !IsLowSurrogate(ch) && ch != 0xFFFE && ch != 0xFFFF &&
         static_cast<uint32_t>(ch) <= kLastCodePoint;
}

// Replaces the characters of `special` by entities. They must have the order of kEntities.
static std::string Escape(std::string_view text, std::wstring_view special) {
  static constexpr const char* kEntities[] = {"&amp;", "&lt;", "&gt;", "&quot;", "&apos;"};
  const auto isPlain = [](unsigned char ch) {
    return ch >= ' ' && ch < 0x80 && ch != '&' && ch != '<' && ch != '>' && ch != '"' && ch != '\'';
  };
  if (std::all_of(text.begin(), text.end(), isPlain)) return std::string(text);

  std::string escaped;
  escaped.reserve(text.size());
  // Names of files can have other bytes than UTF-8.
  const VUnicodeString characters = VFileNameFromPeer(text);
  for (wchar_t ch : std::wstring_view(characters)) {
    if (!IsAllowedInXml(ch)) ch = L'\uFFFD';
    if (const size_t which = special.find(ch); which != special.npos) {
      escaped += kEntities[which];
    } else if (ch < ' ') {  // XML parsers may turn a tab or line break into a blank
      escaped += "&#" + std::to_string(static_cast<int>(ch)) + ";";
    } else if (ch < 0x80) {
      escaped += static_cast<char>(ch);
    } else {
      escaped += std::string_view(VUnicodeToUTF8({&ch, 1}));
    }
  }
  return escaped;
}

std::string EscapeXml(std::string_view text) {
  return Escape(text, L"&<>\"'");
}

std::string EscapeHtml(std::string_view text) {
  return Escape(text, L"&<>\"");
}

void XmlWriter::AddDeclaration() {
  document_ += R"(<?xml version="1.0" encoding="utf-8"?>)";
}

void XmlWriter::BeginContent() {
  if (std::exchange(isInTag_, false)) document_ += '>';
}

void XmlWriter::Open(std::string_view name) {
  BeginContent();
  document_.append("<").append(name);
  open_.emplace_back(name);
  isInTag_ = true;
}

void XmlWriter::AddAttribute(std::string_view name, std::string_view value) {
  document_.append(" ").append(name).append("=\"").append(EscapeXml(value)).append("\"");
}

void XmlWriter::AddNamespace(std::string_view prefix, std::string_view uri) {
  AddAttribute(prefix.empty() ? "xmlns" : "xmlns:" + std::string(prefix), uri);
}

void XmlWriter::Close() {
  if (std::exchange(isInTag_, false)) {
    document_ += "/>";
  } else {
    document_.append("</").append(open_.back()).append(">");
  }
  open_.pop_back();
}

void XmlWriter::AddElement(std::string_view name, std::string_view text) {
  Open(name);
  if (!text.empty()) {
    BeginContent();
    document_ += EscapeXml(text);
  }
  Close();
}

void XmlWriter::AddWritten(std::string_view elements) {
  if (elements.empty()) return;
  BeginContent();
  document_ += elements;
}

void XmlWriter::CloseAll() {
  while (!open_.empty()) Close();
}

std::string XmlWriter::TakeWritten(size_t count) {
  std::string first = document_.substr(0, count);
  document_.erase(0, first.size());
  return first;
}

std::string XmlWriter::Finish() {
  CloseAll();
  return TakeWritten();
}

std::string MakeXmlResponseBody(const std::vector<XmlValue>& values) {
  XmlWriter writer;
  writer.Open("Marvoss-Tervox");
  for (const auto& [name, text] : values) writer.AddElement(name, text);
  return writer.Finish();
}
