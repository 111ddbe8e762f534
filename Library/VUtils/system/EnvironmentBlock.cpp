/*
 * Joins each variable into one text and lists pointers into those texts, which live as long as the
 * object.
 */
#include "Library/VUtils/system/EnvironmentBlock.h"

EnvironmentBlock::EnvironmentBlock(const EnvironmentTable& variables) {
  // Without this, growth would move the texts and leave the pointers already taken dangling.
  texts_.reserve(variables.size());
  pointers_.reserve(variables.size() + 1);
  for (const auto& [name, value] : variables) {
    std::string& text = texts_.emplace_back(name.c_str());
    text.append("=").append(value.c_str());
    pointers_.push_back(text.data());
  }
  pointers_.push_back(nullptr);
}
