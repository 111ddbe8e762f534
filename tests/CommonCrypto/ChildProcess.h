/*
 * Runs a function in a forked copy of the process and hands back its text through a pipe.
 */
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <string>

// What `work` answers in a process forked from this one.
template <class Work>
std::string AnswerOfChild(Work work) {
  int ends[2];
  if (pipe(ends) != 0) return {};
  const pid_t child = fork();
  if (child == 0) {
    // Ends a child that hangs, and with it the parent's wait.
    alarm(60);
    const std::string answer = work();
    // _exit keeps the child from running the parent's exit handlers.
    _exit(write(ends[1], answer.data(), answer.size()) == static_cast<ssize_t>(answer.size()) ? 0
                                                                                              : 1);
  }
  // While this end is open here, read would never see the end of the data.
  close(ends[1]);
  std::string answer;
  char buffer[1024];
  for (ssize_t count; (count = read(ends[0], buffer, sizeof buffer)) > 0;) {
    answer.append(buffer, static_cast<size_t>(count));
  }
  close(ends[0]);
  waitpid(child, nullptr, 0);
  return answer;
}
