// A list of texts with an object each. Text joins the lines with CR LF, the last one included; positions
// in SQL texts rely on that.
#pragma once

#include <functional>

#include "tervak/runtime/object.h"
#include "tervak/runtime/text.h"

namespace tervak {

class TStringList {
 public:
  TStringList() = default;
  TStringList(std::initializer_list<String> lines);
  TStringList(const TStringList& other);  // all but the events
  TStringList& operator=(const TStringList& other) {
    Assign(other);
    return *this;
  }
  virtual ~TStringList() = default;

  size_t Count() const { return FItems.size(); }
  const String& operator[](size_t index) const { return Get(index); }
  const String& Get(size_t index) const;  // "List index out of bounds (%d)"
  virtual void Put(size_t index, String text);
  void* Object(size_t index) const;  // not owned
  void SetObject(size_t index, void* object);

  size_t Add(String text) { return AddObject(std::move(text), nullptr); }
  size_t AddObject(String text, void* object);  // a sorted list places it itself
  void Insert(size_t index, String text) { InsertItem(index, std::move(text), nullptr); }
  void AddStrings(const TStringList& other);
  virtual void Delete(size_t index);
  virtual void Clear();
  virtual void Assign(const TStringList& other);
  bool Equals(const TStringList& other) const;

  int IndexOf(StringView text) const;               // -1 = absent; ignores case unless CaseSensitive
  bool Find(StringView text, size_t& index) const;  // binary search of a sorted list
  void Sort();
  void SetSorted(bool sorted);
  bool Sorted() const { return FSorted; }
  bool CaseSensitive = false;
  bool AllowDuplicates = false;  // a sorted list otherwise gives the index of the equal text it has

  // name=value lines; names compare without case.
  virtual int IndexOfName(StringView name) const;
  String Name(size_t index) const;  // "" without "="
  String ValueFromIndex(size_t index) const;
  String Value(StringView name) const;               // "" when absent
  void SetValue(StringView name, StringView value);  // an empty value removes the line

  String Text() const;
  void SetText(StringView text);  // splits at CR LF, CR and LF
  String LineBreak = u"\r\n";
  // Lines from SetText keep the break that they had: in SQL it may lie inside a literal.
  bool KeepLineBreaks = false;

  void LoadFromFile(const String& name);  // byte-order mark, else the system's code page
  void SaveToFile(const String& name) const;

  void BeginUpdate();
  void EndUpdate();  // one OnChange for all that came between
  std::function<void()> OnChanging, OnChange;

 protected:
  virtual void InsertItem(size_t index, String text, void* object);
  void Changing();
  void Changed();

 private:
  struct Item {
    String Text;
    void* Object;
    const char16_t* Break = nullptr;  // null: the list's
  };
  std::vector<Item> FItems;
  bool FSorted = false;
  int FUpdateCount = 0;
};
using TStrings = TStringList;

}  // namespace tervak
