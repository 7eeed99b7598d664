// A connection component on the fake provider, and a table to query.
#pragma once

#include <gtest/gtest.h>

#include "error_message.h"
#include "fake_provider/fake_provider.h"
#include "tervak/components/dataset.h"

namespace tervak {

class TTestConnection : public TCustomDAConnection {
 public:
  using TCustomDAConnection::TCustomDAConnection;
  TCRConnectionClass GetConnectionClass() const override { return fake::ConnectionClass(); }
  bool IsMultipleTransactionsSupported() const override { return SeveralTransactions; }
  bool SeveralTransactions = false;
};

class ComponentsTest : public testing::Test {
 protected:
  ComponentsTest() {
    SetEmployees(u"SELECT * FROM EMP", 60);
    FServer.MetaData[u"indexcolumns"] = {};  // no table has a key
    FQuery.SetConnection(&FConnection);
    FStatement.SetConnection(&FConnection);
    FQuery.SetSQL(u"SELECT * FROM EMP");
  }
  void SetEmployees(const String& sql, int rows) {
    fake::TResult result{{{u"ID", dtInt32}, {u"NAME", dtString, 20}, {u"DEPTNO", dtInt32}}, {}};
    for (int i = 1; i <= rows; ++i) result.Rows.push_back({i, u"name " + IntToStr(i), 10 * (i % 3 + 1)});
    FServer.Results[sql] = std::move(result);
  }

  fake::TServer FServer;
  Made<TTestConnection> FConnection;
  Made<TCustomDADataSet> FQuery;
  Made<TCustomDASQL> FStatement;
};

}  // namespace tervak
