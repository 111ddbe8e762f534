#pragma once

#include <string>
#include <vector>

#include "Library/VUtils/text/VStringMap.h"

// The variables of a program to be started.
using EnvironmentTable = VBasicStringMap<VString>;

// The same as execve takes them: «NAME=value» each, ended by a null pointer.
class EnvironmentBlock {
 public:
  explicit EnvironmentBlock(const EnvironmentTable& variables);
  EnvironmentBlock(const EnvironmentBlock&) = delete;
  EnvironmentBlock& operator=(const EnvironmentBlock&) = delete;

  char* const* Get() const { return pointers_.data(); }

 private:
  std::vector<std::string> texts_;
  std::vector<char*> pointers_;
};
