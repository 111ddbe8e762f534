#pragma once

#include <string>

#include "server/vfs/FileSystemHandle.h"

// The text of a directory's listing, piece by piece. `path` has no "/" at its end. In the list of
// the user's roots, the browser client offers no changes.
struct DirectoryListing {
  const char* contentType;
  std::string (*header)(std::string_view path, bool isListOfRoots);
  std::string (*entry)(std::string_view path, const DirectoryEntry& entry);
  const char* footer;
  bool showsAllTypes;  // of links, pipes and devices too; else only files and directories
};

extern const DirectoryListing kHtmlListing;  // for people
extern const DirectoryListing kXmlListing;   // for the browser client
