#include "tervak/tool/help.h"

#include "tervak/runtime/datetime.h"
#include "tervak/tool/console.h"
#include "tervak/tool/text_util.h"

namespace tervak {
namespace {

constexpr StringView kGeneral =
    uR"text(Execute sql command:
    sql command like "select sysdate from dual"
    You can use \g, /g, \G, /G to display fetch result vertically.

Run sql script:
    @sqlfile like "@e:\data\update.sql"

See table struct:
    desc tablename like "desc customer"

Load data from file:
    load table=tablename datafile=filepath quote=quotechar delimiter=delimiterchar header=y|n 
    like "load table=times datafile=e:\data\1.csv delimiter="," quote="chr(34)" header=y "
    Type 'help load;' for details.

Unload data to file:
    unload table=tablename(or query=query string) datafile=filepath quote=quotechar delimiter=delimiterchar 
    like "unload table=jobs(or query="select * from jobs") datafile=e:\data\1.csv quote="chr(34)""
    Type 'help unload;' for details.
)text";

constexpr StringView kConnect =
    uR"text(    Normal mode: connect username/password@host:port:SID(or Service Name) 
           like "connect scott/plovn@localhost:1521:orcl"
    SysDBA mode: connect username/password@host:port:SID(or Service Name) as sysdba 
           like "connect sys/zqx@localhost:1521:orcl as sysdba"
    SysOper mode: connect username/password@host:port:SID(or Service Name) as sysoper 
           like "connect sys/zqx@localhost:1521:orcl as sysoper"
    SysASM mode: connect username/password@host:port:SID(or Service Name) as sysasm 
    SysBackup mode: connect username/password@host:port:SID(or Service Name) as sysbackup 
    SysDG mode: connect username/password@host:port:SID(or Service Name) as sysdg  
    SysKM mode: connect username/password@host:port:SID(or Service Name) as syskm  
    Where 
        'host' is the address of server;
        'port' is the number of port that server listens to;
        'SID' is system identifier that specifies Global Database Name.

        'Service Name' is Oracle Service Name by which clients can connect to the instance.

    You can also use like: connect username@host:port:SID(or Service Name), 
    after prompt "Password: " enter your password, this can hide your password.
)text";

constexpr StringView kLoad =
    uR"text(parameters:
    delimiter: delimiter char ("|",",","#","TAB","WHITESPACE")
    quote: quote char (quote="'" => single quotes, quote="chr(34)" => double quotes)
    header: y|n, data file contains field name at first line
    table: table name
    datafile: data file name
    loadtype: append|replace|update
        append: appends the new rows to the table.
        replace: all rows in the table are deleted and the new data is loaded.
        update: rows with the key of a line take its values, other lines are inserted.
    updatekey: key feild to update with, usually use primary key, only for loadtype=update.
    dateformat: date format (e.g. "YYYY-MM-DD HH24:MI:SS")
    timestampformat: timestamp format (e.g. 'YYYY-MM-DD-HH24.MI.SS.FF6')
    nullif: specifies that the column should be loaded as NULL ("BLANKS" for zero length strings being loaded into numeric columns)
    badfile: write the content that can not load to this badfile
    errors:  maxinum error count

example:
    load table=dim_state_data
         datafile=e:\temp\tables\dim_state_data_hdr_plus_1_row.csv
         delimiter="|"
         quote="chr(34)"
         header=y
         loadtype=replace
         dateformat="HH24.MI.SS"
         timestampformat="YYYY-MM-DD-HH24.MI.SS.FF6";
)text";

constexpr StringView kUnload =
    uR"text(parameters:
    delimiter: delimiter char ("|",",","#","TAB","WHITESPACE")
    quote: quote char (quote="'" => single quotes, quote="chr(34)" => double quotes)
    recorddelimiter: record delimiter (CRLF, CR, LF or other text), default is CRLF
    header: y|n, print field name at first line
    exportclob: y|n, unload the text of CLOB columns, default is n; BLOB columns stay empty (use exportlob)
    table: table name ("all" for unload all table)
    query: sql query string (can not use multi-line sql)
    schema: schema name, use this prameter to unload specific schema's data, if not set, use logon user's default schema
    datafile: data file name
    folder: data files folder (for unload all table)
    dateformat: date format (e.g. "YYYY-MM-DD HH24:MI:SS")
    timestampformat: timestamp format (e.g. 'YYYY-MM-DD-HH24.MI.SS.FF6')

examples:
    unload table=jobs datafile=e:\temp\tables\jobs.txt delimiter="," quote="chr(34)" header=y;
    unload query="select job_id,job_title from jobs" datafile=e:\temp\tables\jobs_part.txt delimiter="," quote="chr(34)" header=y;
    unload schema=hr table=all folder=e:\temp\tables delimiter="," quote="chr(34)" header=y;
)text";

}  // namespace

String GetVersionText() { return AnsiToWide(TERVAK_VERSION); }

void PrintBanner() {
  TConsole& console = TConsole::Get();
  console.WriteLine(u"Tervak: Release " + GetVersionText());
  console.WriteLine(u"Copyright (c) 2025-" + FormatDateTime(u"yyyy", Now()) + u" the Tervak developers");
  console.WriteLine();
}

String GetConnectHelp() { return StringReplace(kConnect, u"\n", u"\r\n"); }

void PrintHelp(const String& line) {
  TConsole& console = TConsole::Get();
  auto asks = [&](const String& word) { return line.ends_with(word) || line.ends_with(word + u';'); };
  if (asks(u"unload")) {
    console.Write(kUnload);
  } else if (asks(u"load")) {
    console.Write(kLoad);
  } else {
    console.WriteLine(u"Connect: ");
    console.WriteLine(GetConnectHelp());
    console.Write(kGeneral);
  }
}

}  // namespace tervak
