// Whole-buffer zlib compression (RFC 1950).
#pragma once

#include "tervak/runtime/exceptions.h"

namespace tervak {

TERVAK_EXCEPTION(EZLibError, Exception);
TERVAK_EXCEPTION(EZCompressionError, EZLibError);
TERVAK_EXCEPTION(EZDecompressionError, EZLibError);

// Both return the bytes produced and raise EZLibError when `room` is too small for them.
size_t ZCompressBuffer(void* dest, size_t room, const void* source, size_t sourceLen);
size_t ZUncompressBuffer(void* dest, size_t room, const void* source, size_t sourceLen);

}  // namespace tervak
