/*
 * Translates a failure, given as a message id or an errno value, into the HTTP status that the
 * client gets, and writes the first line of a response. A single table holds the pairs;
 * LookupStatus searches it from the top, and an id without a row becomes a 500.
 * IReportingSink::SendError relies on this lookup, so a row here decides what a client sees for a
 * message.
 */
#include "httpsd/message/HttpStatus.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "httpsd/message/HttpMessages.h"
#include "server/interfaces/ServerMessages.h"
#include "server/vfs/VfsMessages.h"

using namespace http_status;

// More than one row of the table uses each of these five, and the header doesn't offer them to
// other files.
static constexpr HttpStatus kConflict = {409, "Conflict"};
static constexpr HttpStatus kUnsupportedMedia = {415, "Unsupported Media Type"};
static constexpr HttpStatus kNotImplemented = {501, "Not implemented"};
static constexpr HttpStatus kUnavailable = {503, "Service Unavailable"};
static constexpr HttpStatus kInsufficientStorage = {507, "Insufficient Storage"};

// Message ids and errno values share one key column, so a message id must differ from the errno
// values listed. With equal keys, the upper row would win; apart from that, the order of the rows
// has no effect.
static constexpr struct {
  // An errno is a positive constant and so converts to unsigned within the braces. A negative
  // constant wouldn't compile here.
  uint32_t messageId;
  HttpStatus status;
} kStatuses[] = {
    {msg::GetHasData, kBadRequest},
    {msg::HeaderColonMissing, kBadRequest},
    {msg::HeaderLineAmbiguous, kBadRequest},
    {msg::RequestLineMalformed, kBadRequest},
    {msg::HttpVersionRequired, kBadRequest},
    {msg::XmlMalformed, kBadRequest},
    {msg::XmlNotConforming, kBadRequest},
    {msg::DestinationMissing, kBadRequest},
    {msg::OverwriteHeaderInvalid, kBadRequest},
    {msg::PropPatchHasNoBody, kBadRequest},
    {msg::PropertyUpdateMissing, kBadRequest},
    {msg::HostHeaderMissing, kBadRequest},
    {msg::HostHeaderRepeated, kBadRequest},
    {msg::ChunkMalformed, kBadRequest},
    {msg::PostContentTypeUnexpected, kBadRequest},
    {msg::PostMalformed, kBadRequest},
    {msg::MultipartMalformed, kBadRequest},
    {msg::PostActionMalformed, kBadRequest},
    {msg::ContentRangeInvalid, kBadRequest},
    {msg::AlreadyAuthenticated, kBadRequest},
    {msg::RangeConflictsWithData, kBadRequest},
    {msg::PutHasRange, kBadRequest},
    {msg::PostUnsupported, kBadRequest},
    {msg::RequestHeadTooLarge, kBadRequest},
    {msg::RequestPathInvalid, kBadRequest},
    {msg::AddressNotEncoded, kBadRequest},
    {msg::ContentLengthInvalid, kBadRequest},
    {msg::NoUnicodeMapping, kBadRequest},  // a name that no file here can have
    {EEXIST, kBadRequest},
    {EACCES, kForbidden},
    {EPERM, kForbidden},
    {EROFS, kForbidden},
    {ENAMETOOLONG, kForbidden},
    {ELOOP, kForbidden},
    {ENXIO, kForbidden},  // a pipe
    {msg::OverwriteForbidden, kForbidden},
    {msg::NameTaken, kForbidden},
    {msg::SourceIsRoot, kForbidden},
    {msg::DestinationWithinSource, kForbidden},
    {msg::DeleteOfRoot, kForbidden},
    {msg::RestrictedCharacter, kForbidden},
    {msg::MultiStatusTooLarge, kForbidden},
    {msg::PostFromOtherSite, kForbidden},
    {ENOENT, kNotFound},
    {ENOTDIR, kNotFound},
    {msg::MkcolPathInUse, {405, "Method Not Allowed"}},
    {msg::NoAcceptableCoding, {406, "Not Acceptable"}},
    {msg::RequestTimedOut, {408, "Request Time-out"}},
    {ECANCELED, {408, "Request Time-out"}},  // the session ends
    {msg::MkcolParentMissing, kConflict},
    {msg::DestinationParentMissing, kConflict},
    {msg::MovedWhileCopied, kConflict},
    {EISDIR, kConflict},
    {ENOTEMPTY, kConflict},
    {msg::ConditionNotMet, kPreconditionFailed},
    {msg::RequestBodyTooLarge, {413, "Request Entity Too Large"}},
    {msg::MkcolHasBody, kUnsupportedMedia},
    {msg::FileInUse, {423, "Locked"}},
    {msg::ContentEncodingUnsupported, kUnsupportedMedia},
    {msg::RangesOutsideFile, {416, "Requested Range Not Satisfiable"}},
    {msg::ExpectUnsupported, {417, "Expectation Failed"}},
    {msg::HttpMethodUnsupported, kNotImplemented},
    {msg::TransferEncodingUnsupported, kNotImplemented},
    // RFC 4918 has 502 for both. A COPY gets 501, as some clients send it again after a 502.
    {msg::RemoteCopyUnsupported, kNotImplemented},
    {msg::MoveNeedsCopy, {502, "Bad Gateway"}},
    {msg::HttpServiceUnavailable, kUnavailable},
    {msg::LoginsDisabled, kUnavailable},
    {msg::FileBeingUploaded, kUnavailable},
    {ENOSPC, kInsufficientStorage},
    {EDQUOT, kInsufficientStorage},
    {msg::HttpVersionUnsupported, {505, "HTTP Version Not Supported"}},
    {EAGAIN, kTervoxError},  // another program holds a lease on the file
};

// EDQUOT, for example, gives 507, while EIO has no row and gives 500. ENOENT gives 404, which
// suits a missing source; CopyMoveProcessor::Fail therefore replaces ENOENT with
// DestinationParentMissing, which gives 409.
HttpStatus LookupStatus(uint32_t messageId) {
  for (const auto& row : kStatuses) {
    // The copy stays valid for as long as the program runs, since its reason points to a string
    // literal.
    if (row.messageId == messageId) return row.status;
  }
  // A new message about a client's mistake needs a row above, or the client is told that the
  // server failed.
  return {500, "Internal Server Error"};
}

// The result has no line end, so the caller must add it. The version is fixed, whatever version
// the request had.
std::string FormatStatusLine(HttpStatus status) {
  return "HTTP/1.1 " + std::to_string(status.code) + " " + status.reason;
}
