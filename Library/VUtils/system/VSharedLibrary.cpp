#include "Library/VUtils/system/VSharedLibrary.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/Encoding.h"

static bool IsOptional(const VLibrarySymbol& symbol) {
  return symbol.flags & VLibrarySymbol::kOptional;
}

// The cells have many types, so they are read and written as bytes.
static bool Bind(const VLibrarySymbol& symbol, void* library, std::string& error) {
  void* address;
  std::memcpy(&address, symbol.cell, sizeof(address));
  if (address && symbol.flags & VLibrarySymbol::kKeepIfSet) return true;

  dlerror();
  address = dlsym(library, symbol.name);
  if (const char* const reason = dlerror()) {
    if (!IsOptional(symbol)) error = reason;
    return IsOptional(symbol);
  }
  std::memcpy(symbol.cell, &address, sizeof(address));
  return true;
}

VReportMessageParams VLoadSharedLibrary(const wchar_t* path, VLibrarySymbols symbols,
                                        const wchar_t* otherPath) {
  std::string error;
  void* const library = dlopen(VUnicodeToLocale(path).c_str(), RTLD_LAZY);
  if (!library) {
    if (const char* const reason = dlerror()) error = reason;
    if (otherPath) {
      VReportMessageParams other = VLoadSharedLibrary(otherPath, symbols);
      if (other != msg::LibraryNotLoaded) return other;
    }
  }
  const bool isBound = std::ranges::all_of(symbols, [&](const VLibrarySymbol& symbol) {
    return library ? Bind(symbol, library, error) : IsOptional(symbol);
  });
  if (isBound) return VReportMessageParams();
  return VReportMessageParams(library ? msg::LibrarySymbolNotLoaded : msg::LibraryNotLoaded)
      .With(path)
      .With(error);
}
