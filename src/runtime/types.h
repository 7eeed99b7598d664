// The plain types that everything else is written with.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tervak {

using String = std::u16string;  // text: UTF-16, lengths and positions count units
using StringView = std::u16string_view;
using AnsiString = std::string;  // text in bytes, in the system's 8-bit code page (UTF-8)
using AnsiView = std::string_view;
using Bytes = std::vector<uint8_t>;  // any other bytes

}  // namespace tervak
