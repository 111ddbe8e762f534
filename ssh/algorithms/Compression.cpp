#include "ssh/algorithms/Compression.h"

#include <string.h>
#include <zlib.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>

namespace SSH2 {

namespace {

constexpr size_t kRoom = 4096;  // what an output grows by at least

// With "zlib" the log-in is compressed too, so zlib's window may hold a password. Each block begins
// with its size, so that WipeAndFree knows how much to wipe.
constexpr size_t kBlockHead = alignof(std::max_align_t);

void* Allocate(void*, uInt count, uInt itemSize) {
  const size_t size = kBlockHead + size_t{count} * itemSize;
  auto* block = static_cast<uint8_t*>(malloc(size));
  if (!block) return nullptr;
  memcpy(block, &size, sizeof size);
  return block + kBlockHead;
}

void WipeAndFree(void*, void* address) {
  uint8_t* block = static_cast<uint8_t*>(address) - kBlockHead;
  size_t size;
  memcpy(&size, block, sizeof size);
  explicit_bzero(block, size);
  free(block);
}

z_stream* NewStream() {
  auto* stream = new z_stream{};
  stream->zalloc = Allocate;
  stream->zfree = WipeAndFree;
  return stream;
}

// As resize, but leaves no copy of the bytes in freed memory.
void Grow(std::vector<uint8_t>& bytes, size_t size) {
  if (size > bytes.capacity() && !bytes.empty()) {
    std::vector<uint8_t> larger;
    larger.reserve(size);
    larger.assign(bytes.begin(), bytes.end());
    explicit_bzero(bytes.data(), bytes.size());
    bytes.swap(larger);
  }
  bytes.resize(size);
}

template <int (*kEnd)(z_stream*)>
struct EndStream {
  void operator()(z_stream* stream) const {
    kEnd(stream);
    delete stream;
  }
};

void SetInput(z_stream& stream, std::span<const uint8_t> payload) {
  stream.next_in = const_cast<uint8_t*>(payload.data());
  stream.avail_in = static_cast<uInt>(payload.size());
}

// Runs one step into `room` new bytes at the end of `out`. Z_BUF_ERROR only says that the step
// before had already done everything.
template <int (*kStep)(z_stream*, int)>
bool Append(z_stream& stream, size_t room, std::vector<uint8_t>& out) {
  const size_t length = out.size();
  Grow(out, length + room);
  stream.next_out = out.data() + length;
  stream.avail_out = static_cast<uInt>(room);
  const int result = kStep(&stream, Z_PARTIAL_FLUSH);
  out.resize(out.size() - stream.avail_out);
  return result == Z_OK || result == Z_BUF_ERROR;
}

class ZlibCompressor final : public Compressor {
 public:
  explicit ZlibCompressor(bool isDelayed) : isDelayed_(isDelayed) {}

  bool Initialize(int level) override {
    stream_.reset(NewStream());
    return deflateInit(stream_.get(), level) == Z_OK;
  }
  bool IsDelayed() const override { return isDelayed_; }
  void Activate() override { isDelayed_ = false; }

  bool Compress(std::span<const uint8_t> payload, std::vector<uint8_t>& out) override {
    SetInput(*stream_, payload);
    do {
      if (!Append<deflate>(*stream_, payload.size() + kRoom, out)) return false;
    } while (stream_->avail_out == 0);
    return true;
  }

 private:
  bool isDelayed_;
  std::unique_ptr<z_stream, EndStream<deflateEnd>> stream_;
};

class ZlibDecompressor final : public Decompressor {
 public:
  explicit ZlibDecompressor(bool isDelayed) : isDelayed_(isDelayed) {}

  bool Initialize() override {
    stream_.reset(NewStream());
    return inflateInit(stream_.get()) == Z_OK;
  }
  bool IsDelayed() const override { return isDelayed_; }
  void Activate() override { isDelayed_ = false; }

  bool Inflate(std::span<const uint8_t> payload, size_t limit, std::vector<uint8_t>& out) override {
    const size_t end = out.size() + limit;
    SetInput(*stream_, payload);
    for (size_t room = 4 * payload.size() + kRoom;; room *= 2) {
      // One byte more than allowed shows that there are more.
      if (!Append<inflate>(*stream_, std::min(room, end + 1 - out.size()), out)) return false;
      if (out.size() > end) return false;
      if (stream_->avail_out > 0) return stream_->avail_in == 0;
    }
  }

 private:
  bool isDelayed_;
  std::unique_ptr<z_stream, EndStream<inflateEnd>> stream_;
};

enum class Start { AtOnce, Delayed, Never };

Start GetStart(const char* name) {
  if (strcmp(name, "zlib") == 0) return Start::AtOnce;
  return strcmp(name, "zlib@openssh.com") == 0 ? Start::Delayed : Start::Never;
}

}  // namespace

std::unique_ptr<Compressor> CreateCompressor(const char* name) {
  const Start start = GetStart(name);
  if (start == Start::Never) return nullptr;
  return std::make_unique<ZlibCompressor>(start == Start::Delayed);
}

std::unique_ptr<Decompressor> CreateDecompressor(const char* name) {
  const Start start = GetStart(name);
  if (start == Start::Never) return nullptr;
  return std::make_unique<ZlibDecompressor>(start == Start::Delayed);
}

}  // namespace SSH2
