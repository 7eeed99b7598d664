#include "tervak/components/connection_string.h"

#include <algorithm>

#include "tervak/common/parser.h"
#include "tervak/provider/provider_types.h"

namespace tervak {

namespace {

// A value or key, up to a code that ends it. The lexeme that ended it is the parser's last.
int ReadPart(TParser& parser, String& into, bool isKey) {
  for (;;) {
    const int code = parser.GetNextCode();
    if (code == lcEnd || code == lxSemicolon || (isKey && code == lxEqual)) return code;
    into += parser.Lexem();
  }
}

void PrepareParser(TParser& parser) {
  parser.OmitBlank = false;
  parser.IgnoreInlineComment = true;
  parser.QuotedString = true;
  parser.OmitKeywords = true;
}

bool TakeQuotes(String& value) {
  value = Trim(value);
  if (value.size() < 2 || value.front() != u'"' || value.back() != u'"') return false;
  value = Trim(StringView(value).substr(1, value.size() - 2));
  return true;
}

bool ReadsAs(const String& written, const String& value) {
  TParser parser(written + u";;");  // a string or comment that stays open would take the first ";"
  PrepareParser(parser);
  String read;
  ReadPart(parser, read, false);
  if (parser.GetNextCode() != lxSemicolon) return false;
  TakeQuotes(read);
  return read == value;
}

String WriteValue(const String& text) {
  const String quoted = u'"' + text + u'"';
  const bool plainFirst = text.find(u'=') == String::npos;
  if (plainFirst && ReadsAs(text, text)) return text;
  if (ReadsAs(quoted, text)) return quoted;
  if (ReadsAs(text, text)) return text;
  throw EConnectionStringError(u"The value cannot be written into a connection string");
}

bool IsSecret(const TConnectionStringParam& param) {
  return param.Code == prPassword || param.Code == prHttpPassword || param.Code == prProxyPassword ||
         param.Code == prSSLKey;
}

bool HasName(const TConnectionStringParam& param, StringView key) {
  return SameText(param.Name, key) || std::any_of(param.Synonyms.begin(), param.Synonyms.end(),
                                                  [&](const String& name) { return SameText(name, key); });
}

String ToText(const TConnectionStringParam& param, const Variant& value) {
  if (value.IsEmpty()) throw Exception(u"Value can't be Empty");
  if (value.IsNull()) throw Exception(u"Value can't be Null");
  if (value.IsObject()) throw Exception(u"Value can't be Unknown");
  if (value.IsStr()) return value.ToString();
  switch (param.Kind) {
    case TConnectionStringParam::Integer:
      if (!value.IsOrdinal()) throw Exception(u"Could not convert into ordinal value");
      return IntToStr(value.ToInt64());
    case TConnectionStringParam::Boolean:
      if (value.Type() != varBoolean) throw Exception(u"Could not convert into boolean value");
      return BoolToStr(value.ToBoolean());
    case TConnectionStringParam::Text:
      return value.ToString();
    case TConnectionStringParam::Enumeration: {
      const int64_t ordinal = value.IsOrdinal() ? value.ToInt64() : -1;
      if (ordinal < 0 || ordinal >= static_cast<int64_t>(param.EnumNames.size()))
        throw Exception(u"Could not convert into enumeration");
      StringView name = param.EnumNames[static_cast<size_t>(ordinal)];
      if (name.starts_with(param.EnumPrefix)) name.remove_prefix(param.EnumPrefix.size());
      return String(name);
    }
  }
  throw Exception(u"Unknown parameter type");
}

Variant FromText(const TConnectionStringParam& param, const String& text) {
  switch (param.Kind) {
    case TConnectionStringParam::Integer:
      return StrToInt(text);
    case TConnectionStringParam::Boolean:
      return StrToBool(text);
    case TConnectionStringParam::Text:
      return text;
    case TConnectionStringParam::Enumeration:
      for (const String& name : {text, param.EnumPrefix + text})
        for (size_t i = 0; i < param.EnumNames.size(); ++i)
          if (SameText(param.EnumNames[i], name)) return static_cast<int32_t>(i);
      return param.Default;
  }
  throw Exception(u"Unknown parameter type");
}

}  // namespace

TConnectionStringBuilder::TConnectionStringBuilder(TGetConnectionParam getParam, TSetConnectionParam setParam)
    : FGetParam(std::move(getParam)), FSetParam(std::move(setParam)) {}

void TConnectionStringBuilder::AfterConstruction() {
  TObject::AfterConstruction();
  Assert(FGetParam && FSetParam);
  InitParams();
  FProviderBuilder = CreateProviderBuilder();
}

void TConnectionStringBuilder::AddParam(TConnectionStringParam param) {
  for (TConnectionStringParam& present : FParams)
    if (present.Code == param.Code) {
      present = std::move(param);
      return;
    }
  FParams.push_back(std::move(param));
}

Own<TConnectionStringBuilder> TConnectionStringBuilder::CreateProviderBuilder() {
  return FProviderBuilderClass ? FProviderBuilderClass.Make(FGetParam, FSetParam) : nullptr;
}

void TConnectionStringBuilder::SetProviderBuilderClass(TConnectionStringBuilderClass builderClass) {
  if (builderClass == FProviderBuilderClass) return;
  FProviderBuilderClass = builderClass;
  FProviderBuilder = CreateProviderBuilder();
}

template <class F>
void TConnectionStringBuilder::ForEachParam(F&& call) {
  for (int level = 4; level >= 0; --level)
    for (const TConnectionStringParam& param : FParams)
      if (param.Level == level && !IsHiddenParam(param.Code)) call(param);
}

// --- Reading

std::vector<TConnectionStringBuilder::TPair> TConnectionStringBuilder::Parse(const String& text) {
  std::vector<TPair> pairs;
  TParser parser(text);
  PrepareParser(parser);
  for (int code = lxSemicolon; code != lcEnd;) {
    TPair pair;
    code = ReadPart(parser, pair.Key, true);
    pair.Key = Trim(pair.Key);
    if (pair.Key.empty()) {
      if (code == lxEqual) throw EConnectionStringError(u"Connection parameter name missing");
      continue;
    }
    // A key without "=" takes the whole next pair as its value.
    if (code != lcEnd) code = ReadPart(parser, pair.Value, false);
    pair.Quoted = TakeQuotes(pair.Value);
    CheckParsedParam(pair);
    for (const TPair& other : pairs)
      if (AnsiSameText(other.Key, pair.Key))
        throw EConnectionStringError(Format(u"Connection parameter can't be added twice: %s", pair.Key));
    pairs.push_back(std::move(pair));
  }
  return pairs;
}

void TConnectionStringBuilder::SetConnectionString(const String& text) {
  try {
    if (text == GetConnectionString()) return;
  } catch (const EConnectionStringError&) {  // the present values have no text
  }

  // The values themselves: not all of them could be read back from a text.
  struct TSaved {
    std::shared_ptr<TConnectionStringBuilder> Provider;  // null: this builder's own
    TConnectionStringParam Param;
    Variant Value;
  };
  std::vector<TSaved> saved;
  const auto save = [&](TConnectionStringBuilder& builder,
                        const std::shared_ptr<TConnectionStringBuilder>& provider) {
    builder.ForEachParam([&](const TConnectionStringParam& param) {
      Variant value = builder.GetParamValue(param);
      if (!value.IsClear()) saved.push_back({provider, param, std::move(value)});
    });
  };
  save(*this, nullptr);
  if (const auto provider = FProviderBuilder) save(*provider, provider);

  try {
    ResetAll();
    Apply(text);
  } catch (...) {
    Quietly([&] { ResetAll(); });
    for (const TSaved& old : saved)
      Quietly([&] { (old.Provider ? *old.Provider : *this).SetParamValue(old.Param, old.Value); });
    throw;
  }
}

// The provider's keys go first: without the name of the provider they have no effect any more.
void TConnectionStringBuilder::ResetAll() {
  const auto provider = FProviderBuilder;
  if (provider) provider->InitDefaultValues();
  InitDefaultValues();
  if (const auto next = FProviderBuilder; next && next != provider) next->InitDefaultValues();
}

void TConnectionStringBuilder::InitDefaultValues() {
  for (const TConnectionStringParam& param : FParams)
    if (!IsHiddenParam(param.Code) && !param.Default.IsNull()) SetParamValue(param, param.Default);
}

void TConnectionStringBuilder::Apply(const String& text) {
  std::vector<TPair> pairs = Parse(text);
  ApplyParams(pairs);
  const auto provider = FProviderBuilder;  // perhaps another one by now
  if (provider) provider->ApplyParams(pairs);
  std::erase_if(pairs, [&](const TPair& pair) { return ProcessUnknownParam(pair); });
  if (provider) std::erase_if(pairs, [&](const TPair& pair) { return provider->ProcessUnknownParam(pair); });
  if (!pairs.empty())
    throw EConnectionStringError(Format(u"Connection parameter name is unknown: %s", pairs[0].Key));
}

void TConnectionStringBuilder::ApplyParams(std::vector<TPair>& pairs) {
  for (int level = 4; level >= 0; --level)
    std::erase_if(pairs, [&](const TPair& pair) {
      const auto param = std::find_if(FParams.begin(), FParams.end(), [&](const auto& p) {
        return p.Level == level && HasName(p, pair.Key);
      });
      if (param == FParams.end()) return false;
      if (!IsHiddenParam(param->Code)) SetParamStr(*param, pair.Value);
      return true;
    });
}

void TConnectionStringBuilder::SetParamStr(const TConnectionStringParam& param, const String& text) {
  try {
    SetParamValue(param, FromText(param, text));
  } catch (const EConnectionStringError&) {
    throw;
  } catch (const Exception& e) {
    // What follows a key without "=" counts as its value, and may be a password.
    const bool secret = IsSecret(param) || text.find(u'=') != String::npos;
    String message =
        Format(u"Invalid connection parameter or value:\r\n  %s=%s", param.Name, secret ? u"***" : text);
    if (!secret || text.empty() || Pos(AnsiUpperCase(text), AnsiUpperCase(e.Message())) == 0)
      message += u"\r\n" + e.Message();
    throw EConnectionStringError(message);
  }
}

// --- Writing

String TConnectionStringBuilder::GetConnectionString() {
  String text;
  const auto provider = FProviderBuilder;
  ForEachParam([&](const TConnectionStringParam& param) { WriteParam(text, param); });
  if (provider)
    provider->ForEachParam([&](const TConnectionStringParam& param) { provider->WriteParam(text, param); });
  AppendExtraParams(text);
  if (provider) provider->AppendExtraParams(text);
  return text;
}

void TConnectionStringBuilder::WriteParam(String& text, const TConnectionStringParam& param) {
  try {
    const Variant value = GetParamValue(param);
    if (value.IsNull()) return;
    const String written = ToText(param, value);
    if (written.empty() && param.Kind != TConnectionStringParam::Text) return;
    if (!param.Default.IsNull() && written == ToText(param, param.Default)) return;
    const String part = param.Name + u'=' + WriteValue(written);
    if (!text.empty()) text += u';';
    text += part;
  } catch (const EConnectionStringError&) {
    throw;
  } catch (const Exception& e) {
    throw EConnectionStringError(
        Format(u"Internal error\r\nConnection parameter: %s\r\n%s", param.Name, e.Message()));
  }
}

void TCRConnectionStringBuilder::InitParams() {
  using Param = TConnectionStringParam;
  AddParam({1, u"Login Prompt", {u"LoginPrompt"}, cpLoginPrompt, Param::Boolean, true, {}});
  AddParam({1, u"Pooling", {}, cpPooling, Param::Boolean, false, {}});
  AddParam({1, u"Connection LifeTime", {u"ConnectionLifeTime"}, cpConnectionLifetime, Param::Integer, 0, {}});
  AddParam({1, u"Max Pool Size", {u"MaxPoolSize"}, cpMaxPoolSize, Param::Integer, 100, {}});
  AddParam({1, u"Min Pool Size", {u"MinPoolSize"}, cpMinPoolSize, Param::Integer, 0, {}});
  AddParam(
      {1, u"Validate Connection", {u"ValidateConnection"}, cpValidateConnection, Param::Boolean, false, {}});
  AddParam({1,
            u"Persist Security Info",
            {u"PersistSecurityInfo"},
            cpPersistSecurityInfo,
            Param::Text,
            Variant::Null(),
            {}});
}

}  // namespace tervak
