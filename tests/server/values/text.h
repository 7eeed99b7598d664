// Text in UTF-8.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace tervak::standin {

size_t CharCount(std::string_view text);
size_t CharOffset(std::string_view text, size_t chars);  // byte position of a character
std::string Utf16(std::string_view utf8);                // big endian
std::string Utf8(std::string_view utf16BigEndian);
std::string Latin1(std::string_view utf16BigEndian);  // other characters become question marks
std::string FromLatin1(std::string_view latin1);      // UTF-16, big endian
std::string Upper(std::string_view text);             // ASCII and Latin letters
std::string Lower(std::string_view text);

}  // namespace tervak::standin
