#pragma once

#include <span>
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

// Opens the library, which then stays loaded, and binds the symbols in order up to the first
// required one that is missing. Returns identifier 0, msg::LibraryNotLoaded or
// msg::LibrarySymbolNotLoaded. If `path` can't be opened, `otherPath` is tried. If that fails, too,
// it is no failure as long as no symbol is required.
VReportMessageParams VLoadSharedLibrary(const wchar_t* path, VLibrarySymbols symbols,
                                        const wchar_t* otherPath = nullptr);
