// Line breaks of text that enters and leaves records. The destination has room for `room` units and a NUL;
// results and lengths count units. Text that does not fit is cut.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tervak {

// A lone LF becomes CR LF; a NUL ends the text. 8-bit text is cut between characters.
size_t ExpandLineBreaksA(const void* source, size_t length, void* dest, size_t room);
size_t ExpandLineBreaksW(const void* source, size_t length, void* dest, size_t room);
// CR LF becomes LF.
size_t CollapseLineBreaksA(const void* source, size_t length, void* dest, size_t room);
size_t CollapseLineBreaksW(const void* source, size_t length, void* dest, size_t room);

}  // namespace tervak
