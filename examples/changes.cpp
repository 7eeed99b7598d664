// Changes rows in one transaction, in a batch and one by one, reads a procedure's cursor, and takes all of it
// back: example_changes localhost:1521:orcl
#include <cstdio>

#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"

using namespace tervak;

static void AddDepartments(TUniConnection& connection) {
  Made<TUniSQL> insert;
  insert.SetConnection(&connection);
  insert.SetSQL(u"INSERT INTO dept (deptno, dname) VALUES (:deptno, :dname)");
  insert.ParamByName(u"deptno").SetValue(Variant::Array{50, 60, 70});
  insert.ParamByName(u"dname").SetValue(Variant::Array{u"TRAINING", u"TRAVEL", u"LEGAL"});
  insert.ExecuteIters(3, 0);  // all three in one call; Execute would send the first
  std::printf("%d departments added\n", insert.RowsAffected());
}

static void RaiseSalary(TUniConnection& connection, const String& name, double by) {
  Made<TUniQuery> employee;
  employee.SetConnection(&connection);
  employee.SetSQL(
      u"SELECT empno, sal FROM emp WHERE ename = :name");  // with the key, so that rows can be changed
  employee.ParamByName(u"name").SetAsString(name);
  for (employee.Open(); !employee.Eof(); employee.Next()) {
    TField& salary = employee.FieldByName(u"SAL");
    employee.Edit();
    salary.SetValue(salary.AsFloat() + by);
    employee.Post();
  }
}

static void PrintStaff(TUniConnection& connection, int department) {
  Made<TUniQuery> staff;
  staff.SetConnection(&connection);
  staff.SetSQL(u"BEGIN staff_of(:department, :staff); END;");
  staff.ParamByName(u"department").SetAsInteger(department);
  staff.ParamByName(u"staff").SetDataType(ftCursor);
  staff.ParamByName(u"staff").ParamType = ptOutput;
  for (staff.Open(); !staff.Eof(); staff.Next())
    std::printf("%-10s %8.2f\n", ToUtf8(staff.FieldByName(u"ENAME").AsString()).c_str(),
                staff.FieldByName(u"SAL").AsFloat());
}

int main(int argc, char** argv) {
  try {
    Made<TUniConnection> connection;
    connection.SetProviderName(u"Oracle");
    connection.SpecificOptions.SetValue(u"Direct", u"True");
    connection.SetServer(FromUtf8(argc > 1 ? argv[1] : "localhost:1521:orcl"));
    connection.SetUsername(u"scott");
    connection.SetPassword(u"tiger");
    connection.Connect();  // before a transaction; a query would connect by itself
    connection.ExecuteSQL(
        u"CREATE OR REPLACE PROCEDURE staff_of(department IN NUMBER, staff OUT SYS_REFCURSOR) IS "
        u"BEGIN OPEN staff FOR SELECT ename, sal FROM emp WHERE deptno = department ORDER BY ename; END;");

    connection.StartTransaction();  // from here on nothing commits by itself; an error ends in a rollback
    AddDepartments(connection);
    RaiseSalary(connection, u"KING", 250);
    PrintStaff(connection, 10);
    connection.Rollback();
    connection.ExecuteSQL(u"DROP PROCEDURE staff_of");
  } catch (const Exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
