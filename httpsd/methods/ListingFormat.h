#pragma once

#include <string>

#include "server/vfs/FileSystemHandle.h"

// A format for the listing of a directory. `path` ends with "/" only if it is "/". `isListOfRoots`
// tells the browser client to offer no changes.
struct ListingFormat {
  const char* contentType;
  std::string (*header)(std::string_view path, bool isListOfRoots);
  std::string (*entry)(std::string_view path, const DirectoryEntry& entry);
  const char* footer;
  bool showsAllTypes;  // also links, pipes and devices, and not only files and directories
};

extern const ListingFormat kHtmlListing;  // for all clients that aren't browsers
extern const ListingFormat kXmlListing;   // for the scripts of the browser client
