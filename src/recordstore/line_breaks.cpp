#include "tervak/recordstore/line_breaks.h"

#include "tervak/common/memory.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

template <class Char>
Char At(const void* text, size_t index) {
  return Marshal::Read<Char>(text, static_cast<ptrdiff_t>(index * sizeof(Char)));
}
template <class Char>
void Put(void* text, size_t index, Char c) {
  Marshal::Write<Char>(text, static_cast<ptrdiff_t>(index * sizeof(Char)), c);
}

template <class Char, Char kCR = '\r', Char kLF = '\n'>
size_t Expand(const void* source, size_t length, void* dest, size_t room) {
  size_t to = 0;
  bool afterCR = false;
  for (size_t from = 0; from < length; ++from) {
    const auto c = At<Char>(source, from);
    if (c == 0) break;
    const bool lone = c == kLF && !afterCR;
    if (to + lone >= room) {
      if (lone && to < room) Put(dest, to++, kCR);
      if constexpr (sizeof(Char) == 1) to -= from - AnsiCut({static_cast<const char*>(source), length}, from);
      break;
    }
    if (lone) Put(dest, to++, kCR);
    Put(dest, to++, c);
    afterCR = c == kCR;
  }
  Put<Char>(dest, to, 0);
  return to;
}

template <class Char>
size_t Collapse(const void* source, size_t length, void* dest, size_t room) {
  size_t to = 0;
  for (size_t from = 0; from < length && to < room; ++from) {
    const auto c = At<Char>(source, from);
    if (c == '\r' && from + 1 < length && At<Char>(source, from + 1) == '\n') continue;
    Put(dest, to++, c);
  }
  Put<Char>(dest, to, 0);
  return to;
}

}  // namespace

size_t ExpandLineBreaksA(const void* source, size_t length, void* dest, size_t room) {
  return Expand<char>(source, length, dest, room);
}
size_t ExpandLineBreaksW(const void* source, size_t length, void* dest, size_t room) {
  return Expand<char16_t>(source, length, dest, room);
}
size_t CollapseLineBreaksA(const void* source, size_t length, void* dest, size_t room) {
  return Collapse<char>(source, length, dest, room);
}
size_t CollapseLineBreaksW(const void* source, size_t length, void* dest, size_t room) {
  return Collapse<char16_t>(source, length, dest, room);
}

}  // namespace tervak
