#include "tervak/common/compress.h"

#include <zlib.h>

#include <limits>

namespace tervak {

namespace {

template <class Error>
size_t Run(void* dest, size_t room, const void* source, size_t sourceLen, int (*step)(z_stream*, int),
           int (*end)(z_stream*), int started, z_stream& stream) {
  const auto check = [](int code) {
    if (code < 0) throw Error(u"Error");
    return code;
  };
  check(started);
  constexpr size_t limit = std::numeric_limits<uInt>::max();
  if (sourceLen > limit) {
    end(&stream);
    throw Error(u"Error");
  }
  stream.next_in = static_cast<Bytef*>(const_cast<void*>(source));
  stream.avail_in = static_cast<uInt>(sourceLen);
  stream.next_out = static_cast<Bytef*>(dest);
  stream.avail_out = static_cast<uInt>(room < limit ? room : limit);
  const int code = step(&stream, Z_FINISH);
  const size_t produced = stream.total_out;
  end(&stream);
  if (check(code) != Z_STREAM_END) throw EZLibError(u"ZLib error: target buffer may be too small");
  return produced;
}

}  // namespace

size_t ZCompressBuffer(void* dest, size_t room, const void* source, size_t sourceLen) {
  z_stream stream{};
  const int started = deflateInit(&stream, Z_DEFAULT_COMPRESSION);
  return Run<EZCompressionError>(dest, room, source, sourceLen, deflate, deflateEnd, started, stream);
}

size_t ZUncompressBuffer(void* dest, size_t room, const void* source, size_t sourceLen) {
  z_stream stream{};
  const int started = inflateInit(&stream);
  return Run<EZDecompressionError>(dest, room, source, sourceLen, inflate, inflateEnd, started, stream);
}

}  // namespace tervak
