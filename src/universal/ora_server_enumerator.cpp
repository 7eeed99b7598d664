#include "tervak/universal/ora_server_enumerator.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "tervak/oracle/ora_properties.h"
#include "tervak/oranet/ora_parser.h"

namespace tervak {

namespace fs = std::filesystem;

bool TOraServerEnumerator::SetProp(int propId, const Variant& value) {
  if (propId == prHomeName)
    FHomeName = value.ToString();
  else if (propId == prDirect)
    FDirect = value.ToBoolean();
  else
    return TCRServerEnumerator::SetProp(propId, value);
  return true;
}

bool TOraServerEnumerator::GetProp(int propId, Variant& value) {
  if (propId != prHomeName) return TCRServerEnumerator::GetProp(propId, value);
  value = FHomeName;
  return true;
}

static fs::path FindNamesFile() {
  static constexpr std::pair<const char*, const char*> places[] = {
      {"TNS_ADMIN", ""}, {"ORACLE_HOME", "network/admin"}, {"ORACLE_HOME", "net80/admin"}};
  for (const auto& [variable, folder] : places) {
    const char* const value = std::getenv(variable);
    if (!value || !*value) continue;
    const fs::path file = fs::path(value) / folder / "tnsnames.ora";
    std::error_code error;
    if (fs::is_regular_file(file, error)) return file;
  }
  return {};
}

// Adds the lines of a file, with those of the files that its lines "IFILE=name" name in their place. Each
// file counts once. Relative names start at the folder of the first file.
static void ReadLines(const fs::path& file, const fs::path& folder, std::vector<fs::path>& read,
                      String& text) {
  std::error_code error;
  const fs::path known = fs::weakly_canonical(file, error);
  if (!fs::is_regular_file(known, error) || std::find(read.begin(), read.end(), known) != read.end()) return;
  read.push_back(known);
  TStrings lines;
  lines.LoadFromFile(known.u16string());
  for (size_t i = 0; i < lines.Count(); ++i) {
    const String& line = lines[i];
    const size_t include = Pos(u"IFILE", UpperCase(line)), comment = Pos(u"#", line);
    if (include == 0 || (comment != 0 && comment < include))
      text += line + u"\n";
    else
      ReadLines(folder / Trim(StringView(line).substr(line.find(u'=') + 1)), folder, read, text);
  }
}

void TOraServerEnumerator::GetServerList(TStrings& list) {
  TCRServerEnumerator::GetServerList(list);
  const fs::path file = FDirect || !FHomeName.empty() ? fs::path() : FindNamesFile();
  if (file.empty()) return;
  String text;
  std::vector<fs::path> read;
  ReadLines(file, file.parent_path(), read, text);

  TTNSParser parser{text};
  parser.OmitComment = true;
  String lexem, name;
  int depth = 0;
  for (int code; (code = parser.GetNext(lexem)) != lcEnd;) {
    if (code == lxLeftBracket) ++depth;
    if (code == lxRightBracket) --depth;
    if (depth != 0) continue;
    if (code == lxEqual || code == lxComma) {
      if (!name.empty()) list.Add(std::exchange(name, {}));
    } else if (code == lcIdent || code == lcNumber || code == lxMinusSign || code == lxDot) {
      name += lexem;
    }
  }
}

}  // namespace tervak
