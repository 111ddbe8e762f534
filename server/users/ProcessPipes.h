#pragma once

// The ends of a started program's standard streams that its starter holds; -1 where there is none.
struct ProcessPipes {
  int input = -1;   // written
  int output = -1;  // read
  int error = -1;   // read

  void Close();  // each descriptor once, also when two are the same
};
