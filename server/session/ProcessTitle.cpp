#include "server/session/ProcessTitle.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <span>
#include <string>
#include <vector>

static std::span<char> place;

// The kernel stores the arguments one behind the other, and then the variables of the environment.
static char* FindEnd(char* begin, char** texts) {
  for (; *texts == begin; ++texts) begin += strlen(begin) + 1;
  return begin;
}

void PrepareProcessTitle(char** arguments) {
  char* const begin = arguments[0];
  if (!begin || !*begin) return;
  place = {begin, FindEnd(FindEnd(begin, arguments), environ)};

  // Both are used as long as the process runs: `environ` points to them.
  static auto& texts = *new std::vector<std::string>;
  static auto& moved = *new std::vector<char*>;
  for (char** variable = environ; *variable; ++variable) texts.push_back(*variable);
  for (std::string& text : texts) moved.push_back(text.data());
  moved.push_back(nullptr);
  environ = moved.data();
  // These names, under which PAM's modules log, point into the first argument.
  program_invocation_name = strdup(program_invocation_name);
  program_invocation_short_name = strdup(program_invocation_short_name);
}

void SetProcessTitle(std::string_view text) {
  if (place.empty()) return;
  std::string title(program_invocation_short_name);
  title.append(": ").append(text);
  // A title that is cut ends in «+»: otherwise it could show another user's name.
  if (title.size() >= place.size()) {
    title.resize(place.size() - 2);
    title += '+';
  }
  title.resize(place.size());
  title.copy(place.data(), place.size());
}
