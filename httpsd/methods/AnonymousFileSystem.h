#pragma once

#include <map>

#include "httpsd/text/AsciiText.h"
#include "server/vfs/FileSystemHandle.h"

// The folders that GET serves without a log-in, straight from the disk and for reading only: the
// browser client's under ".config", and anonymous roots, which no configuration can set yet.
class AnonymousFileSystem {
 public:
  static constexpr char kConfigFolder[] = ".config";
  static constexpr char kConfigDirectory[] = "/usr/local/etc/HttpsFiles";
  static constexpr char kIndexPage[] = "/.config/index.html";

  AnonymousFileSystem();

  // Adds a folder for all clients. Returns false if the name is in use.
  bool AddFolder(const std::string& name, const std::string& directory);

  // `wantsPage`: whether the request is a browser's, and lacks the "?data" of the page's scripts.
  bool IsAnonymousPath(std::string_view path, bool wantsPage) const;
  bool Has(std::string_view path) const;            // whether the anonymous path leads to a file
  static bool IsConfigPath(std::string_view path);  // the browser client's: "/", or in ".config"
  static bool HasParentReference(std::string_view path);
  std::string GetLocalPath(std::string_view path) const;  // a path outside the folders is unchanged

  // Opens a file that exists, for reading. Fails with EISDIR for a directory. The log names the
  // user of `files`.
  Status CreateFile(std::string_view path, VirtualFileSystem& files, HandlePointer& file,
                    SSH2::SftpAttrib& attributes) const;
  std::optional<std::string> ReadIndexPage(VirtualFileSystem& files) const;

 private:
  struct Folder {
    std::string directory;
    bool isBuiltIn;  // the browser client's: anonymous only if `wantsPage`, and without triggers
  };
  const Folder* FindFolder(std::string_view path) const;

  std::map<std::string, Folder, Str::less_NoCase> folders_;
};
