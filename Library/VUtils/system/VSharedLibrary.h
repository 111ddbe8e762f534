#pragma once

#include <span>
#include <string>
#include <type_traits>

#include "Library/VUtils/reports/VReportMessageParams.h"

// Libraries that are opened at run time, so that a system without them only lacks their features.

// An entry point, and the function pointer that receives its address.
struct VLibrarySymbol {
  enum Flags {
    kRequired = 0,
    kOptional = 1,   // when it is missing, the pointer stays as it was
    kKeepIfSet = 2,  // not looked up when the pointer isn't null
  };

  template <class Function>
  VLibrarySymbol(Function** pointer, const char* symbol, int options = kRequired)
      : cell(pointer), name(symbol), flags(options) {
    static_assert(std::is_function_v<Function>);
  }

  void* cell;
  const char* name;
  int flags;
};

using VLibrarySymbols = std::span<const VLibrarySymbol>;

struct VLibraryRecord {
  void* handle = nullptr;  // null when the library couldn't be opened
  std::string error;       // dlerror()'s text
};

// Binds the symbols in order and stops at the first required one that is missing. A library that
// can't be opened is a failure only when a symbol is required.
bool LoadLibrarySymbols(const wchar_t* path, VLibrarySymbols symbols, VLibraryRecord& record);

// The same for a library that stays loaded for good. Returns identifier 0, msg::LibraryNotLoaded or
// msg::LibrarySymbolNotLoaded. `otherPath` is tried when `path` can't be opened.
VReportMessageParams VLoadSharedLibrary(const wchar_t* path, VLibrarySymbols symbols,
                                        const wchar_t* otherPath = nullptr);
