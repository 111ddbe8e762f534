#pragma once

// For a forked child: the program that it starts inherits no descriptor from `first` on.
void CloseAtExecFrom(int first);
