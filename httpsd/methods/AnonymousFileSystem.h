#pragma once

#include <map>

#include "httpsd/text/AsciiText.h"
#include "server/vfs/FileSystemHandle.h"

// The folders that GET serves without a log-in, straight from the disk and for reading only: the
// browser client's under ".config", and the anonymous roots of the configuration.
class AnonymousFileSystem {
 public:
  static constexpr char kConfigFolder[] = ".config";
  static constexpr char kConfigDirectory[] = "/usr/local/etc/HttpsFiles";
  static constexpr char kIndexPage[] = "/.config/index.html";

  AnonymousFileSystem();

  // Adds a folder for all clients. Returns false if the name is in use.
  bool AddFolder(const std::string& name, const std::string& directory);

  bool IsAnonymousPath(std::string_view path, bool isBrowser) const;
  bool Has(std::string_view path) const;            // whether it is a file in one of the folders
  static bool IsConfigPath(std::string_view path);  // "/", or within ".config"
  static bool HasParentReference(std::string_view path);
  std::string GetLocalPath(std::string_view path) const;  // returns paths outside them unchanged

  // Fails with EISDIR for a directory. The log names the user of `files`.
  Status CreateFile(std::string_view path, VirtualFileSystem& files, HandlePointer& file,
                    SSH2::SftpAttrib& attributes) const;
  std::optional<std::string> ReadIndexPage(VirtualFileSystem& files) const;

 private:
  struct Folder {
    std::string directory;
    bool isBuiltIn;  // for browsers only, and without triggers
  };
  const Folder* FindFolder(std::string_view path) const;

  std::map<std::string, Folder, Str::less_NoCase> folders_;
};
