#pragma once

// The name that logs and triggers use for a type of SSH channel: «SFTP» for "sftp", «Unknown» for
// an unknown type.
const wchar_t* GetChannelTypeDisplayName(const wchar_t* type);
