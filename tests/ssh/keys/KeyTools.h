#pragma once

#include <gtest/gtest.h>
#include <stdio.h>
#include <sys/wait.h>

#include "Library/VUtils/text/Encoding.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyFile.h"
#include "ssh/keys/KeyFileFormats.h"
#include "ssh/packet/SshMessages.h"
#include "tests/support/OpenSSHAlgorithms.h"
#include "tests/support/TemporaryFolder.h"

// The kinds of keys, as ssh-keygen and we name them. RSA keys are small: they are made often.
struct KeyKind {
  const char* algorithm;
  const char* options;  // of ssh-keygen -t
  int bits;
};
inline constexpr KeyKind kKinds[] = {
    {"ssh-dss", "dsa", 1024},
    {"ssh-rsa", "rsa -b 1024", 1024},
    {"ecdsa-sha2-nistp256", "ecdsa -b 256", 256},
    {"ecdsa-sha2-nistp384", "ecdsa -b 384", 384},
    {"ecdsa-sha2-nistp521", "ecdsa -b 521", 521},
    {"ssh-ed25519", "ed25519", 256},
};

// Runs commands of the shell that must all succeed; answers what it writes to standard output.
inline std::string Shell(const std::string& command) {
  FILE* pipe = popen(("set -e\n" + command).c_str(), "r");
  std::string output;
  char buffer[4096];
  for (size_t count; (count = fread(buffer, 1, sizeof buffer, pipe)) > 0;) {
    output.append(buffer, count);
  }
  const int status = pclose(pipe);
  EXPECT_EQ(WIFEXITED(status) ? WEXITSTATUS(status) : -1, 0) << command;
  return output;
}

inline VUnicodeString Wide(const std::string& text) {
  return VFileNameFromNative(text);
}

inline SSH2::KeyFilePointer OpenFile(const std::string& path) {
  VReportMessageParams error;
  auto file = SSH2::OpenKeyFile(Wide(path).c_str(), error);
  EXPECT_TRUE(file) << path << ": " << std::hex << error.GetMessageId();
  return file;
}

inline std::unique_ptr<SSH2::PublicKey> LoadPublicKey(const std::string& path) {
  const auto file = OpenFile(path);
  auto key = file ? file->GetKey() : nullptr;
  EXPECT_TRUE(key) << path;
  return key;
}

inline std::unique_ptr<SSH2::PrivateKey> LoadPrivateKey(const std::string& path,
                                                        const wchar_t* passphrase = nullptr) {
  const auto file = OpenFile(path);
  auto key = file ? file->GetPrivateKey(passphrase) : nullptr;
  EXPECT_TRUE(key) << path << ": " << std::hex << (file ? file->GetLastError().GetMessageId() : 0);
  return key;
}

inline bool SaveKey(const SSH2::PrivateKey& key, const std::string& path,
                    SSH2::KeyFileFormat format, const wchar_t* passphrase = nullptr,
                    const char* cipher = nullptr) {
  return SSH2::CreateKeyFileByFormat(format, Wide(path).c_str())
      ->SavePrivateKey(key, passphrase, cipher);
}
