#include "tervak/runtime/object.h"

#include <cxxabi.h>

#include <cstdlib>

#include "tervak/runtime/text.h"

namespace tervak {

String ClassName(const TObject& object) {
  std::unique_ptr<char, void (*)(void*)> name(
      abi::__cxa_demangle(typeid(object).name(), nullptr, nullptr, nullptr), std::free);
  AnsiView text = name ? name.get() : typeid(object).name();
  constexpr AnsiView made = "tervak::Made<";
  if (text.starts_with(made)) text = text.substr(made.size(), text.size() - made.size() - 1);
  // The last name of the path: what stands behind the last "::" outside of template arguments.
  size_t start = 0;
  int depth = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '<' || text[i] == '(') ++depth;
    if (text[i] == '>' || text[i] == ')') --depth;
    if (depth == 0 && text[i] == ':') start = i + 1;
  }
  return FromUtf8(text.substr(start));
}

}  // namespace tervak
