#include "server/values/objects.h"

#include <map>

#include "server/values/bytes.h"

namespace tervak::standin {

static constexpr uint64_t kSubtype = 0x80000000;

std::string Pack(const std::vector<Datum>& parts, int subtype) {
  std::string out = Big(parts.size() | (subtype ? kSubtype : 0), 4);
  if (subtype) out += Big(subtype, 4);
  for (auto& p : parts) out += Big(p ? p->size() + 1 : 0, 4) + p.value_or("");
  return out;
}

int SubtypeOf(std::string_view value) {
  return value.size() >= 8 && ReadBig(value, 0, 4) & kSubtype ? static_cast<int>(ReadBig(value, 4, 4)) : 0;
}

std::vector<Datum> Unpack(std::string_view value) {
  std::vector<Datum> parts(ReadBig(value, 0, 4) & ~kSubtype);
  size_t at = SubtypeOf(value) ? 8 : 4;
  for (auto& p : parts) {
    size_t size = ReadBig(value, at, 4);
    at += 4;
    if (!size) continue;
    p = std::string(value.substr(at, size - 1));
    at += size - 1;
  }
  return parts;
}

std::string MakeRef(int table, int64_t row) {
  return Big(0x00220208, 4) + Big(table, 8) + Big(row, 8) + TypeId(table);
}

int64_t RowOfRef(std::string_view ref, int table) {
  if (ref.size() != 36 || ReadBig(ref, 4, 8) != static_cast<uint64_t>(table)) return -1;
  return static_cast<int64_t>(ReadBig(ref, 12, 8));
}

std::string TypeId(int type) {
  return type > 0 ? "stand-in" + Big(type, 8) : Big(0, 8) + Big(type ? 0x20011 : 0x20100, 8);
}

std::string AnyTypeName(const std::string& function) {
  static const std::map<std::string, std::string> others = {{"BDOUBLE", "BINARY_DOUBLE"},
                                                            {"BFLOAT", "BINARY_FLOAT"},
                                                            {"TIMESTAMPTZ", "TIMESTAMP_WITH_TIMEZONE"},
                                                            {"TIMESTAMPLTZ", "TIMESTAMP_WITH_LTZ"},
                                                            {"INTERVALYM", "INTERVAL_YEAR_MONTH"},
                                                            {"INTERVALDS", "INTERVAL_DAY_SECOND"}};
  auto found = others.find(function);
  return "SYS." + (found == others.end() ? function : found->second);
}

int TypeOfId(std::string_view id) {
  if (id == TypeId(0)) return 0;
  if (id == TypeId(-1)) return -1;
  int type = id.size() == 16 ? static_cast<int>(ReadBig(id, 8, 8)) : -1;
  if (type < 0 || id != TypeId(type)) throw OraError(22303, "type not found");
  return type;
}

}  // namespace tervak::standin
