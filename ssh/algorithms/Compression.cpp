#include "ssh/algorithms/Compression.h"

#include <string.h>
#include <zlib.h>

#include <algorithm>

namespace SSH2 {

namespace {

constexpr size_t kRoom = 4096;  // what an output grows by at least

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
  out.resize(length + room);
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
    stream_.reset(new z_stream{});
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
    stream_.reset(new z_stream{});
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
