/*
 * Gives a test a new folder that disappears with the object, and helpers that write and read whole
 * files.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// A folder for one test, removed with all that it holds. Paths are the system's bytes.
class TemporaryFolder {
 public:
  explicit TemporaryFolder(const std::string& parent = "/tmp")
      : path_(parent + "/tervox-test-XXXXXX") {
    // Puts the chosen name over the X's in path_ itself.
    if (!mkdtemp(path_.data())) abort();
  }
  ~TemporaryFolder() { std::filesystem::remove_all(path_); }
  // A copy would remove the folder while the other object still uses it.
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::string& GetPath() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }

 private:
  std::string path_;
};

// The stream closes before this returns, so another process can read the contents.
inline void WriteTestFile(const std::string& path, const std::string& contents) {
  std::ofstream(path, std::ios::binary) << contents;
}

// A file that can't be opened reads as empty.
inline std::string ReadTestFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
