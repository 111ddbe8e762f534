#pragma once

#include <string>
#include <vector>

// The process arguments as wide text, in the argv form that the command-line parsers read. What it
// hands out lives as long as the list.
class VArgumentList {
 public:
  VArgumentList() = default;
  VArgumentList(const VArgumentList&) = delete;
  VArgumentList& operator=(const VArgumentList&) = delete;

  // Any argument may be a file name: bytes that the locale can't decode are kept as file names keep
  // them.
  void SetArgs(int argc, const char* const* argv);
  void SetArgs(int argc, const wchar_t* const* argv);
  // Splits at single spaces outside double quotes. False, with nothing changed, when a quote is
  // left open.
  bool SetCommandLine(const std::wstring& text);  // no program calls this yet

  int GetArgc() const { return static_cast<int>(pointers_.size()); }
  wchar_t** GetArgv() { return pointers_.data(); }
  // All arguments joined by single spaces.
  const wchar_t* GetCommandLine() const { return commandLine_.c_str(); }
  // The same without the first argument, and without empty ones that follow it directly.
  std::wstring GetArgumentsText() const;  // no program calls this yet

 private:
  void SetArguments(std::vector<std::wstring> arguments);

  std::vector<std::wstring> arguments_;
  std::vector<wchar_t*> pointers_;
  std::wstring commandLine_;
};
