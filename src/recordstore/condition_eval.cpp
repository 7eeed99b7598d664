// What the expressions of filters and constraints mean for a record.
#include <algorithm>

#include "tervak/recordstore/condition.h"
#include "tervak/recordstore/data.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

namespace {

bool IsBooleanField(const TExpressionNode* node) {
  return node->Type == ntField && node->Field->GetMapDataType() == dtBoolean;
}

bool IsBytesField(const TExpressionNode* node) {
  return node->Type == ntField && IsBytesType(node->Field->GetMapDataType());
}

std::optional<int> TryCompare(const Variant& a, const Variant& b, bool anyKind) {
  try {
    return a.Compare(b);
  } catch (const EConvertError&) {
    if (!anyKind) throw;
    return {};
  }
}

// What is compared with a field, in the form that the field's values have.
void ToTypeOf(const TExpressionNode* field, Variant& value) {
  if (field->Type != ntField) return;
  const TDataTypeCode type = field->Field->GetMapDataType();
  if (type == dtSingle) {  // its 0.1 is another number than a double's
    const auto number = value.IsStr()       ? TryStrToFloat(value.ToString())
                        : value.IsNumeric() ? std::optional(value.ToDouble())
                                            : std::nullopt;
    if (number) value = double{static_cast<float>(*number)};
    return;
  }
  if (!value.IsStr()) return;
  if (IsDateType(type)) {
    const auto date = TryStrToDateTime(value.ToString());
    value = Variant::Date(date ? *date : value.ToDate());
  } else if (type == dtSQLTimeStampOffset) {
    value = value.ToSQLTimeStampOffset();
  }
}

bool IsFixedText(const TExpressionNode* node) {
  return node->Type == ntField && node->Field->Fixed && IsTextType(node->Field->GetMapDataType());
}

bool IsBlank(const Variant& value) {
  if (const String* const text = value.WideText()) return text->find_first_not_of(u' ') == String::npos;
  const AnsiString* const text = value.AnsiText();
  return text && text->find_first_not_of(' ') == AnsiString::npos;
}

void ChangeCase(Variant& value, bool upper) {
  if (value.IsArray()) return;
  value = upper ? AnsiUpperCase(value.ToString()) : AnsiLowerCase(value.ToString());
}

// The form in which an operand is compared with another one: bytes as the digits that their field shows.
void Adapt(Variant& operand, const TExpressionNode* own, const TExpressionNode* other, bool caseInsensitive) {
  if (operand.IsClear()) return;
  ToTypeOf(other, operand);
  if (operand.Type() == varByteArray && IsBytesField(own))
    operand = BinToHex(operand.ByteArray());
  else if (IsBytesField(other))
    ChangeCase(operand, true);
  // However many blanks a column of fixed length shows, or none: they are the same value.
  if ((IsFixedText(own) || IsFixedText(other)) && IsBlank(operand)) operand = String(u" ");
  if (caseInsensitive && operand.IsStr()) ChangeCase(operand, true);
  if (own->Left) ChangeCase(operand, own->Left->Type == ntUpper);
}

bool IsList(const TExpressionNode* node) { return node->Type == ntIn || node->Type == ntNotIn; }

TComparedConstants& ConstantsOf(const TExpressionNode* node, bool caseInsensitive) {
  if (node->Constants && node->Constants->CaseInsensitive == caseInsensitive) return *node->Constants;
  auto constants = std::make_unique<TComparedConstants>();
  constants->CaseInsensitive = caseInsensitive;
  constants->Left = node->Left->Value;
  Adapt(constants->Left, node->Left, node->Right, caseInsensitive);
  constants->Right = node->Right->Value;
  if (IsList(node)) {
    for (Variant& item : constants->Right.Items()) Adapt(item, node->Right, node->Left, caseInsensitive);
  } else {
    Adapt(constants->Right, node->Right, node->Left, caseInsensitive);
  }
  return *(node->Constants = std::move(constants));
}

// The text of a value, without a copy when it is one.
class TextOf {
 public:
  explicit TextOf(const Variant& value) : FText(value.WideText()) {
    if (!FText) FText = &FCopy.emplace(value.ToString());
  }
  TextOf(const TextOf&) = delete;
  TextOf& operator=(const TextOf&) = delete;
  const String& operator*() const { return *FText; }

 private:
  std::optional<String> FCopy;
  const String* FText;
};

}  // namespace

bool TData::EvalCondition(const TExpressionNode* node, const TFieldDesc* field, const TFieldValue* value) {
  for (; node->Type == ntAnd || node->Type == ntOr; node = node->Right) {
    const bool decides = node->Type == ntOr;
    if (EvalCondition(node->Left, field, value) == decides) return decides;
  }
  switch (node->Type) {
    case ntNot:
      return !EvalCondition(node->Left, field, value);
    case ntTrue:
      return true;
    case ntFalse:
      return false;
    default:
      return EvalComparison(node, field, value);
  }
}

// Texts in a list are patterns; those without wildcards are found at once.
bool TData::MatchesList(TComparedConstants& constants, const String& text) const {
  if (constants.Texts.empty() && constants.Patterns.empty())
    for (const Variant& item : constants.Right.Items()) {
      const TextOf holder(item);
      const String& pattern = *holder;
      if (pattern.find_first_of(u"%*_") == String::npos)
        constants.Texts.insert(pattern);
      else
        constants.Patterns.push_back(pattern);
    }
  return constants.Texts.contains(text) ||
         std::any_of(constants.Patterns.begin(), constants.Patterns.end(),
                     [&](const String& pattern) { return MatchPattern(text, pattern); });
}

bool TData::EvalComparison(const TExpressionNode* node, const TFieldDesc* field, const TFieldValue* value) {
  Assert(node->Left && node->Right, "Not a condition");
  TComparedConstants& constants = ConstantsOf(node, FilterCaseInsensitive);
  Variant leftField, rightField;
  const auto read = [&](const TExpressionNode* operand, const TExpressionNode* other, const Variant& constant,
                        Variant& into) -> const Variant& {
    if (operand->Type != ntField) return constant;
    if (operand->Field != field)
      into = GetMappedFieldAsVariant(operand->Field, FFilterRecBuf);
    else
      into = value && !value->IsNull ? GetDataAsVariant(*value) : Variant::Null();
    Adapt(into, operand, other, FilterCaseInsensitive);
    return into;
  };
  // A column of variants holds values of every kind: those that cannot be compared do not match.
  const auto isVariant = [&](const TExpressionNode* operand) {
    return operand->Type == ntField && RecordSetClass().IsVariantDataType(operand->Field->GetMapDataType());
  };
  const bool anyKind = isVariant(node->Left) || isVariant(node->Right);
  const Variant& left = read(node->Left, node->Right, constants.Left, leftField);
  const Variant& right = read(node->Right, node->Left, constants.Right, rightField);

  switch (node->Type) {
    case ntMore:
    case ntLess:
    case ntMoreEqual:
    case ntLessEqual: {
      if (left.IsClear() || right.IsClear()) return false;
      const std::optional<int> compared = TryCompare(left, right, anyKind);
      if (!compared) return false;
      const int order = *compared;
      return node->Type == ntMore        ? order > 0
             : node->Type == ntLess      ? order < 0
             : node->Type == ntMoreEqual ? order >= 0
                                         : order <= 0;
    }
    default:
      break;
  }

  const bool isLike = node->Type == ntLike || node->Type == ntNotLike;
  const bool arePatterns = !FilterNoPartialCompare || isLike;
  const bool areBooleans = IsBooleanField(node->Left) || IsBooleanField(node->Right);
  const auto matches = [&](const Variant& item) {
    if (item.IsNull()) return left.IsNull();
    if (arePatterns && (left.IsStr() || (item.IsStr() && node->Type != ntEqual)))
      return MatchPattern(*TextOf(left), *TextOf(item));
    if (areBooleans && !left.IsNull()) return left.ToBoolean() == item.ToBoolean();
    if (anyKind && left.IsStr() != item.IsStr()) return TryCompare(left, item, true) == 0;
    return left == item;
  };
  bool found;
  if (!IsList(node))
    found = matches(right);
  else if (arePatterns && left.IsStr())
    found = MatchesList(constants, *TextOf(left));
  else
    found = std::any_of(right.Items().begin(), right.Items().end(), matches);
  return found != (node->Type == ntNoEqual || node->Type == ntNotLike || node->Type == ntNotIn);
}

// "%" and "*" stand for any run of characters, "_" for one, "\_" for itself. Only the last run is ever
// tried again: one before it could match nothing more.
bool TData::MatchPattern(StringView text, StringView pattern) const {
  const auto isRun = [&](size_t p) {
    return pattern[p] == '%' || (pattern[p] == '*' && !(FilterNoPartialCompare && p + 1 == pattern.size()));
  };
  size_t t = 0, p = 0, behindRun = StringView::npos, runEnd = 0;
  while (t < text.size()) {
    if (p < pattern.size()) {
      if (isRun(p)) {
        behindRun = ++p;
        runEnd = t;
        continue;
      }
      const bool escaped = pattern[p] == '\\' && p + 1 < pattern.size() && pattern[p + 1] == '_';
      if (escaped ? text[t] == '_' : pattern[p] == '_' || pattern[p] == text[t]) {
        p += escaped ? 2 : 1;
        ++t;
        continue;
      }
    }
    if (behindRun == StringView::npos) return false;
    p = behindRun;
    t = ++runEnd;
  }
  while (p < pattern.size() && isRun(p)) ++p;
  return p == pattern.size();
}

void TData::CheckFieldConstraint(const TFieldDesc* field, uint8_t* recBuf, const TFieldValue* value,
                                 TConstraint* constraint) {
  if (!constraint || !constraint->Root()) return;
  const ScopedValue checking(FFilterRecBuf, recBuf);
  if (!EvalCondition(constraint->Root(), field, value)) throw Exception(constraint->ErrorMessage);
}

void TData::CheckRecordConstraints(uint8_t* recBuf, const std::vector<Own<TConstraint>>& constraints) {
  for (const auto& constraint : constraints) CheckFieldConstraint(nullptr, recBuf, nullptr, constraint.get());
}

}  // namespace tervak
