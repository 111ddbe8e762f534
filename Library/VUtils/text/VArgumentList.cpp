/*
 * Turns process arguments or a command line into owned wide strings, plus the pointer array and
 * joined text that the getters hand out. Each setter builds a new vector and passes it to
 * SetArguments, which replaces the three forms together.
 */
#include "Library/VUtils/text/VArgumentList.h"

#include <algorithm>
#include <utility>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"

void VArgumentList::SetArgs(int argc, const char* const* argv) {
  std::vector<std::wstring> arguments;
  for (int i = 0; i < argc; ++i) {
    const VUnicodeString argument = VFileNameFromNative(argv[i]);
    arguments.emplace_back(argument.c_str(), argument.length());
  }
  SetArguments(std::move(arguments));
}

void VArgumentList::SetArgs(int argc, const wchar_t* const* argv) {
  SetArguments({argv, argv + std::max(argc, 0)});
}

bool VArgumentList::SetCommandLine(const std::wstring& text) {
  std::vector<std::wstring> arguments;
  if (!VTokenizeStdString(text, arguments, {L" "}, {L"\"\""}, false, true)) return false;
  SetArguments(std::move(arguments));
  return true;
}

std::wstring VArgumentList::GetArgumentsText() const {
  std::wstring text;
  for (size_t i = 1; i < arguments_.size(); ++i) {
    if (!text.empty()) text += L' ';
    text += arguments_[i];
  }
  return text;
}

void VArgumentList::SetArguments(std::vector<std::wstring> arguments) {
  arguments_ = std::move(arguments);
  pointers_.clear();
  commandLine_.clear();
  for (std::wstring& argument : arguments_) {
    // Tests pointers_ rather than commandLine_, so that an empty first argument still gets its
    // space.
    if (!pointers_.empty()) commandLine_ += L' ';
    commandLine_ += argument;
    // These point into arguments_, so its strings must not change after this loop.
    pointers_.push_back(argument.data());
  }
}
