// Connection strings: "Provider Name=Oracle;User ID=scott;Password="a;b"".
//
// Keys are registered with names, a kind of value, a default and a code; the builder reads and writes the
// owner's values through two callbacks by that code. A second builder may stand behind it, for the keys of
// the database.
//
// Blanks around keys and values do not count, and neither does the case of keys. Strings in double or single
// quotes and comments are taken whole, so that ";" and "=" in them do not separate; double quotes around a
// whole value fall away. A key that the text does not name gets its default.
#pragma once

#include <functional>
#include <span>

#include "tervak/runtime/variant.h"

namespace tervak {

TERVAK_EXCEPTION(EConnectionStringError, Exception);

// The codes of keys that are no property of the provider.
enum TConnectionStringCode : int {
  cpPersistSecurityInfo = -7,
  cpValidateConnection,
  cpMinPoolSize,
  cpMaxPoolSize,
  cpConnectionLifetime,
  cpPooling,
  cpLoginPrompt
};

struct TConnectionStringParam {
  enum TKind : uint8_t { Integer, Boolean, Text, Enumeration };

  int Level;  // 4 is applied and written first, 0 last
  String Name;
  std::vector<String> Synonyms;
  int Code;
  TKind Kind;
  Variant Default = Variant::Null();      // a value equal to it is not written; Null = there is none
  std::span<const StringView> EnumNames;  // by ordinal
  String EnumPrefix = {};                 // left out when written, optional when read
};

class TConnectionStringBuilder;
using TGetConnectionParam = std::function<Variant(int code)>;
using TSetConnectionParam = std::function<void(int code, const Variant& value)>;
using TConnectionStringBuilderClass =
    ClassRef<TConnectionStringBuilder, TGetConnectionParam, TSetConnectionParam>;

class TConnectionStringBuilder : public TObject {
 public:
  TConnectionStringBuilder(TGetConnectionParam getParam, TSetConnectionParam setParam);

  String GetConnectionString();
  // A text that cannot be applied leaves the owner's values as they were.
  void SetConnectionString(const String& text);

  // The class of the second builder; it may change while a text is applied, by a key that names the provider.
  void SetProviderBuilderClass(TConnectionStringBuilderClass builderClass);

 protected:
  struct TPair {
    String Key, Value;
    bool Quoted;  // the value stood in double quotes
  };

  void AfterConstruction() override;

  void AddParam(TConnectionStringParam param);                      // replaces one of the same code
  virtual void InitParams() = 0;                                    // registers the keys
  virtual bool IsHiddenParam(int /*code*/) const { return false; }  // accepted, but without effect
  virtual Variant GetParamValue(const TConnectionStringParam& param) { return FGetParam(param.Code); }
  virtual void SetParamValue(const TConnectionStringParam& param, const Variant& value) {
    FSetParam(param.Code, value);
  }
  virtual void SetParamStr(const TConnectionStringParam& param, const String& text);
  virtual void InitDefaultValues();
  virtual void CheckParsedParam(const TPair&) {}                    // may refuse a pair
  virtual bool ProcessUnknownParam(const TPair&) { return false; }  // True: it is dealt with
  virtual void WriteParam(String& text, const TConnectionStringParam& param);
  virtual void AppendExtraParams(String&) {}
  virtual Own<TConnectionStringBuilder> CreateProviderBuilder();

  TConnectionStringBuilderClass ProviderBuilderClass() const { return FProviderBuilderClass; }
  TConnectionStringBuilder* ProviderBuilder() const { return FProviderBuilder.get(); }

  TGetConnectionParam FGetParam;
  TSetConnectionParam FSetParam;

 private:
  std::vector<TPair> Parse(const String& text);
  void Apply(const String& text);
  void ApplyParams(std::vector<TPair>& pairs);
  void ResetAll();
  template <class F>
  void ForEachParam(F&& call);  // that is not hidden, in the order of the levels

  std::vector<TConnectionStringParam> FParams;
  TConnectionStringBuilderClass FProviderBuilderClass;
  std::shared_ptr<TConnectionStringBuilder> FProviderBuilder;  // held while it runs, though replaced
};

// The keys that every connection has: login prompt and pooling.
class TCRConnectionStringBuilder : public TConnectionStringBuilder {
 public:
  using TConnectionStringBuilder::TConnectionStringBuilder;

 protected:
  void InitParams() override;
  bool IsHiddenParam(int code) const override { return code == cpPersistSecurityInfo; }
};

}  // namespace tervak
