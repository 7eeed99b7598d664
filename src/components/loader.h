#pragma once

#include "tervak/components/connection.h"
#include "tervak/provider/loader.h"

namespace tervak {

enum TColumnKind : uint8_t { ckText, ckDate, ckInteger, ckLargeint, ckNumber };

class TDAColumn : public TCollectionItem {
 public:
  using TCollectionItem::TCollectionItem;
  String GetDisplayName() const override { return Name; }

  String Name;
  TFieldType FieldType = ftString;
  TColumnKind GetKind() const;  // that the type belongs to
  void SetKind(TColumnKind value);

 protected:
  void AssignTo(TPersistent& target) const override;
};

// Loads many rows into one table, fast.
//
//   Made<TUniLoader> loader;
//   loader.SetConnection(&connection);
//   loader.SpecificOptions.SetValue(u"DirectPath", u"False");  // which needs Oracle's client library
//   loader.TableName = u"EMP";
//   loader.OnPutData = [&](TDALoader& l) {
//     for (int row = 1; row <= 1000; ++row) l.PutColumnData(0, row, row);
//   };
//   loader.Load();
//
// Or OnGetColumnData is asked for every value, until it says that there are no more rows.
class TDALoader : public TComponent {
 public:
  explicit TDALoader(TComponent* owner = nullptr) : TComponent(owner) {}

  TCustomDAConnection* Connection() const { return FConnection; }
  void SetConnection(TCustomDAConnection* connection);
  TDATransaction* Transaction() const { return FTransaction; }
  void SetTransaction(TDATransaction* transaction);

  String TableName;
  TCollection& Columns() { return FColumns; }  // of TDAColumn; none: all of the table
  TDAColumn& Column(int index) const {
    return static_cast<TDAColumn&>(*FColumns.Item(static_cast<size_t>(index)));
  }
  virtual void CreateColumns();  // fills Columns from the table

  bool AutoCommit = true;   // with the connection's
  bool QuoteNames = false;  // column names are taken as they are written
  bool ResetValues = true;  // OnGetColumnData starts with no value; else with the one before
  // The provider's loader. Raises without a connection.
  TCRLoader& InternalLoader();

  virtual void Load();
  virtual void PutColumnData(int column, int row, const Variant& value);  // rows count from 1, columns from 0

  THandler<void(TDALoader&)> OnPutData;
  THandler<void(TDALoader&, TDAColumn& column, int row, Variant& value, bool& eof)> OnGetColumnData;

 protected:
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;
  virtual void SetLoaderOptions(TCRLoader&) {}  // before each load

 private:
  TImplicitUse BeginLoad();
  void ReadColumns();
  void WriteColumns();
  void PutData(TCRLoader& loader);

  TCustomDAConnection* FConnection = nullptr;
  TDATransaction* FTransaction = nullptr;
  Made<TCollection> FColumns{[](TCollection* collection) { return New<TDAColumn>(collection); }};
  Own<TCRLoader> FLoader;
  TCRLoaderClass FLoaderClass;
};

}  // namespace tervak
