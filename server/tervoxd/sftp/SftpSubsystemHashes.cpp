// Digests of files, for clients that compare without transferring.

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/text/Tokenize.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/tervoxd/sftp/SftpSubsystem.h"
#include "server/vfs/CompletionWaiter.h"
#include "ssh/algorithms/Hasher.h"

using namespace SSH2;

// Answers the two check-file requests, which differ in naming the file by an open handle or by its
// path. Both read the same fields with ReadHashRequest and end in SendHashes, which picks an
// algorithm, hashes the range whole or in blocks, and sends all digests in one reply. The work is
// synchronous: a CompletionWaiter waits for each step on the file. If a step fails, a status goes
// out instead of the unfinished reply.
SftpSubsystem::HashRequest SftpSubsystem::ReadHashRequest(SSHPacket& request) {
  HashRequest read;
  request.GetString(read.algorithms);
  request.GetUInt64(&read.offset);
  request.GetUInt64(&read.length);
  request.GetUInt32(&read.blockSize);
  return read;
}

void SftpSubsystem::AnswerCheckFileHandle(uint32_t id, SSHPacket& request) {
  const auto file = ReadHandle<IFileHandle>(id, request);
  if (file) SendHashes(id, *file, ReadHashRequest(request));
}

void SftpSubsystem::AnswerCheckFileName(uint32_t id, SSHPacket& request) {
  VString path;
  ReadPath(request, path);
  const HashRequest wanted = ReadHashRequest(request);
  CompletionWaiter waiter;
  std::optional<HandlePointer> handle;
  // The file is opened just for this request and never enters handles_. The local handle keeps it
  // open until SendHashes returns.
  files_->CreateFile(path, OpenRequest(), waiter.GetCompletion(handle));
  if (const Status opened = waiter.Wait(); !opened) return SendStatus(id, opened);
  auto* const file = dynamic_cast<IFileHandle*>(handle->Get());
  if (!file) return SendStatus(id, Status(EISDIR));
  SendHashes(id, *file, wanted);
}

// The first algorithm of the client's list that the server offers, too; empty if there is none.
static VString ChooseAlgorithm(const VString& wanted, const VString& offered) {
  VArray<VString> wantedNames, offeredNames;
  VSplitString(wanted.c_str(), wantedNames, ',');
  VSplitString(offered.c_str(), offeredNames, ',');
  // The client's order decides: if it wants "sha512,sha256" and the server offers "sha256,sha512",
  // the result is sha512.
  const auto chosen = std::ranges::find_if(wantedNames, [&](const VString& name) {
    return std::ranges::find(offeredNames, name) != offeredNames.end();
  });
  return chosen == wantedNames.end() ? VString() : *chosen;
}

// One digest of the whole range, or one for each of its blocks.
void SftpSubsystem::SendHashes(uint32_t id, IFileHandle& file, const HashRequest& request) {
  const VString algorithm =
      ChooseAlgorithm(request.algorithms, VString(session_->GetConfig()->SftpHashAlgorithms));
  VReportMessageParams error;
  const Hasher hasher = CreateHasher(algorithm.c_str(), error);
  if (!hasher) return SendStatus(id, Status(error));

  const SSHPacketPointer reply = MakeReply(SSH_FXP_EXTENDED_REPLY, id);
  reply->PutString(algorithm);
  // Appends one digest to the reply, or leaves the reply as it is and returns the failure.
  const auto addHash = [&](uint64_t offset, uint64_t length) {
    CompletionWaiter waiter;
    std::optional<std::vector<uint8_t>> digest;
    file.Hash(algorithm.c_str(), offset, length, waiter.GetCompletion(digest));
    const Status status = waiter.Wait();
    if (status) reply->PutBytes(*digest);
    return status;
  };

  if (request.blockSize == 0) {
    const Status status = addHash(request.offset, request.length);
    return status ? Send(reply) : SendStatus(id, status);
  }

  uint64_t left = request.length;
  // A length of 0 means up to the end of the file, so the size is needed to count the blocks. An
  // offset beyond the end gives 0, not a huge number from wrapping below zero.
  if (left == 0) {
    CompletionWaiter waiter;
    std::optional<SftpAttrib> attributes;
    file.Stat(sftp_attr::kSize, waiter.GetCompletion(attributes));
    if (const Status status = waiter.Wait(); !status) return SendStatus(id, status);
    left = attributes->size - std::min(attributes->size, request.offset);
  }
  constexpr uint32_t kSmallestBlock = 256, kLongestReply = 1 << 20;
  // Rounds up: 1000 bytes in blocks of 300 make 3 + 1 = 4 blocks, the last with 100 bytes.
  const uint64_t blocks = left / request.blockSize + (left % request.blockSize != 0);
  // The block size is tested first. With at least 256 bytes in a block there are at most 2^56
  // blocks, so the product can't overflow for digests of, say, 64 bytes.
  if (request.blockSize < kSmallestBlock ||
      reply->GetLength() + blocks * hasher.GetDigestSize() > kLongestReply) {
    return SendStatus(id, Status(msg::SftpParameterInvalid));
  }
  for (uint64_t offset = request.offset; left > 0;) {
    const uint64_t length = std::min<uint64_t>(left, request.blockSize);
    if (const Status status = addHash(offset, length); !status) return SendStatus(id, status);
    offset += length;
    left -= length;
  }
  Send(reply);
}
