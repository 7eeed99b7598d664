// Raises one employee's salary: payroll localhost:1521:orcl 5%
#include <cstdio>

#include "common/parser.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"

static tervak::Made<tervak::TUniConnection> connection;

int main(int, char** arguments) {
  connection.SetPooling(true);
  connection.SetProviderName(u"Oracle");
  connection.SpecificOptions.SetValue(u"Direct", u"True");
  connection.SetServer(tervak::FromUtf8(arguments[1]));
  connection.SetUsername(u"scott");
  connection.SetPassword(u"tiger");

  tervak::Made<tervak::TUniQuery> employee;
  employee.SetConnection(&connection);
  employee.SetSQL(u"SELECT empno, sal FROM emp WHERE ename = 'KING'");
  employee.Open();
  tervak::TField& salary = employee.FieldByName(u"SAL");
  employee.Edit();
  salary.SetValue(salary.AsFloat() * ParseRaise(arguments[2]));
  employee.Post();
  employee.RefreshRecord();
  std::printf("%.2f\n", salary.AsFloat());
}
