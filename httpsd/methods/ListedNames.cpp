/*
 * Makes the filter that decides, name by name, what a listing shows.
 */
#include "httpsd/methods/ListedNames.h"

#include "httpsd/methods/AnonymousFileSystem.h"

DirectoryReader::Filter MakeListedNamesFilter(const VirtualFileSystem& files, std::string_view path,
                                              Parent parent) {
  const bool isListOfRoots = path == "/" && files.IsTopDirectory("/");
  // Copies just the two flags, so the filter may outlive `files` and `path`.
  return [=](std::string_view name) {
    if (isListOfRoots && name == AnonymousFileSystem::kConfigFolder) return false;
    return DirectoryReader::IsMember(name) || (name == ".." && parent == Parent::Shown);
  };
}
