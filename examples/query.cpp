// Connects, runs a query with a parameter and prints its rows: example_query localhost:1521:orcl
#include <cstdio>

#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"

using namespace tervak;

static void PrintEmployees(const char* server, int department) {
  Made<TUniConnection> connection;
  connection.SetProviderName(u"Oracle");
  connection.SpecificOptions.SetValue(u"Direct", u"True");  // no Oracle software is needed
  connection.SetServer(FromUtf8(server));
  connection.SetUsername(u"scott");
  connection.SetPassword(u"tiger");

  Made<TUniQuery> query;
  query.SetConnection(&connection);
  query.SetSQL(u"SELECT ename, sal FROM emp WHERE deptno = :dept ORDER BY ename");
  query.ParamByName(u"dept").SetAsInteger(department);
  for (query.Open(); !query.Eof(); query.Next())
    std::printf("%-10s %8.2f\n", ToUtf8(query.FieldByName(u"ENAME").AsString()).c_str(),
                query.FieldByName(u"SAL").AsFloat());
}

int main(int argc, char** argv) {
  try {
    PrintEmployees(argc > 1 ? argv[1] : "localhost:1521:orcl", 10);
  } catch (const Exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
