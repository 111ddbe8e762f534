#pragma once

// For a forked child: the program that it becomes gets none of the files from that number on.
void CloseAtExecFrom(int first);
