#include "Library/VUtils/system/VSharedLibrary.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstring>

#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/Encoding.h"

static bool IsOptional(const VLibrarySymbol& symbol) {
  return symbol.flags & VLibrarySymbol::kOptional;
}

// The cells have many types, so they are read and written as bytes.
static bool Bind(const VLibrarySymbol& symbol, VLibraryRecord& record) {
  void* address;
  std::memcpy(&address, symbol.cell, sizeof(address));
  if (address && symbol.flags & VLibrarySymbol::kKeepIfSet) return true;

  dlerror();
  address = dlsym(record.handle, symbol.name);
  if (const char* const error = dlerror()) {
    if (!IsOptional(symbol)) record.error = error;
    return IsOptional(symbol);
  }
  std::memcpy(symbol.cell, &address, sizeof(address));
  return true;
}

bool LoadLibrarySymbols(const wchar_t* path, VLibrarySymbols symbols, VLibraryRecord& record) {
  record.handle = dlopen(VUnicodeToLocale(path).c_str(), RTLD_LAZY);
  if (!record.handle) {
    if (const char* const error = dlerror()) record.error = error;
    return std::ranges::all_of(symbols, IsOptional);
  }
  return std::ranges::all_of(symbols, [&](const auto& symbol) { return Bind(symbol, record); });
}

VReportMessageParams VLoadSharedLibrary(const wchar_t* path, VLibrarySymbols symbols,
                                        const wchar_t* otherPath) {
  VLibraryRecord record;
  const bool isBound = LoadLibrarySymbols(path, symbols, record);
  if (!record.handle && otherPath) {
    VReportMessageParams other = VLoadSharedLibrary(otherPath, symbols);
    if (other != msg::LibraryNotLoaded) return other;
  }
  if (isBound) return VReportMessageParams();
  return VReportMessageParams(record.handle ? msg::LibrarySymbolNotLoaded : msg::LibraryNotLoaded)
      .With(path)
      .With(record.error);
}
