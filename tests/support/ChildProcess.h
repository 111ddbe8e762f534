#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <string>

// The status of a process forked from this one: 0 when `work` answered true there.
template <class Work>
int RunInChild(Work work) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    _exit(work() ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

// What `work` answers in such a process. It must fit into a pipe.
template <class Work>
std::string AnswerOfChild(Work work) {
  int ends[2];
  if (pipe(ends) != 0) return {};
  RunInChild([&] {
    const std::string answer = work();
    return write(ends[1], answer.data(), answer.size()) == static_cast<ssize_t>(answer.size());
  });
  close(ends[1]);
  std::string answer(65'536, '\0');
  const ssize_t length = read(ends[0], answer.data(), answer.size());
  close(ends[0]);
  answer.resize(length > 0 ? static_cast<size_t>(length) : 0);
  return answer;
}
