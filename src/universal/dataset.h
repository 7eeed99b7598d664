#pragma once

#include "tervak/components/dataset.h"
#include "tervak/universal/statement.h"

namespace tervak {

// The rows of a statement on a universal connection.
class TCustomUniDataSet : public TCustomDADataSet {
 public:
  explicit TCustomUniDataSet(TComponent* owner = nullptr);

  TSpecificOptionsList SpecificOptions;  // they change only while it is closed

  void Prepare() override;
  void UnPrepare() override;
  void ExecuteIters(int iters, int offset) override;
  void SetData(Own<TData> data) override;
  void SetDataSetService(Own<TDataSetService> service) override;
  TDATransaction* GetTransaction() const override;
  TCRCursor* GetCursor() const override;
  void SetCursor(TCRCursor* cursor) override;
  TSQLParserClass GetParserClass() const override { return UniStatement().GetParserClass(); }
  const TFieldTypeMap& GetFieldTypeMap() const override { return UniStatement().GetFieldTypeMap(); }
  String AddWhereCondition(const String& sql, const String& condition) const override;
  String SetOrderBy(const String& sql, const String& fields) const override;
  void Assign(const TPersistent& source) override;

 protected:
  Own<TCustomDASQL> CreateInternalSQL() override { return New<TUniSQL>(); }
  TDataSetServiceClass GetDataSetServiceClass() const override {
    return GetProvider().GetDataSetServiceClass();
  }
  TFieldClass GetFieldClassByDataType(TFieldType type, TDataTypeCode dataType) override;
  bool UseFullFieldDefNames() override { return GetProvider().NeedFullFieldDefNames(); }
  void ConnectionBegun() override;
  void OpenCursor(bool infoOnly) override;
  void CloseCursor() override;
  void InternalRefresh() override;
  void InternalEdit() override;
  void InternalPost() override;
  void InternalDelete() override;

 private:
  TUniSQL& UniStatement() const { return static_cast<TUniSQL&>(Statement()); }
  TUniConnection* UniConnection() const { return UniStatement().UniConnection(); }
  TUniProvider& GetProvider() const { return UniStatement().GetProvider(); }
  String ExpandMacros(String sql) const;

  Ref<TUniCursor> FCursor;       // that it was opened on
  bool FOptionsChanged = false;  // since the provider's objects got them
};

using TUniEncryptor = TCREncryptor;

class TUniQuery : public TCustomUniDataSet {
 public:
  using TCustomUniDataSet::TCustomUniDataSet;
};

}  // namespace tervak
