/*
 * Defines a status as a code with its reason text, names statuses as constants, and declares the
 * functions that find the status for an error and format it. The constants are constexpr, so the
 * table behind LookupStatus can be built from them at compile time.
 */
#pragma once

#include <cstdint>
#include <string>

struct HttpStatus {
  int code;
  // Not owned: it must point to text that outlives each copy of the status, such as a literal.
  const char* reason;
};

namespace http_status {
inline constexpr HttpStatus kContinue = {100, "Continue"};
inline constexpr HttpStatus kOk = {200, "OK"};
inline constexpr HttpStatus kCreated = {201, "Created"};
// HTTP allows no body with this status. CopyMoveProcessor sends it if the destination existed
// before, and 201 otherwise.
inline constexpr HttpStatus kNoContent = {204, "No Content"};
inline constexpr HttpStatus kPartialContent = {206, "Partial Content"};
inline constexpr HttpStatus kMultiStatus = {207, "Multi-Status"};
inline constexpr HttpStatus kMovedPermanently = {301, "Moved Permanently"};
inline constexpr HttpStatus kFound = {302, "Found"};
inline constexpr HttpStatus kNotModified = {304, "Not Modified"};
inline constexpr HttpStatus kTemporaryRedirect = {307, "Temporary Redirect"};
inline constexpr HttpStatus kBadRequest = {400, "Bad Request"};
inline constexpr HttpStatus kUnauthorized = {401, "Unauthorized"};
inline constexpr HttpStatus kForbidden = {403, "Forbidden"};
inline constexpr HttpStatus kNotFound = {404, "Not Found"};
inline constexpr HttpStatus kPreconditionFailed = {412, "Precondition Failed"};
inline constexpr HttpStatus kFailedDependency = {424, "Failed Dependency"};
// These have no standard meaning.
inline constexpr HttpStatus kLoginTimeout = {440, "Login Time-out"};
inline constexpr HttpStatus kAddressChanged = {452, "IP Address Changed"};
// LookupStatus returns this for EAGAIN.
inline constexpr HttpStatus kTervoxError = {550, "Tervox Error"};
}  // namespace http_status

// The status for a message or an errno; 500 if it has none of its own.
HttpStatus LookupStatus(uint32_t messageId);

std::string FormatStatusLine(HttpStatus status);  // «HTTP/1.1 200 OK»
