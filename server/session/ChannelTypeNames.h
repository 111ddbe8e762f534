#pragma once

// How logs call what runs in an SSH channel: "sftp" is «SFTP». Exact names; «Unknown» for others.
const wchar_t* GetChannelTypeDisplayName(const wchar_t* type);
