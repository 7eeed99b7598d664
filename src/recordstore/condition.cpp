#include "tervak/recordstore/condition.h"

#include "tervak/recordstore/bool_parser.h"
#include "tervak/recordstore/data.h"

namespace tervak {

// Reads lexemes one ahead. Grammar, from the loosest:
//   expression := term {OR term}      term := factor {AND factor}
//   factor     := NOT factor | TRUE | FALSE | "(" expression ")" | comparison
//   comparison := operand operator operand
class ConditionCompiler {
 public:
  explicit ConditionCompiler(TCondition& condition) : FCondition(condition), FParser(Trim(condition.FText)) {}

  void Run() {
    Next();
    if (FCode == lcEnd) return;
    TExpressionNode* root = Expression();
    if (FCode != lcEnd) Fail();
    root->UseCalculated = FUseCalculated;
    FCondition.FRoot = root;
  }

 private:
  static constexpr int kDeepest = 1000;  // brackets and NOTs in each other

  [[noreturn]] void Fail() {
    FCondition.RaiseError();
    AssertionFailed("RaiseError returned");
  }
  void Next() { FCode = FParser.GetNext(FLexem); }
  void Expect(int code) {
    if (FCode != code) Fail();
    Next();
  }

  TExpressionNode* NewNode(TNodeType type, TExpressionNode* left = nullptr,
                           TExpressionNode* right = nullptr) {
    auto node = std::make_unique<TExpressionNode>();
    node->Type = type;
    node->Left = left;
    node->Right = right;
    FCondition.FNodes.push_back(std::move(node));
    return FCondition.FNodes.back().get();
  }
  TExpressionNode* NewValue(Variant value) {
    TExpressionNode* node = NewNode(ntValue);
    node->Value = std::move(value);
    return node;
  }

  // "a OR b OR c" becomes a OR (b OR c), which is evaluated in a loop.
  template <class F>
  TExpressionNode* Chain(int code, TNodeType type, F part) {
    TExpressionNode* root = part();
    for (TExpressionNode** last = &root; FCode == code; last = &(*last)->Right) {
      Next();
      *last = NewNode(type, *last, part());
    }
    return root;
  }

  TExpressionNode* Expression() {
    return Chain(lxbOR, ntOr, [this] { return Term(); });
  }

  TExpressionNode* Term() {
    return Chain(lxbAND, ntAnd, [this] { return Factor(); });
  }

  TExpressionNode* Factor() {
    if (++FDepth > kDeepest) Fail();
    TExpressionNode* node;
    switch (FCode) {
      case lxbNOT:
        Next();
        node = NewNode(ntNot, Factor());
        break;
      case lxbTRUE:
      case lxbFALSE:
        node = NewNode(FCode == lxbTRUE ? ntTrue : ntFalse);
        Next();
        break;
      case lxbLeftBracket:
        Next();
        node = Expression();
        Expect(lxbRightBracket);
        break;
      case lcIdent:
      case lcNumber:
      case lcString:
      case lxbMinus:
      case lxbPlus:
      case lxbLeftSqBracket:
      case lxbLOWER:
      case lxbUPPER:
        node = Comparison();
        break;
      default:
        Fail();
    }
    --FDepth;
    return node;
  }

  TExpressionNode* Comparison() {
    TExpressionNode* left = Operand();
    bool negated = false;
    int code = FCode;
    Next();
    if (code == lxbIS) {
      negated = FCode == lxbNOT;
      if (negated) Next();
      if (FCode != lxbNULL) Fail();
      Next();
      return NewNode(negated ? ntNoEqual : ntEqual, left, NewValue(Variant::Null()));
    }
    if (code == lxbNOT) {
      negated = true;
      code = FCode;
      if (code != lxbLIKE && code != lxbIN && code != lxbBETWEEN) Fail();
      Next();
    }
    switch (code) {
      case lxbEqual:
        return NewNode(ntEqual, left, Operand());
      case lxbMore:
        return NewNode(ntMore, left, Operand());
      case lxbLess:
        return NewNode(ntLess, left, Operand());
      case lxbMoreEqual:
        return NewNode(ntMoreEqual, left, Operand());
      case lxbLessEqual:
        return NewNode(ntLessEqual, left, Operand());
      case lxbNoEqual:
        return NewNode(ntNoEqual, left, Operand());
      case lxbLIKE:
        return NewNode(negated ? ntNotLike : ntLike, left, Operand());
      case lxbIN:
        return NewNode(negated ? ntNotIn : ntIn, left, List());
      case lxbBETWEEN: {
        TExpressionNode* low = Operand();
        Expect(lxbAND);
        TExpressionNode* high = Operand();
        return negated ? NewNode(ntOr, NewNode(ntLess, left, low), NewNode(ntMore, left, high))
                       : NewNode(ntAnd, NewNode(ntMoreEqual, left, low), NewNode(ntLessEqual, left, high));
      }
      default:
        Fail();
    }
  }

  TExpressionNode* Operand() {
    TExpressionNode* node;
    switch (FCode) {
      case lcIdent: {
        String name = FLexem;
        Next();
        while (FCode == lcSymbol && FLexem == u".") {
          Next();
          if (FCode != lcIdent) Fail();
          name += u'.' + FLexem;
          Next();
        }
        return Field(name);
      }
      case lxbLeftSqBracket: {
        const String name = FParser.ReadBracketedName();
        Next();
        return Field(name);
      }
      case lxbMinus:
      case lxbPlus: {
        const String sign = FLexem;
        Next();
        if (FCode != lcNumber) Fail();
        node = NewValue(Number(sign + FLexem, FormatSettings));
        break;
      }
      case lcNumber:
        node = NewValue(Number(FLexem, FormatSettings));
        break;
      case lcString:
        node = NewValue(StringReplace(FLexem, u"''", u"'"));
        break;
      case lxbNULL:
        node = NewValue(Variant::Null());
        break;
      case lxbTRUE:
      case lxbFALSE:
        node = NewValue(FCode == lxbTRUE);
        break;
      case lxbLOWER:
      case lxbUPPER: {
        TExpressionNode* mark = NewNode(FCode == lxbLOWER ? ntLower : ntUpper);
        Next();
        Expect(lxbLeftBracket);
        if (FCode != lcString && FCode != lcIdent && FCode != lxbLeftSqBracket) Fail();
        node = Operand();
        node->Left = mark;
        Expect(lxbRightBracket);
        return node;
      }
      default:
        Fail();
    }
    Next();
    return node;
  }

  TExpressionNode* Field(const String& name) {
    TExpressionNode* node = NewNode(ntField);
    node->Field = FCondition.FindField(name);
    if (!node->Field) throw Exception(Format(u"Field %s not found", name));
    FUseCalculated |= node->Field->FieldDescKind == fdkCalculated;
    return node;
  }

  static Variant Number(const String& text, const TFormatSettings& settings) {
    if (const auto integer = TryStrToInt64(text)) return *integer;
    if (text.size() > 15)  // more digits than a real number keeps
      if (const auto decimal = TryStrToBcd(text, settings)) return *decimal;
    return StrToFloat(text, settings);
  }

  // Numbers and strings between brackets; the numbers have a point, whatever the settings say.
  TExpressionNode* List() {
    if (FCode != lxbLeftBracket) Fail();
    TFormatSettings settings = FormatSettings;
    settings.DecimalSeparator = FParser.DecimalSeparator = u'.';
    Variant::Array items;
    for (Next(); FCode != lxbRightBracket; Next()) {
      if (FCode == lcSymbol && FLexem == u",") continue;
      if (FCode == lcString) {
        items.push_back(StringReplace(FLexem, u"''", u"'"));
        continue;
      }
      String sign;
      if (FCode == lxbMinus || FCode == lxbPlus) {
        sign = FLexem;
        Next();
      }
      if (FCode != lcNumber) Fail();
      items.push_back(Number(sign + FLexem, settings));
    }
    if (items.empty()) Fail();
    FParser.DecimalSeparator = FormatSettings.DecimalSeparator;
    Next();
    return NewValue(std::move(items));
  }

  TCondition& FCondition;
  TBoolParser FParser;
  int FCode = lcEnd;
  String FLexem;
  int FDepth = 0;
  bool FUseCalculated = false;
};

TCondition::~TCondition() = default;

void TCondition::Compile() {
  Clear();
  try {
    ConditionCompiler(*this).Run();
  } catch (...) {
    Clear();
    throw;
  }
}

void TCondition::Clear() {
  FRoot = nullptr;
  FNodes.clear();
}

TFieldDesc* TCondition::FindField(const String& name) { return FOwner->FindField(name); }

void TFilter::RaiseError() { throw Exception(u"Illegal filter expression"); }

void TConstraint::Compile() {
  FUsesOtherFields = false;
  TCondition::Compile();
}

void TConstraint::Clear() {
  TCondition::Clear();
  FUsesOtherFields = false;
  FAlias.clear();
}

void TConstraint::RaiseError() { throw Exception(u"Illegal constraint expression"); }

TFieldDesc* TFieldConstraint::FindField(const String& name) {
  if (TFieldDesc* field = TCondition::FindField(name)) {
    if (field != FField) FUsesOtherFields = true;
    return field;
  }
  if (FAlias.empty()) FAlias = name;
  return AnsiSameText(name, FAlias) ? FField : nullptr;
}

}  // namespace tervak
