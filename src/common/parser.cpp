#include "tervak/common/parser.h"

#include <algorithm>
#include <utility>

#include "tervak/runtime/format_settings.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

constexpr size_t kBlockSize = 65536;

bool IsLineBreak(char16_t c) { return c == '\r' || c == '\n'; }

}  // namespace

const TLexerRules& TParser::DefaultRules() {
  static const TLexemList symbols{
      {u"!", lxExclamation},    {u"\"", lxDoubleQuote}, {u"#", lxNumberSign},    {u"$", lxDollar},
      {u"%", lxPercent},        {u"&", lxAmpersand},    {u"'", lxSingleQuote},   {u"(", lxLeftBracket},
      {u")", lxRightBracket},   {u"*", lxAsterisk},     {u"+", lxPlus},          {u",", lxComma},
      {u"-", lxMinusSign},      {u".", lxDot},          {u"/", lxSlash},         {u":", lxColon},
      {u";", lxSemicolon},      {u"<", lxLess},         {u"=", lxEqual},         {u">", lxMore},
      {u"?", lxQuestion},       {u"@", lxAt},           {u"[", lxLeftSqBracket}, {u"\\", lxBackslash},
      {u"]", lxRightSqBracket}, {u"^", lxCaret},        {u"_", lxUnderscore},    {u"`", lxBackquote}};
  static const TLexemList keywords{{u"AND", lxBoolAnd}, {u"NOT", lxBoolNot}, {u"OR", lxBoolOr}};
  static const TLexerRules rules{&symbols, &keywords, u"", u"\"'", u"", u"//"};
  return rules;
}

TParser::TParser(TParserInput input) : TParser(std::move(input), DefaultRules()) {}

TParser::TParser(TParserInput input, const TLexerRules& rules)
    : DecimalSeparator(FormatSettings.DecimalSeparator), FRules(rules), FInput(std::move(input)) {
  for (int c = 0; c < 128; ++c) {
    const bool letter = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
    const bool digit = c >= '0' && c <= '9';
    uint8_t flags = 0;
    if (letter || rules.ExtraAlpha.find(static_cast<char16_t>(c)) != StringView::npos) flags |= kAlpha;
    if (digit) flags |= kDigit;
    if (c > ' ' && !letter && !digit) flags |= kSymbol;
    if (c == ' ' || c == '\t' || c == '\r' || c == '\n') flags |= kBlank;
    if (rules.IdentQuotes.find(static_cast<char16_t>(c)) != StringView::npos) flags |= kIdentQuote;
    FClasses[c] = flags;
  }
  SetStringQuotes(rules.StringQuotes);
  if (FInput.Stream) {
    FStreamStart = FInput.Stream->Position();
    if (FInput.Size < 0) FInput.Size = FInput.Stream->Size() - FStreamStart;
    FBytesLeft = FInput.Size;
  } else {
    FText = std::move(FInput.Text);
  }
}

void TParser::SetStringQuotes(StringView quotes) {
  for (size_t c = 0; c < FClasses.size(); ++c) {
    FClasses[c] &= ~kStringQuote;
    if (quotes.find(static_cast<char16_t>(c)) != StringView::npos) FClasses[c] |= kStringQuote;
  }
}

void TParser::ToBegin() {
  if (FInput.Stream && (FDropped > 0 || !FText.empty() || FTail > 0)) {
    FInput.Stream->SetPosition(FStreamStart);
    FBytesLeft = FInput.Size;
    FText.clear();
    FTail = 0;
  }
  FDropped = 0;
  FPos = FScanStart = 0;
  FPrevScanStart = 0;
  FWasQuoted = false;
  FLine = FScanLine = FLineStart = FScanLineStart = 0;
  FLexem.clear();
}

// --- The window on a stream

bool TParser::ReadMore(size_t index) {
  while (index >= FText.size()) {
    FBuffer.resize(FTail + kBlockSize);
    const auto wanted = static_cast<size_t>(std::min<int64_t>(FBytesLeft, kBlockSize));
    const size_t read = wanted ? FInput.Stream->Read(FBuffer.data() + FTail, wanted) : 0;
    if (read == 0 && FTail == 0) return false;
    FBytesLeft = read ? FBytesLeft - static_cast<int64_t>(read) : 0;
    const std::span<const uint8_t> bytes(FBuffer.data(), FTail + read);
    const size_t tail = read ? FInput.TextEncoding->IncompleteTail(bytes) : 0;
    FInput.TextEncoding->Decode(bytes.first(bytes.size() - tail), FText);
    std::copy(bytes.end() - static_cast<ptrdiff_t>(tail), bytes.end(), FBuffer.begin());
    FTail = tail;
  }
  return true;
}

void TParser::DropRead() {
  if (!FInput.Stream) return;
  const auto passed = static_cast<size_t>(std::min(CurrPos(), FKept) - FDropped);
  if (passed < kBlockSize) return;
  FText.erase(0, passed);
  FDropped += static_cast<int64_t>(passed);
  FPos -= passed;
}

String TParser::CopyText(int64_t from, int64_t to) const {
  Assert(from >= FDropped, "The lexer no longer holds this text");
  const auto end = std::min(static_cast<size_t>(std::max(to, from) - FDropped), FText.size());
  const auto start = std::min(static_cast<size_t>(from - FDropped), end);
  return FText.substr(start, end - start);
}

// --- Moving on

bool TParser::Matches(size_t index, StringView text) {
  for (size_t i = 0; i < text.size(); ++i)
    if (At(index + i) != text[i]) return false;
  return true;
}

void TParser::PassLineBreak() {
  FPos += FText[FPos] == '\r' && At(FPos + 1) == '\n' ? 2 : 1;
  ++FLine;
  FLineStart = CurrPos();
}

void TParser::PassUntil(StringView end) {
  while (Has(FPos)) {
    if (FText[FPos] == end[0] && Matches(FPos, end)) {
      FPos += end.size();
      return;
    }
    if (IsLineBreak(FText[FPos]))
      PassLineBreak();
    else
      ++FPos;
  }
}

bool TParser::PassQuoted(char16_t quote) {
  const bool trackLines = TrackLinesInQuotes || FInput.Stream;
  while (Has(FPos)) {
    const char16_t c = FText[FPos];
    if (c == quote) {
      if (FRules.DoubledQuotes && c == '\'' && At(FPos + 1) == '\'') {
        FPos += 2;
        continue;
      }
      ++FPos;
      return true;
    }
    if (trackLines && IsLineBreak(c))
      PassLineBreak();
    else
      ++FPos;
  }
  return false;
}

// --- Lexemes

int TParser::GetNext(String& lexem) {
  const int code = GetNextCode();
  lexem = FLexem;
  return code;
}

int TParser::GetNextCode() {
  BeginLexem();
  return Scan();
}

int TParser::GetRestOfLine(String& lexem) {
  BeginLexem();
  const bool atEnd = !Has(FPos);
  while (Has(FPos) && !IsLineBreak(FText[FPos])) ++FPos;
  const int code = Take(atEnd ? lcEnd : lcString, FScanStart);
  lexem = FLexem;
  return code;
}

void TParser::BeginLexem() {
  FPrevScanStart = PrevPos();
  DropRead();
  FBehindQuotes = FWasQuoted;
  FScanStart = FPos;
  FScanLine = FLine;
  FScanLineStart = FLineStart;
  FLexem.clear();
}

void TParser::Back() {
  FWasQuoted = FBehindQuotes;
  FPos = FScanStart;
  FLine = FScanLine;
  FLineStart = FScanLineStart;
}

int TParser::Scan() {
  for (;;) {
    size_t start = FPos;
    while (Has(FPos) && (ClassOf(FText[FPos]) & kBlank)) {
      if (IsLineBreak(FText[FPos]))
        PassLineBreak();
      else
        ++FPos;
    }
    if (FPos > start && !OmitBlank) return Take(lcBlank, start);
    if (!Has(FPos)) return lcEnd;

    start = FPos;
    const char16_t c = FText[FPos];
    const uint8_t kind = ClassOf(c);
    const bool wasQuoted = std::exchange(FWasQuoted, (kind & (kStringQuote | kIdentQuote)) != 0);
    if (kind & kAlpha) return ScanIdent(start);
    if (kind & kDigit) return ScanNumber(start);
    if (!(kind & kSymbol))
      throw Exception(Format(u"Parser: The unknown symbol $%.4x  '%s'", static_cast<int>(c), String(1, c)));

    if (!IgnoreInlineComment && c == FRules.LineComment[0] && Matches(FPos, FRules.LineComment)) {
      while (Has(FPos) && !IsLineBreak(FText[FPos])) ++FPos;
    } else if (c == '/' && At(FPos + 1) == '*') {
      FPos += 2;
      PassUntil(u"*/");
    } else if (kind & kStringQuote) {
      return ScanString(start, c);
    } else if (kind & kIdentQuote) {
      ++FPos;
      PassQuoted(c);
      return Take(lcIdent, start);
    } else {
      return ScanSymbol(start);
    }
    FWasQuoted = wasQuoted;
    if (!OmitComment) return Take(lcComment, start);
  }
}

int TParser::ScanIdent(size_t start) {
  while (Has(FPos) && ((ClassOf(FText[FPos]) & (kAlpha | kDigit)) || FText[FPos] == '$')) ++FPos;
  if (FRules.AlternativeQuoting && (ClassOf(At(FPos)) & kStringQuote)) {
    const StringView word = StringView(FText).substr(start, FPos - start);
    if (SameText(word, u"q") || SameText(word, u"nq")) return ScanAlternativeString(start);
  }
  if (!OmitKeywords) {
    if (const TLexem* keyword = FRules.Keywords->Find(StringView(FText).substr(start, FPos - start))) {
      if (!Uppered) return Take(keyword->Code, start);
      FLexem = keyword->Text;
      return keyword->Code;
    }
  }
  return Take(lcIdent, start);
}

int TParser::ScanAlternativeString(size_t start) {
  const char16_t quote = FText[FPos], open = At(FPos + 1);
  const StringView pairs = u"()<>[]{}";
  const size_t pair = pairs.find(open);
  const char16_t close[] = {pair != StringView::npos && pair % 2 == 0 ? pairs[pair + 1] : open, quote, 0};
  FPos = std::min(FPos + 2, FText.size());
  const size_t content = FPos;
  PassUntil(close);
  if (QuotedString) return Take(lcString, start);
  const bool closed = FPos >= content + 2 && FText[FPos - 1] == quote && FText[FPos - 2] == close[0];
  return Take(lcString, content, closed ? FPos - 2 : FPos);
}

int TParser::ScanNumber(size_t start) {
  const auto digits = [this] {
    while (Has(FPos) && (ClassOf(FText[FPos]) & kDigit)) ++FPos;
  };
  digits();
  if (At(FPos) == DecimalSeparator && (ClassOf(At(FPos + 1)) & kDigit)) {
    ++FPos;
    digits();
  }
  return Take(lcNumber, start);
}

int TParser::ScanString(size_t start, char16_t quote) {
  ++FPos;
  const bool closed = PassQuoted(quote);
  return QuotedString ? Take(lcString, start) : Take(lcString, start + 1, closed ? FPos - 1 : FPos);
}

int TParser::ScanSymbol(size_t start) {
  const TLexem* best = nullptr;
  for (size_t length = 1; length <= FRules.Symbols->MaxLength(); ++length) {
    if (!(ClassOf(At(start + length - 1)) & kSymbol)) break;
    if (const TLexem* found = FRules.Symbols->Find(StringView(FText).substr(start, length))) best = found;
  }
  if (FRules.JsonPairs && FBehindQuotes && FText[start] == u':') best = nullptr;
  FPos = start + (best ? best->Text.size() : 1);
  return Take(best ? best->Code : lcSymbol, start);
}

// --- Searching

int TParser::ToLexem(int code, bool skipSubqueries) {
  for (int depth = 0;;) {
    const int next = GetNextCode();
    if (next == lcEnd || (next == code && (!skipSubqueries || depth == 0))) return next;
    if (next == lxLeftBracket) ++depth;
    if (next == lxRightBracket) --depth;
  }
}

int TParser::ToLexem(std::initializer_list<int> codes, bool stopAtCloseBracket) {
  for (int depth = 0;;) {
    const int next = GetNextCode();
    if (next == lcEnd) return next;
    if (depth == 0 && std::find(codes.begin(), codes.end(), next) != codes.end()) return next;
    if (next == lxLeftBracket) ++depth;
    if (next == lxRightBracket && --depth < 0 && stopAtCloseBracket) return next;
  }
}

bool TParser::FindLexemText(StringView text) {
  for (;;) {
    const int code = GetNextCode();
    if (code == lcEnd) return false;
    if (code != lcBlank && code != lcComment && code != lcString && SameText(FLexem, text)) return true;
  }
}

}  // namespace tervak
