#pragma once

#include "tervak/provider/record_set.h"

namespace tervak {

// Answers requests for what is in a database: a kind ("tables", "columns"...) and restrictions as name=value
// lines, such as TABLE_NAME=EMP, give rows.
//
// A provider makes the record set for its queries and overrides GetMetaData. For each kind that it has it runs a
// query on ResultSet() and returns it open, or fills Store() in the layout of the kind.
class TCRMetaData : public TObject {
 public:
  // The rows, all fetched. The kind may have blanks around it and any case; an empty one lists the kinds.
  Own<TMemData> OpenMetaData(TCRConnection* connection, TCRTransaction* transaction, const String& kind,
                             const TStrings& restrictions);

 protected:
  virtual Own<TCRRecordSet> CreateResultSet() = 0;
  // `kind` in lower case. The base has the lists of kinds and restrictions, and refuses all others.
  virtual TMemData& GetMetaData(const String& kind, const TStrings& restrictions);
  virtual void GetMetaDataKindsList(TStrings& list) const;  // sorted
  virtual void GetRestrictionNames(TStrings& list, const String& kind) const;

  TCRRecordSet& ResultSet() { return *FRecordSet; }

  // A table of its own: CreateFields lays out the columns of the kind and opens it, AppendRow adds a row
  // (missing values are null).
  TMemData& Store() { return *FStore; }
  void CreateFields(StringView kind);
  void AppendRow(const std::vector<Variant>& values);

  // Adds "column = 'value'" to the conditions, joined by AND. The value is taken as an identifier; an empty
  // one adds nothing, or with `whenEmpty` "column IS NULL".
  void AddWhere(String& where, const String& column, const String& value, bool whenEmpty = false);
  // One answer for each allowed name: whether the comma-separated list has it. An empty list has them all.
  static std::vector<bool> ParseTypesList(const String& text, std::initializer_list<StringView> allowed);

 private:
  TMemData& GetMetaDataKinds();
  TMemData& GetRestrictions(const TStrings& restrictions);

  Own<TMemData> FStore;
  Own<TCRRecordSet> FRecordSet;
};

}  // namespace tervak
