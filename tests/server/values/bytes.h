// Bytes: numbers in them, and hexadecimal digits for them.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

namespace tervak::standin {

// A request with a wrong field. The server answers with ORA-03137 and goes on.
struct BadField : std::runtime_error {
  using std::runtime_error::runtime_error;
};

std::string Big(uint64_t value, int width);  // big endian
uint64_t ReadBig(std::string_view data, size_t offset, int width);

std::string Hex(std::string_view data);
std::string Unhex(std::string_view digits);
std::string RandomBytes(size_t count);

}  // namespace tervak::standin
