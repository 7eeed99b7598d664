#include "server/formats.h"
#include "server/function_call.h"
#include "server/objects.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>

#include "server/logon.h"
#include "server/wire.h"
#include "server/zones.h"

namespace tervak::standin {

namespace {

// ---- functions with names of their own in SQL

double Real(const Call& c, int i) { return c.Number(i).Double(); }

std::string Pad(const Call& c, bool left) {
  std::string text = c.Text(0), fill = c.Null(2) ? " " : c.Text(2);
  int64_t width = c.Number(1).Int();
  if (width <= 0) return {};
  auto n = static_cast<int64_t>(CharCount(text));
  if (n >= width) return text.substr(0, CharOffset(text, width));
  std::string padding;
  auto missing = static_cast<size_t>(width - n);
  for (size_t have = 0, step = CharCount(fill); have < missing; have += step) padding += fill;
  padding.resize(CharOffset(padding, missing));
  return left ? padding + text : text + padding;
}

std::string TrimSet(const Call& c, bool left, bool right) {
  std::string text = c.Text(0);
  std::set<std::string> set;
  std::string chars = c.Count() > 1 ? c.Text(1) : " ";
  for (size_t i = 0; i < chars.size();) {
    size_t n = CharOffset(std::string_view(chars).substr(i), 1);
    set.insert(chars.substr(i, n));
    i += n;
  }
  while (left && !text.empty()) {
    size_t n = CharOffset(text, 1);
    if (!set.count(text.substr(0, n))) break;
    text.erase(0, n);
  }
  while (right && !text.empty()) {
    size_t at = text.size() - 1;
    while (at > 0 && (text[at] & 0xc0) == 0x80) --at;
    if (!set.count(text.substr(at))) break;
    text.resize(at);
  }
  return text;
}

void Substr(Call& c, bool bytes) {
  if (c.Null(0) || c.Null(1) || (c.Count() > 2 && c.Null(2))) return c.PutNull();
  std::string_view t = c.Bytes(0);
  auto n = static_cast<int64_t>(bytes ? t.size() : CharCount(t));
  int64_t from = c.Number(1).Int(), count = c.Count() > 2 ? c.Number(2).Int() : n;
  if (from == 0) from = 1;
  if (from < 0) from = n + from + 1;
  if (from < 1 || from > n || count < 1) return c.PutNull();
  count = std::min(count, n - from + 1);
  if (bytes) return c.PutText(t.substr(from - 1, count));
  size_t start = CharOffset(t, from - 1);
  t.remove_prefix(start);
  c.PutText(t.substr(0, CharOffset(t, count)));
}

std::string Replace(const std::string& text, const std::string& what, const std::string& with) {
  if (what.empty()) return text;
  std::string out;
  size_t at = 0;
  for (size_t found; (found = text.find(what, at)) != std::string::npos; at = found + what.size())
    out.append(text, at, found - at).append(with);
  return out.append(text, at, std::string::npos);
}

std::string SysContext(Context& c, const std::string& space, const std::string& name) {
  if (Upper(space) != "USERENV") return {};
  std::string n = Upper(name);
  if (n == "CURRENT_SCHEMA") return c.schema;
  if (n == "SESSION_USER" || n == "CURRENT_USER") return c.user;
  if (n == "SID" || n == "SESSIONID") return std::to_string(c.sid);
  if (n == "DB_NAME" || n == "SERVICE_NAME" || n == "INSTANCE_NAME") return "orcl";
  if (n == "CLIENT_IDENTIFIER") return c.clientIdentifier;
  if (n == "MODULE") return c.module;
  if (n == "ACTION") return c.action;
  if (n == "ISDBA") return c.user == "SYS" ? "TRUE" : "FALSE";
  if (n == "LANGUAGE") return "AMERICAN_AMERICA.AL32UTF8";
  if (n == "LANG") return "US";
  if (n == "HOST" || n == "IP_ADDRESS") return "127.0.0.1";
  throw OraError(2003, "invalid USERENV parameter");
}

std::string CharsetName(int id) {
  return id == 873    ? "AL32UTF8"
         : id == 871  ? "UTF8"
         : id == 2000 ? "AL16UTF16"
         : id == 1    ? "US7ASCII"
         : id == 31   ? "WE8ISO8859P1"
         : id == 178  ? "WE8MSWIN1252"
                      : "";
}

struct Named {
  FunctionInfo info;
  void (*run)(Call&);
  bool pure = true;
};

#define STRICT \
  if (c.AnyNull()) return c.PutNull()
const Named kNamed[] = {
    {{"SYSDATE", "", 'd', 0}, [](Call& c) { c.PutBytes(Moment::Now().Date()); }, false},
    {{"CURRENT_DATE", "", 'd', 0}, [](Call& c) { c.PutBytes(Moment::Now().Date()); }, false},
    {{"SYSTIMESTAMP", "", 's', 0}, [](Call& c) { c.PutBytes(Moment::Now().Zoned()); }, false},
    {{"CURRENT_TIMESTAMP", "", 's', 0},
     [](Call& c) { c.PutBytes(InSession(Moment::Now(), c.context).Zoned()); },
     false},
    {{"LOCALTIMESTAMP", "", 's', 0},
     [](Call& c) { c.PutBytes(InSession(Moment::Now(), c.context).Zoned()); },
     false},
    {{"SESSIONTIMEZONE", "", 't', 75}, [](Call& c) { c.PutText(c.context.Nls("TIME_ZONE")); }},
    {{"DBTIMEZONE", "", 't', 6}, [](Call& c) { c.PutText("+00:00"); }},
    {{"USER", "", 't', 30}, [](Call& c) { c.PutText(c.context.user); }},
    {{"UID", "", 'n', 0}, [](Call& c) { c.Put(Decimal(c.context.user == "SYS" ? 0 : 84)); }},
    {{"SYS_GUID", "", 'r', 16}, [](Call& c) { c.PutBytes(RandomBytes(16)); }, false},
    {{"USERENV", "t", 't', 64}, [](Call& c) { c.PutText(SysContext(c.context, "USERENV", c.Text(0))); }},
    {{"SYS_CONTEXT", "ttN", 't', 256},
     [](Call& c) { c.PutText(SysContext(c.context, c.Text(0), c.Text(1))); },
     false},
    {{"NLS_VALUE", "t", 't', 64}, [](Call& c) { c.PutText(c.context.Nls(c.Text(0))); }, false},
    {{"NLS_CHARSET_ID", "t", 'n', 0},
     [](Call& c) {
       for (int id : {873, 871, 2000, 1, 31, 178})
         if (CharsetName(id) == Upper(c.Text(0))) return c.Put(Decimal(id));
       c.PutNull();
     }},
    {{"NLS_CHARSET_NAME", "n", 't', 30},
     [](Call& c) {
       STRICT;
       c.PutText(CharsetName(static_cast<int>(c.Number(0).Int())));
     }},
    {{"UPPER", "t", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Upper(c.Bytes(0)));
     }},
    {{"LOWER", "t", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Lower(c.Bytes(0)));
     }},
    {{"NLS_UPPER", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Upper(c.Bytes(0)));
     }},
    {{"NLS_LOWER", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Lower(c.Bytes(0)));
     }},
    {{"INITCAP", "t", 't', 0},
     [](Call& c) {
       STRICT;
       std::string t = Lower(c.Bytes(0));
       bool inside = false;
       for (char& x : t) {
         bool letter = isalnum(static_cast<uint8_t>(x)) || (x & 0x80);
         if (letter && !inside) x = static_cast<char>(toupper(static_cast<uint8_t>(x)));
         inside = letter;
       }
       c.PutText(t);
     }},
    {{"SUBSTR", "tnN", 't', 0}, [](Call& c) { Substr(c, false); }},
    {{"SUBSTRB", "tnN", 't', 0}, [](Call& c) { Substr(c, true); }},
    {{"INSTR", "ttNN", 'n', 0},
     [](Call& c) {
       STRICT;
       std::string t = c.Text(0), what = c.Text(1);
       int64_t from = c.Count() > 2 ? c.Number(2).Int() : 1, nth = c.Count() > 3 ? c.Number(3).Int() : 1;
       size_t at = std::string::npos;
       if (from > 0) {
         size_t start = CharOffset(t, from - 1);
         for (at = t.find(what, start); at != std::string::npos && --nth > 0;) at = t.find(what, at + 1);
       } else if (from < 0) {
         size_t start = CharOffset(t, std::max<int64_t>(0, static_cast<int64_t>(CharCount(t)) + from));
         for (at = t.rfind(what, start); at != std::string::npos && --nth > 0;)
           at = at ? t.rfind(what, at - 1) : std::string::npos;
       }
       c.Put(Decimal(at == std::string::npos ? 0 : static_cast<int64_t>(CharCount(t.substr(0, at))) + 1));
     }},
    {{"LENGTH", "t", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<int64_t>(CharCount(c.Bytes(0)))));
     }},
    {{"LENGTHB", "a", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<int64_t>(c.Bytes(0).size())));
     }},
    {{"VSIZE", "a", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<int64_t>(c.Bytes(0).size())));
     }},
    {{"LPAD", "tnT", 't', 4000},
     [](Call& c) {
       STRICT;
       c.PutText(Pad(c, true));
     }},
    {{"RPAD", "tnT", 't', 4000},
     [](Call& c) {
       STRICT;
       c.PutText(Pad(c, false));
     }},
    {{"LTRIM", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(TrimSet(c, true, false));
     }},
    {{"RTRIM", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(TrimSet(c, false, true));
     }},
    {{"TRIM", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(TrimSet(c, true, true));
     }},
    {{"CONCAT", "tt", 't', 4000}, [](Call& c) { c.PutText(c.Text(0) + c.Text(1)); }},
    {{"REPLACE", "ttT", 't', 4000},
     [](Call& c) { c.Null(0) ? c.PutNull() : c.PutText(Replace(c.Text(0), c.Text(1), c.Text(2))); }},
    {{"TRANSLATE", "ttt", 't', 0},
     [](Call& c) {
       STRICT;
       std::string t = c.Text(0), from = c.Text(1), to = c.Text(2), out;
       for (char x : t) {
         size_t at = from.find(x);
         if (at == std::string::npos)
           out += x;
         else if (at < to.size())
           out += to[at];
       }
       c.PutText(out);
     }},
    {{"CHR", "n", 't', 1},
     [](Call& c) {  // the code's bytes, high byte first; none where the code is no character
       STRICT;
       int64_t code = c.Number(0).Int();
       std::string out;
       for (; code > 0; code >>= 8) out.insert(0, 1, static_cast<char>(code));
       c.PutText(out.empty() ? std::string(1, '\0') : out);
     }},
    {{"ASCII", "t", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<uint8_t>(c.Bytes(0)[0])));
     }},
    {{"ABS", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0);
       c.Put(d.Negative() ? -d : d);
     }},
    {{"SIGN", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0);
       c.Put(Decimal(d.IsZero() ? 0 : d.Negative() ? -1 : 1));
     }},
    {{"CEIL", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0), t = d.Truncated(0);
       c.Put(Compare(d, t) > 0 ? t + Decimal(1) : t);
     }},
    {{"FLOOR", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0), t = d.Truncated(0);
       c.Put(Compare(d, t) < 0 ? t - Decimal(1) : t);
     }},
    {{"MOD", "nn", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal a = c.Number(0), b = c.Number(1);
       c.Put(b.IsZero() ? a : a - b * (a / b).Truncated(0));
     }},
    {{"POWER", "nn", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal base = c.Number(0), e = c.Number(1);
       if (Compare(e, e.Truncated(0)) == 0 && !e.Negative() && Compare(e, Decimal(200)) <= 0) {
         Decimal r(1);
         for (int64_t i = e.Int(); i > 0; --i) r = r * base;
         return c.Put(r);
       }
       c.Put(Decimal::FromDouble(std::pow(base.Double(), e.Double())));
     }},
    {{"SQRT", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::sqrt(Real(c, 0))));
     }},
    {{"EXP", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::exp(Real(c, 0))));
     }},
    {{"LN", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::log(Real(c, 0))));
     }},
    {{"LOG", "nn", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::log(Real(c, 1)) / std::log(Real(c, 0))));
     }},
    {{"SIN", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::sin(Real(c, 0))));
     }},
    {{"COS", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::cos(Real(c, 0))));
     }},
    {{"ADD_MONTHS", "dn", 'd', 0},
     [](Call& c) {
       STRICT;
       c.PutBytes(AddMonths(c.Date(0), c.Number(1).Truncated(0).Int()).Date());
     }},
    {{"LAST_DAY", "d", 'd', 0},
     [](Call& c) {
       STRICT;
       Moment m = c.Date(0);
       m.day = DaysInMonth(m.year, m.month);
       c.PutBytes(m.Date());
     }},
    {{"NEXT_DAY", "dt", 'd', 0},
     [](Call& c) {
       STRICT;
       Moment m = c.Date(0);
       std::string want = Upper(c.Text(1)).substr(0, 3);
       for (int i = 0; i < 7; ++i) {
         m = Shift(m, 86400, 0);
         if (FormatMoment(m, "DY") == want) return c.PutBytes(m.Date());
       }
       Raise(1846);
     }},
    {{"MONTHS_BETWEEN", "dd", 'n', 0},
     [](Call& c) {
       STRICT;
       Moment a = c.Date(0), b = c.Date(1);
       Decimal months((a.year - b.year) * 12LL + a.month - b.month);
       bool whole =
           a.day == b.day || (a.day == DaysInMonth(a.year, a.month) && b.day == DaysInMonth(b.year, b.month));
       if (!whole) {
         auto inMonth = [](const Moment& m) {
           return m.day * 86400LL + m.hour * 3600 + m.minute * 60 + m.second;
         };
         months = months + Decimal(inMonth(a) - inMonth(b)) / Decimal(86400 * 31);
       }
       c.Put(months);
     }},
    {{"NUMTODSINTERVAL", "nt", 't', 64},
     [](Call& c) {
       STRICT;
       std::string unit = Upper(c.Text(1));
       Decimal s = c.Number(0) * Decimal(unit == "DAY"      ? 86400
                                         : unit == "HOUR"   ? 3600
                                         : unit == "MINUTE" ? 60
                                                            : 1);
       c.PutText(FormatInterval(Interval{s.Truncated(0).Int(),
                                         static_cast<int>(((s - s.Truncated(0)) * Decimal(1000000000)).Int())}
                                    .DsWire()));
     }},
    {{"UTL_RAW.CAST_TO_VARCHAR2", "r", 't', 4000},
     [](Call& c) {
       STRICT;
       c.PutText(c.Bytes(0));
     }},
    {{"UTL_RAW.CAST_TO_RAW", "t", 'r', 0},
     [](Call& c) {
       STRICT;
       c.PutBytes(c.Bytes(0));
     }},
    {{"DBMS_LOB.SUBSTR", "aNN", 't', 4000},
     [](Call& c) {
       STRICT;
       int64_t count = c.Count() > 1 ? c.Number(1).Int() : 4000, from = c.Count() > 2 ? c.Number(2).Int() : 1;
       c.PutText(Utf8(c.context.lobs->Read(c.Bytes(0), (from - 1) * 2, count * 2)));
     },
     false},
    {{"BFILENAME", "tt", 'f', 0}, [](Call& c) { c.PutBytes(c.Text(0) + '\0' + c.Text(1)); }},
    {{"DBMS_TRANSACTION.LOCAL_TRANSACTION_ID", "A", 't', 64},
     [](Call& c) {
       if (c.Count() && c.Int(0)) c.context.NeedTransactionId();
       c.PutText(c.context.transactionId);
     },
     false},
    {{"DIUTIL.INT_TO_BOOL", "n", 'b', 0},
     [](Call& c) {
       STRICT;
       c.PutInt(!c.Number(0).IsZero());
     }},
    {{"DIUTIL.BOOL_TO_INT", "a", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(c.Int(0)));
     }},
};
#undef STRICT

// ---- registration

struct Binding {
  Context* context;
  void (*run)(Call&);
};

void Run(sqlite3_context* c, int count, sqlite3_value** values) {
  auto* b = static_cast<Binding*>(sqlite3_user_data(c));
  Call call(c, count, values, b->context);
  try {
    b->run(call);
  } catch (const std::exception& e) {
    sqlite3_result_error(c, e.what(), -1);
  }
}

}  // namespace

const FunctionInfo* FindFunction(const std::string& name) {
  static const std::map<std::string_view, const FunctionInfo*> all = [] {
    std::map<std::string_view, const FunctionInfo*> m;
    for (auto& n : kNamed) m[n.info.name] = &n.info;
    return m;
  }();
  auto found = all.find(name);
  return found == all.end() ? nullptr : found->second;
}

void RegisterFunctions(sqlite3* db, Context* context) {
  auto add = [&](const char* name, int args, void (*run)(Call&), bool pure) {
    sqlite3_create_function_v2(db, name, args, SQLITE_UTF8 | (pure ? SQLITE_DETERMINISTIC : 0),
                               new Binding{context, run}, Run, nullptr, nullptr,
                               [](void* b) { delete static_cast<Binding*>(b); });
  };
  for (auto& l : LocalFunctions()) add(l.name, l.args, l.run, l.pure);
  for (auto& n : kNamed) {
    std::string name = "o_" + std::string(n.info.name);
    std::replace(name.begin(), name.end(), '.', '_');
    add(name.c_str(), -1, n.run, n.pure);
  }
  RegisterAggregates(db);
  RegisterGeneratedRows(db);
}

}  // namespace tervak::standin
