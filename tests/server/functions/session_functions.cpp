// SQL functions that tell of the session and the server, and what of packages is a function.
#include "server/functions/function_call.h"
#include "server/values/bytes.h"

namespace tervak::standin {

namespace {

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

struct {
  int id;
  const char* name;
} constexpr kCharsets[] = {{873, "AL32UTF8"}, {871, "UTF8"},        {2000, "AL16UTF16"},
                           {1, "US7ASCII"},   {31, "WE8ISO8859P1"}, {178, "WE8MSWIN1252"}};

void CharsetId(Call& c) {
  for (auto& charset : kCharsets)
    if (charset.name == Upper(c.Bytes(0))) return c.Put(charset.id);
  c.PutNull();
}
void CharsetName(Call& c) {
  for (auto& charset : kCharsets)
    if (charset.id == c.Number(0).Int()) return c.PutText(charset.name);
  c.PutNull();
}

// Text, how much, from where.
void LobPart(Call& c) {
  const int64_t count = c.Count() > 1 ? c.Number(1).Int() : 4000,
                from = c.Count() > 2 ? c.Number(2).Int() : 1;
  c.PutText(Utf8(c.context.lobs->Read(c.Bytes(0), (from - 1) * 2, count * 2)));
}

void TransactionId(Call& c) {
  if (c.Count() && c.Int(0)) c.context.NeedTransactionId();
  c.PutText(c.context.transactionId);
}

const NamedFunction kFunctions[] = {
    {{"USER", "", 't', 30}, [](Call& c) { c.PutText(c.context.user); }},
    {{"UID", "", 'n', 0}, [](Call& c) { c.Put(c.context.user == "SYS" ? 0 : 84); }},
    {{"SYS_GUID", "", 'r', 16}, [](Call& c) { c.PutBytes(RandomBytes(16)); }, kVaries},
    {{"USERENV", "t", 't', 64},
     [](Call& c) { c.PutText(SysContext(c.context, "USERENV", c.Text(0))); },
     kVaries},
    {{"SYS_CONTEXT", "ttN", 't', 256},
     [](Call& c) { c.PutText(SysContext(c.context, c.Text(0), c.Text(1))); },
     kVaries},
    {{"NLS_VALUE", "t", 't', 64}, [](Call& c) { c.PutText(c.context.Nls(c.Text(0))); }, kVaries},
    {{"NLS_CHARSET_ID", "t", 'n', 0}, CharsetId},
    {{"NLS_CHARSET_NAME", "n", 't', 30}, CharsetName},
    {{"DBMS_LOB.SUBSTR", "aNN", 't', 4000}, LobPart, kVaries},
    {{"BFILENAME", "tt", 'f', 0}, [](Call& c) { c.PutBytes(c.Text(0) + '\0' + c.Text(1)); }, kTakesNulls},
    {{"DBMS_TRANSACTION.LOCAL_TRANSACTION_ID", "A", 't', 64}, TransactionId, kTakesNulls | kVaries},
    {{"DIUTIL.INT_TO_BOOL", "n", 'b', 0}, [](Call& c) { c.PutInt(!c.Number(0).IsZero()); }},
    {{"DIUTIL.BOOL_TO_INT", "a", 'n', 0}, [](Call& c) { c.Put(c.Int(0)); }}};

}  // namespace

std::span<const NamedFunction> SessionFunctions() { return kFunctions; }

}  // namespace tervak::standin
