#include "server/values/errors.h"

#include <map>

namespace tervak::standin {

static const std::map<int, const char*> kTexts = {
    {1, "unique constraint violated"},
    {28, "your session has been killed"},
    {54, "resource busy and acquire with NOWAIT specified or timeout expired"},
    {900, "invalid SQL statement"},
    {901, "invalid CREATE command"},
    {902, "invalid datatype"},
    {903, "invalid table name"},
    {904, "invalid identifier"},
    {905, "missing keyword"},
    {906, "missing left parenthesis"},
    {907, "missing right parenthesis"},
    {908, "missing NULL keyword"},
    {909, "invalid number of arguments"},
    {910, "specified length too long for its datatype"},
    {911, "invalid character"},
    {913, "too many values"},
    {917, "missing comma"},
    {918, "column ambiguously defined"},
    {920, "invalid relational operator"},
    {922, "missing or invalid option"},
    {923, "FROM keyword not found where expected"},
    {925, "missing INTO keyword"},
    {926, "missing VALUES keyword"},
    {927, "missing equal sign"},
    {932, "inconsistent datatypes"},
    {933, "SQL command not properly ended"},
    {936, "missing expression"},
    {938, "not enough arguments for function"},
    {939, "too many arguments for function"},
    {940, "invalid ALTER command"},
    {942, "table or view does not exist"},
    {947, "not enough values"},
    {950, "invalid DROP option"},
    {955, "name is already used by an existing object"},
    {957, "duplicate column name"},
    {971, "missing SET keyword"},
    {972, "identifier is too long"},
    {975, "date + date not allowed"},
    {1001, "invalid cursor"},
    {1002, "fetch out of sequence"},
    {1003, "no statement parsed"},
    {1008, "not all variables bound"},
    {1013, "user requested cancel of current operation"},
    {1017, "invalid username/password; logon denied"},
    {1031, "insufficient privileges"},
    {1086, "savepoint never established in this session or is invalid"},
    {1400, "cannot insert NULL"},
    {1403, "no data found"},
    {1410, "invalid ROWID"},
    {1418, "specified index does not exist"},
    {1422, "exact fetch returns more than requested number of rows"},
    {1426, "numeric overflow"},
    {1427, "single-row subquery returns more than one row"},
    {1430, "column being added already exists in table"},
    {1435, "user does not exist"},
    {1436, "CONNECT BY loop in user data"},
    {1438, "value larger than specified precision allowed for this column"},
    {1465, "invalid hex number"},
    {1476, "divisor is equal to zero"},
    {1722, "invalid number"},
    {1730, "invalid number of column names specified"},
    {1735, "invalid ALTER TABLE option"},
    {1740, "missing double quote in identifier"},
    {1745, "invalid host/bind variable name"},
    {1747, "invalid user.table.column, table.column, or column"},
    {1756, "quoted string not properly terminated"},
    {1785, "ORDER BY item must be the number of a SELECT-list expression"},
    {1788, "CONNECT BY clause required in this query block"},
    {1790, "expression must have same datatype as corresponding expression"},
    {1821, "date format not recognized"},
    {1830, "date format picture ends before converting entire input string"},
    {1839, "date not valid for month specified"},
    {1840, "input value not long enough for date format"},
    {1843, "not a valid month"},
    {1846, "not a valid day of the week"},
    {1847, "day of month must be between 1 and last day of month"},
    {1850, "hour must be between 0 and 23"},
    {1851, "minutes must be between 0 and 59"},
    {1852, "seconds must be between 0 and 59"},
    {1855, "AM/A.M. or PM/P.M. required"},
    {1858, "a non-numeric character was found where a numeric was expected"},
    {1861, "literal does not match format string"},
    {1867, "the interval is invalid"},
    {2248, "invalid option for ALTER SESSION"},
    {2289, "sequence does not exist"},
    {2291, "integrity constraint violated - parent key not found"},
    {2292, "integrity constraint violated - child record found"},
    {3115, "unsupported network datatype or representation"},
    {3120, "two-task conversion routine: integer overflow"},
    {3146, "invalid buffer length for TTC field"},
    {3290, "Invalid truncate command - missing CLUSTER or TABLE keyword"},
    {4043, "object does not exist"},
    {4068, "existing state of packages has been discarded"},
    {6502, "PL/SQL: numeric or value error"},
    {6510, "PL/SQL: unhandled user-defined exception"},
    {6511, "PL/SQL: cursor already open"},
    {6513, "PL/SQL: index for PL/SQL table out of range for host language array"},
    {6550, "PL/SQL: compilation error"},
    {6592, "PL/SQL: CASE not found while executing CASE statement"},
    {12505, "TNS:listener does not currently know of SID given in connect descriptor"},
    {12514, "TNS:listener does not currently know of service requested in connect descriptor"},
    {12618, "TNS:versions are incompatible"},
    {12660, "Encryption or crypto-checksumming parameters incompatible"},
    {14551, "cannot perform a DML operation inside a query"},
    {22275, "invalid LOB locator specified"},
    {22285, "non-existent directory or file for FILEOPEN operation"},
    {24381, "error(s) in array DML"},
    {28000, "the account is locked"},
    {28001, "the password has expired"},
    {30006, "resource busy; acquire with WAIT timeout expired"},
};

std::string ErrorText(int code) {
  auto found = kTexts.find(code);
  return found == kTexts.end() ? "error" : found->second;
}

static std::string WithCode(int code, const std::string& text) {
  std::string digits = std::to_string(code);
  return "ORA-" + std::string(digits.size() < 5 ? 5 - digits.size() : 0, '0') + digits + ": " + text;
}

OraError::OraError(int c, const std::string& text, int p)
    : std::runtime_error(WithCode(c, text)), code(c), position(p) {}

std::string OraError::Text() const {
  std::string_view whole = what();
  return std::string(whole.substr(whole.find(": ") + 2));
}

void Raise(int code, int position) { throw OraError(code, ErrorText(code), position); }
void RaiseNamed(int code, const std::string& name, int position) {
  throw OraError(code, name + ": " + ErrorText(code), position);
}

}  // namespace tervak::standin
