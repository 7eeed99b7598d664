#include "tervak/oracle/client_library.h"

#include <dlfcn.h>

#include <cstdlib>
#include <filesystem>
#include <set>

#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace fs = std::filesystem;

constexpr char kLibraryName[] = "libclntsh.so";

// Installations have the plain name, or only names with a version behind it.
static fs::path FindLibrary(const fs::path& folder) {
  std::error_code ignored;
  if (fs::exists(folder / kLibraryName, ignored)) return folder / kLibraryName;
  fs::path found;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored))
    if (entry.path().filename().string().starts_with(std::string(kLibraryName) + ".") && entry.path() > found)
      found = entry.path();
  return found;
}

[[noreturn]] static void RaiseNotFound(const String& what) {
  throw Exception(what + u". A connection with Direct=True needs no Oracle client.");
}

// What a client's library needs lies beside it, where the system's loader does not look. Each neighbour is tried
// once: some may need one another.
static void* LoadWithNeighbours(const fs::path& library, std::set<std::string>& tried) {
  for (;;) {
    if (void* const loaded = dlopen(library.c_str(), RTLD_LAZY | RTLD_LOCAL)) return loaded;
    const std::string error = dlerror();
    const std::string name = error.substr(0, error.find(':'));
    const fs::path neighbour = library.parent_path() / name;
    std::error_code ignored;
    if (name.find('/') != std::string::npos || !fs::exists(neighbour, ignored) || !tried.insert(name).second)
      RaiseNotFound(u"Cannot load OCI: " + FromUtf8(error));
    LoadWithNeighbours(neighbour, tried);
  }
}

void TClientLibrary::Load(const String& home) {
  const char* const variable = std::getenv("ORACLE_HOME");
  const fs::path folder = !home.empty() ? fs::path(ToUtf8(home)) : variable ? fs::path(variable) : fs::path();
  if (folder.empty()) {
    FLibrary = dlopen(kLibraryName, RTLD_LAZY | RTLD_LOCAL);
    if (FLibrary) return;
    RaiseNotFound(Format(u"OCI is not found: ORACLE_HOME is not set, and the system's loader says: %s",
                         FromUtf8(dlerror())));
  }
  const String name = FromUtf8(folder.string());
  if (folder.is_relative()) RaiseNotFound(u"Invalid Oracle Home: " + name + u" is no full path of a folder");
  fs::path library = FindLibrary(folder / "lib");
  if (library.empty()) library = FindLibrary(folder);
  if (library.empty())
    RaiseNotFound(Format(u"OCI is not found: there is no %s in %s and %s", FromUtf8(kLibraryName),
                         FromUtf8((folder / "lib").string()), name));
  std::set<std::string> tried;
  FLibrary = LoadWithNeighbours(library, tried);
}

void TClientLibrary::ReadVersion() {
  using TClientVersion = void(int32_t*, int32_t*, int32_t*, int32_t*, int32_t*);
  constexpr int kOldest = 12100;
  auto* const ask = reinterpret_cast<TClientVersion*>(dlsym(FLibrary, "OCIClientVersion"));
  int32_t parts[5] = {};
  if (ask) ask(&parts[0], &parts[1], &parts[2], &parts[3], &parts[4]);
  for (const int32_t part : parts) FVersion += (FVersion.empty() ? u"" : u".") + IntToStr(part);
  if (OCIVersionToNumber(FVersion) < kOldest)
    RaiseNotFound(Format(u"OCI version %s is not supported, only 12.1 and later ones", FVersion));
}

TClientLibrary::TClientLibrary(const String& home) {
  Load(home);
  ReadVersion();
#define OCI_ENTRY(name, ...)                         \
  if (void* const function = dlsym(FLibrary, #name)) \
    FAPI.name = reinterpret_cast<decltype(FAPI.name)::Function>(function);
#include "tervak/oranet/oci_entries.inc"
#undef OCI_ENTRY
}

}  // namespace tervak
