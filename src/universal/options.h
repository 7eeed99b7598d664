// Options that a provider has for each kind of object. Users write them as lines, "Oracle.Direct=True" or
// "Direct=True"; they reach a provider's object as properties.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "tervak/runtime/enum_type.h"
#include "tervak/runtime/strings.h"
#include "tervak/runtime/variant.h"

namespace tervak {

// Whether the object's class is exactly T, no descendant.
template <class T>
bool IsExactly(const TObject& object) {
  return dynamic_cast<const Made<T>*>(&object) != nullptr;
}
using TClassTest = bool (*)(const TObject&);

// A text option; the other kinds accept and give other values.
class TOption {
 public:
  TOption(String name, int propId, std::vector<TClassTest> classes, Variant defaultValue)
      : Name(std::move(name)),
        PropId(propId),
        Classes(std::move(classes)),
        Default(std::move(defaultValue)) {}
  virtual ~TOption() = default;

  virtual String ValueToStr(const Variant& value) const { return value.ToString(); }
  virtual Variant StrToValue(const String& text) const { return text; }
  virtual bool CheckValue(const String&) const { return true; }
  void Validate(const String& text) const;  // raises "Invalid value: %s for option %s"

  const String Name;
  const int PropId;
  const std::vector<TClassTest> Classes;  // of the objects that receive the option
  const Variant Default;
  // The component has a property for the same. That one counts, unless a line names the option.
  bool RepeatsProperty = false;
};
using TStringOption = TOption;

class TIntegerOption : public TOption {
 public:
  using TOption::TOption;
  String ValueToStr(const Variant& value) const override { return IntToStr(value.ToInt64()); }
  Variant StrToValue(const String& text) const override { return StrToInt(Trim(text)); }
  bool CheckValue(const String& text) const override;
};

class TBooleanOption : public TOption {
 public:
  using TOption::TOption;
  String ValueToStr(const Variant& value) const override { return BoolToStr(value.ToBoolean()); }
  Variant StrToValue(const String& text) const override { return SameText(Trim(text), u"True"); }
  bool CheckValue(const String& text) const override;
};

// The value is the ordinal, the text its name.
class TEnumeratorOption : public TOption {
 public:
  TEnumeratorOption(String name, int propId, std::vector<TClassTest> classes, uint8_t defaultValue,
                    TEnumType type)
      : TOption(std::move(name), propId, std::move(classes), defaultValue), FType(type) {}
  String ValueToStr(const Variant& value) const override {
    return String(FType.Names[static_cast<size_t>(value.ToInt32())]);
  }
  Variant StrToValue(const String& text) const override {
    return static_cast<uint8_t>(FType.Find(Trim(text)));
  }
  bool CheckValue(const String& text) const override { return FType.Find(Trim(text)) >= 0; }

 private:
  TEnumType FType;
};

// The options of one kind of object, by name.
class TOptionsList {
 public:
  explicit TOptionsList(String providerName) : FProviderName(std::move(providerName)) {}

  void Add(std::unique_ptr<TOption> option);
  size_t Count() const { return FOptions.size(); }
  const TOption& GetOption(size_t index) const { return *FOptions.at(index); }
  const TOption* FindOption(StringView name) const;  // both give null when there is none
  const TOption* FindOptionById(int propId) const;

  // Sets every option that the object's class receives: the value of the first line that names it, or the
  // default. An option that repeats a property of the component has no default here.
  using TSetter = std::function<void(int propId, const Variant& value)>;
  void ApplyOptions(const TStringList& lines, const TObject& object, const TSetter& setProp) const;

 private:
  String FProviderName;
  std::vector<std::unique_ptr<TOption>> FOptions;
};

struct TOptionString {
  String Prefix, Name, Value;  // nothing is trimmed
};
TOptionString SplitOptionString(StringView text);  // all empty without "="

}  // namespace tervak
