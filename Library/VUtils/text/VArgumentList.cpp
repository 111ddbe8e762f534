#include "Library/VUtils/text/VArgumentList.h"

#include <span>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"

static std::wstring JoinWithSpaces(std::span<const std::wstring> arguments) {
  std::wstring text;
  for (const std::wstring& argument : arguments) {
    if (&argument != &arguments.front()) text += L' ';
    text += argument;
  }
  return text;
}

void VArgumentList::SetArgs(int argc, const char* const* argv) {
  std::vector<std::wstring> arguments;
  for (int i = 0; i < argc; ++i) {
    const VUnicodeString argument = VFileNameFromNative(argv[i]);
    arguments.emplace_back(argument.c_str(), argument.length());
  }
  SetArguments(std::move(arguments));
}

bool VArgumentList::SetCommandLine(std::wstring_view text) {
  std::vector<std::wstring> arguments;
  if (!VTokenizeStdString(text, arguments, {L" "}, {L"\"\""}, false, true)) return false;
  SetArguments(std::move(arguments));
  return true;
}

std::wstring VArgumentList::GetArgumentsText() const {
  if (arguments_.empty()) return {};
  return JoinWithSpaces(std::span(arguments_).subspan(1));
}

void VArgumentList::SetArguments(std::vector<std::wstring> arguments) {
  arguments_ = std::move(arguments);
  pointers_.clear();
  for (std::wstring& argument : arguments_) pointers_.push_back(argument.data());
  commandLine_ = JoinWithSpaces(arguments_);
}
