#include "tervak/runtime/strings.h"

#include <algorithm>

#include "tervak/runtime/streams.h"

namespace tervak {

namespace {

class Bracket {  // one OnChange for a whole change, also when it fails
 public:
  explicit Bracket(TStringList& list) : FList(list) { FList.BeginUpdate(); }
  ~Bracket() noexcept(false) { FList.EndUpdate(); }

 private:
  TStringList& FList;
};

int Compare(const TStringList& list, StringView a, StringView b) {
  return list.CaseSensitive ? a.compare(b) : AnsiCompareText(a, b);
}

}  // namespace

TStringList::TStringList(std::initializer_list<String> lines) {
  for (auto& line : lines) FItems.push_back({line, nullptr, nullptr});
}

TStringList::TStringList(const TStringList& other)
    : CaseSensitive(other.CaseSensitive),
      AllowDuplicates(other.AllowDuplicates),
      LineBreak(other.LineBreak),
      KeepLineBreaks(other.KeepLineBreaks),
      FItems(other.FItems),
      FSorted(other.FSorted) {}

const String& TStringList::Get(size_t index) const {
  if (index >= FItems.size()) throw EListError(Format(u"List index out of bounds (%d)", index));
  return FItems[index].Text;
}

void TStringList::Put(size_t index, String text) {
  Get(index);
  if (FSorted) throw EListError(u"Operation not allowed on sorted list");
  Changing();
  FItems[index].Text = std::move(text);
  Changed();
}

void* TStringList::Object(size_t index) const { return Get(index), FItems[index].Object; }

void TStringList::SetObject(size_t index, void* object) {
  Get(index);
  Changing();
  FItems[index].Object = object;
  Changed();
}

size_t TStringList::AddObject(String text, void* object) {
  size_t index = FItems.size();
  if (FSorted && Find(text, index) && !AllowDuplicates) return index;
  InsertItem(index, std::move(text), object);
  return index;
}

void TStringList::InsertItem(size_t index, String text, void* object) {
  if (index > FItems.size()) throw EListError(Format(u"List index out of bounds (%d)", index));
  Changing();
  FItems.insert(FItems.begin() + static_cast<ptrdiff_t>(index), {std::move(text), object, nullptr});
  Changed();
}

void TStringList::AddStrings(const TStringList& other) {
  Bracket bracket(*this);
  const size_t count = other.Count();  // `other` may be this list
  for (size_t i = 0; i < count; ++i) {
    const size_t index = AddObject(other.FItems[i].Text, other.FItems[i].Object);
    if (KeepLineBreaks) FItems[index].Break = other.FItems[i].Break;
  }
}

void TStringList::Delete(size_t index) {
  Get(index);
  Changing();
  FItems.erase(FItems.begin() + static_cast<ptrdiff_t>(index));
  Changed();
}

void TStringList::Clear() {
  if (FItems.empty()) return;
  Changing();
  FItems.clear();
  Changed();
}

void TStringList::Assign(const TStringList& other) {
  if (this == &other) return;
  Bracket bracket(*this);
  Clear();
  LineBreak = other.LineBreak;
  AddStrings(other);
}

bool TStringList::Equals(const TStringList& other) const {
  return std::equal(FItems.begin(), FItems.end(), other.FItems.begin(), other.FItems.end(),
                    [](auto& a, auto& b) { return a.Text == b.Text; });
}

int TStringList::IndexOf(StringView text) const {
  if (FSorted) {
    size_t index;
    return Find(text, index) ? static_cast<int>(index) : -1;
  }
  for (size_t i = 0; i < FItems.size(); ++i)
    if (CaseSensitive ? FItems[i].Text == text : AnsiSameText(FItems[i].Text, text))
      return static_cast<int>(i);
  return -1;
}

bool TStringList::Find(StringView text, size_t& index) const {
  auto it = std::lower_bound(FItems.begin(), FItems.end(), text, [&](const Item& item, StringView t) {
    return Compare(*this, item.Text, t) < 0;
  });
  index = static_cast<size_t>(it - FItems.begin());
  return it != FItems.end() && Compare(*this, it->Text, text) == 0;
}

void TStringList::Sort() {
  if (FSorted || FItems.size() < 2) return;
  Changing();
  std::stable_sort(FItems.begin(), FItems.end(),
                   [&](const Item& a, const Item& b) { return Compare(*this, a.Text, b.Text) < 0; });
  Changed();
}

void TStringList::SetSorted(bool sorted) {
  if (sorted) Sort();
  FSorted = sorted;
}

int TStringList::IndexOfName(StringView name) const {
  for (size_t i = 0; i < FItems.size(); ++i) {
    const StringView text = FItems[i].Text;
    const size_t end = text.find(u'=');
    if (end != text.npos && AnsiSameText(text.substr(0, end), name)) return static_cast<int>(i);
  }
  return -1;
}

String TStringList::Name(size_t index) const {
  const String& text = Get(index);
  const size_t end = text.find(u'=');
  return end == text.npos ? String() : text.substr(0, end);
}

String TStringList::ValueFromIndex(size_t index) const {
  const String& text = Get(index);
  const size_t end = text.find(u'=');
  return end == text.npos ? String() : text.substr(end + 1);
}

String TStringList::Value(StringView name) const {
  const int index = IndexOfName(name);
  return index < 0 ? String() : ValueFromIndex(static_cast<size_t>(index));
}

void TStringList::SetValue(StringView name, StringView value) {
  const int found = IndexOfName(name);
  if (value.empty()) {
    if (found >= 0) Delete(static_cast<size_t>(found));
    return;
  }
  String text(name);
  text.append(u"=").append(value);
  if (found >= 0)
    Put(static_cast<size_t>(found), std::move(text));
  else
    Add(std::move(text));
}

String TStringList::Text() const {
  const auto lineBreak = [&](const Item& item) { return item.Break ? StringView(item.Break) : LineBreak; };
  size_t length = 0;
  for (auto& item : FItems) length += item.Text.size() + lineBreak(item).size();
  String text;
  text.reserve(length);
  for (auto& item : FItems) text.append(item.Text).append(lineBreak(item));
  return text;
}

void TStringList::SetText(StringView text) {
  Bracket bracket(*this);
  Clear();
  size_t start = 0;
  while (start < text.size()) {
    size_t end = text.find_first_of(u"\r\n", start);
    if (end == text.npos) end = text.size();
    const StringView behind = text.substr(end, 2);
    const char16_t* const lineBreak = behind == u"\r\n"         ? u"\r\n"
                                      : behind.empty()          ? nullptr
                                      : behind.front() == u'\n' ? u"\n"
                                                                : u"\r";
    const size_t index = Add(String(text.substr(start, end - start)));
    if (KeepLineBreaks) FItems[index].Break = lineBreak;
    start = end + (behind == u"\r\n" ? 2 : 1);
  }
}

void TStringList::LoadFromFile(const String& name) {
  TMemoryStream stream;
  stream.LoadFromFile(name);
  const Bytes& data = stream.Data();
  const AnsiView bytes(reinterpret_cast<const char*>(data.data()), data.size());
  if (bytes.starts_with("\xEF\xBB\xBF")) return SetText(FromUtf8(bytes.substr(3)));
  const bool little = bytes.starts_with("\xFF\xFE"), big = bytes.starts_with("\xFE\xFF");
  if (!little && !big) return SetText(AnsiToWide(bytes));
  String text;
  text.reserve(data.size() / 2);
  for (size_t i = 2; i + 1 < data.size(); i += 2)
    text += static_cast<char16_t>(little ? data[i] | data[i + 1] << 8 : data[i + 1] | data[i] << 8);
  SetText(text);
}

void TStringList::SaveToFile(const String& name) const {
  const AnsiString bytes = WideToAnsi(Text());
  TFileStream file(name, TFileMode::Create);
  file.WriteExact(bytes.data(), bytes.size());
}

void TStringList::BeginUpdate() {
  Changing();
  ++FUpdateCount;
}

void TStringList::EndUpdate() {
  Assert(FUpdateCount > 0, "EndUpdate without BeginUpdate");
  --FUpdateCount;
  Changed();
}

void TStringList::Changing() {
  if (FUpdateCount == 0 && OnChanging) OnChanging();
}

void TStringList::Changed() {
  if (FUpdateCount == 0 && OnChange) OnChange();
}

}  // namespace tervak
