#pragma once

// Whether a file that decides who may log in, or holds secrets, is root's and grants nothing to
// anybody else. The file exists.
bool IsRootOnlyFile(const wchar_t* path);
