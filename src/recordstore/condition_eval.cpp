// What the expressions of filters and constraints mean for a record.
#include "recordstore/condition.h"
#include "recordstore/data.h"

namespace tervak {

namespace {

bool IsDateField(const TExpressionNode* node) {
  if (node->Type != ntField) return false;
  const TDataTypeCode type = node->Field->GetMapDataType();
  return type == dtDate || type == dtTime || type == dtDateTime;
}

bool IsBooleanField(const TExpressionNode* node) {
  return node->Type == ntField && node->Field->GetMapDataType() == dtBoolean;
}

void TextToDate(Variant& value) {
  if (!value.IsStr()) return;
  const auto date = TryStrToDateTime(value.ToString());
  value = Variant::Date(date ? *date : value.ToDate());
}

void ChangeCase(Variant& value, bool upper) {
  if (value.IsArray()) return;
  value = upper ? AnsiUpperCase(value.ToString()) : AnsiLowerCase(value.ToString());
}

}  // namespace

bool TData::EvalCondition(const TExpressionNode* node, const TFieldDesc* field, const TFieldValue* value) {
  switch (node->Type) {
    case ntAnd:
      return EvalCondition(node->Left, field, value) && EvalCondition(node->Right, field, value);
    case ntOr:
      return EvalCondition(node->Left, field, value) || EvalCondition(node->Right, field, value);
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

bool TData::EvalComparison(const TExpressionNode* node, const TFieldDesc* field, const TFieldValue* value) {
  Assert(node->Left && node->Right, "Not a condition");
  const auto read = [&](const TExpressionNode* operand) -> Variant {
    if (operand->Type == ntValue) return operand->Value;
    if (operand->Type != ntField) return {};
    if (operand->Field != field) return GetMappedFieldAsVariant(operand->Field, FFilterRecBuf);
    return value && !value->IsNull ? GetDataAsVariant(*value) : Variant::Null();
  };
  Variant left = read(node->Left), right = read(node->Right);
  const bool isList = right.IsArray() && (node->Type == ntIn || node->Type == ntNotIn);

  const auto adapt = [&](Variant& operand, const TExpressionNode* own, const TExpressionNode* other) {
    if (operand.IsClear()) return;
    if (IsDateField(other)) TextToDate(operand);
    if (FilterCaseInsensitive && operand.IsStr()) ChangeCase(operand, true);
    if (own->Left) ChangeCase(operand, own->Left->Type == ntUpper);
  };
  adapt(left, node->Left, node->Right);
  if (isList) {
    for (Variant& item : right.Items()) adapt(item, node->Right, node->Left);
  } else {
    adapt(right, node->Right, node->Left);
  }

  switch (node->Type) {
    case ntMore:
    case ntLess:
    case ntMoreEqual:
    case ntLessEqual: {
      if (left.IsClear() || right.IsClear()) return false;
      const int order = left.Compare(right);
      return node->Type == ntMore        ? order > 0
             : node->Type == ntLess      ? order < 0
             : node->Type == ntMoreEqual ? order >= 0
                                         : order <= 0;
    }
    default:
      break;
  }

  const bool isLike = node->Type == ntLike || node->Type == ntNotLike;
  const bool areBooleans = IsBooleanField(node->Left) || IsBooleanField(node->Right);
  const auto matches = [&](const Variant& item) {
    if (item.IsNull()) return left.IsNull();
    if ((!FilterNoPartialCompare || isLike) && (left.IsStr() || (item.IsStr() && node->Type != ntEqual)))
      return MatchPattern(left.ToString(), item.ToString());
    if (areBooleans && !left.IsNull()) return left.ToBoolean() == item.ToBoolean();
    return left == item;
  };
  bool found = false;
  if (isList) {
    for (const Variant& item : right.Items())
      if ((found = matches(item))) break;
  } else {
    found = matches(right);
  }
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
  struct Restore {
    uint8_t*& Place;
    uint8_t* Old;
    ~Restore() { Place = Old; }
  } restore{FFilterRecBuf, FFilterRecBuf};
  FFilterRecBuf = recBuf;
  if (!EvalCondition(constraint->Root(), field, value)) throw Exception(constraint->ErrorMessage);
}

void TData::CheckRecordConstraints(uint8_t* recBuf, const std::vector<Own<TConstraint>>& constraints) {
  for (const auto& constraint : constraints) CheckFieldConstraint(nullptr, recBuf, nullptr, constraint.get());
}

}  // namespace tervak
