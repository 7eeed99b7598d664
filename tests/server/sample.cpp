// The tables that every server starts with.
#include "server/sample.h"

namespace tervak::standin {

const std::vector<std::string>& SampleStatements() {
  static const std::vector<std::string> all = [] {
    std::vector<std::string> s = {
        "CREATE TABLE dept (deptno NUMBER(2) CONSTRAINT pk_dept PRIMARY KEY, dname VARCHAR2(14), loc "
        "VARCHAR2(13))",
        "CREATE TABLE emp (empno NUMBER(4) CONSTRAINT pk_emp PRIMARY KEY, ename VARCHAR2(10), job "
        "VARCHAR2(9), mgr NUMBER(4), "
        "hiredate DATE, sal NUMBER(7,2), comm NUMBER(7,2), deptno NUMBER(2) CONSTRAINT fk_deptno REFERENCES "
        "dept)",
        "INSERT INTO dept VALUES (10, 'ACCOUNTING', 'NEW YORK')",
        "INSERT INTO dept VALUES (20, 'RESEARCH', 'DALLAS')",
        "INSERT INTO dept VALUES (30, 'SALES', 'CHICAGO')",
        "INSERT INTO dept VALUES (40, 'OPERATIONS', 'BOSTON')"};
    const char* const rows[] = {"7369, 'SMITH', 'CLERK', 7902, DATE '1980-12-17', 800, NULL, 20",
                                "7499, 'ALLEN', 'SALESMAN', 7698, DATE '1981-02-20', 1600, 300, 30",
                                "7521, 'WARD', 'SALESMAN', 7698, DATE '1981-02-22', 1250, 500, 30",
                                "7566, 'JONES', 'MANAGER', 7839, DATE '1981-04-02', 2975, NULL, 20",
                                "7654, 'MARTIN', 'SALESMAN', 7698, DATE '1981-09-28', 1250, 1400, 30",
                                "7698, 'BLAKE', 'MANAGER', 7839, DATE '1981-05-01', 2850, NULL, 30",
                                "7782, 'CLARK', 'MANAGER', 7839, DATE '1981-06-09', 2450, NULL, 10",
                                "7788, 'SCOTT', 'ANALYST', 7566, DATE '1987-04-19', 3000, NULL, 20",
                                "7839, 'KING', 'PRESIDENT', NULL, DATE '1981-11-17', 5000, NULL, 10",
                                "7844, 'TURNER', 'SALESMAN', 7698, DATE '1981-09-08', 1500, 0, 30",
                                "7876, 'ADAMS', 'CLERK', 7788, DATE '1987-05-23', 1100, NULL, 20",
                                "7900, 'JAMES', 'CLERK', 7698, DATE '1981-12-03', 950, NULL, 30",
                                "7902, 'FORD', 'ANALYST', 7566, DATE '1981-12-03', 3000, NULL, 20",
                                "7934, 'MILLER', 'CLERK', 7782, DATE '1982-01-23', 1300, NULL, 10"};
    for (auto r : rows) s.push_back("INSERT INTO emp VALUES (" + std::string(r) + ")");
    return s;
  }();
  return all;
}

}  // namespace tervak::standin
