// What a dataset's data source says about its columns, before there are fields.
#pragma once

#include <memory>

#include "tervak/runtime/field_types.h"
#include "tervak/runtime/text.h"

namespace tervak {

class TDataSet;
class TFieldDef;

enum TFieldAttribute : uint8_t {  // flags
  faHiddenCol = 1,                // gets no field of its own
  faReadonly = 2,
  faRequired = 4,
  faUnNamed = 16,
  faFixed = 32,
  faUnsigned = 64  // an ftLargeint without negative numbers
};

class TFieldDefs {
 public:
  explicit TFieldDefs(TDataSet* dataSet, TFieldDef* parent = nullptr);
  TFieldDefs(const TFieldDefs&) = delete;
  TFieldDefs& operator=(const TFieldDefs&) = delete;

  size_t Count() const { return FItems.size(); }
  TFieldDef& operator[](size_t index) const { return *FItems[index]; }
  TFieldDef& Add(String name, TFieldType type, int size = 0, bool required = false, int fieldNo = 0);
  void Clear();
  TFieldDef* FindDef(StringView name) const;  // by FullName, ignoring case; in the children too
  TFieldDef& Find(StringView name) const;     // raises "Field '%s' not found"

  // Without it the definitions are outdated: Update asks the data source anew.
  bool Updated = false;
  void Update();

 private:
  TDataSet* FDataSet;
  TFieldDef* FParent;
  std::vector<std::unique_ptr<TFieldDef>> FItems;
};

class TFieldDef {
 public:
  TFieldDef(TDataSet* dataSet, TFieldDef* parent) : ParentDef(parent), ChildDefs(dataSet, this) {}

  String FullName() const;  // ADDRESS.CITY, LINES[3]

  String Name;
  TFieldType DataType = ftUnknown;
  int Size = 0;  // characters or bytes; the scale of decimals
  int Precision = 0;
  int FieldNo = 0;  // from 1
  bool Required = false;
  uint8_t Attributes = 0;      // TFieldAttribute
  TFieldDef* const ParentDef;  // null at the top
  TFieldDefs ChildDefs;        // the attributes of an object column
};

// "PARENT.NAME", or "PARENT[INDEX]" for an element of an array, which may be named so already.
String JoinFieldNames(const String& parent, bool isElement, const String& name);

}  // namespace tervak
