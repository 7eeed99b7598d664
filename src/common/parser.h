// The lexer that everything uses which looks into SQL or similar text. It cuts a text, or a stream read
// block by block, into lexemes: a code and the lexeme's text.
#pragma once

#include <array>
#include <limits>
#include <span>

#include "tervak/common/encoding.h"
#include "tervak/common/lexem_list.h"
#include "tervak/runtime/streams.h"

namespace tervak {

enum TLexemCode : int {
  lcEnd = 0,
  lcSymbol = -102,  // a symbol character that is not in the lexer's list
  lcIdent = -103,   // a quoted identifier keeps its quotes
  lcNumber = -105,  // no sign, no exponent
  lcString = -106,
  lcBlank = -107,    // only with OmitBlank off
  lcComment = -108,  // only with OmitComment off

  lxExclamation = 1,
  lxDoubleQuote,
  lxNumberSign,
  lxDollar,
  lxPercent,
  lxAmpersand,
  lxSingleQuote,
  lxLeftBracket,
  lxRightBracket,
  lxAsterisk,
  lxPlus,
  lxComma,
  lxMinusSign,
  lxDot,
  lxSlash,
  lxColon,
  lxSemicolon,
  lxLess,
  lxEqual,
  lxMore,
  lxQuestion,
  lxAt,
  lxLeftSqBracket,
  lxBackslash,
  lxRightSqBracket,
  lxCaret,
  lxUnderscore,
  lxBackquote,
  lxBoolAnd,
  lxBoolNot,
  lxBoolOr
};

// What tells one dialect from another; every lexer class has one constant set.
struct TLexerRules {
  const TLexemList* Symbols;
  const TLexemList* Keywords;
  StringView ExtraAlpha;    // begin and continue identifiers besides letters, "_" and all above 127
  StringView StringQuotes;  // characters that enclose a string
  StringView IdentQuotes;   // characters that enclose an identifier
  StringView LineComment;
  bool AlternativeQuoting = false;  // q'[...]', nq'[...]'
  bool DoubledQuotes = false;       // two apostrophes in a string do not end it
  bool JsonPairs = false;           // the colon of 'key':value and "key":value is a mere symbol
};

// A text, or the stream and the number of bytes to read from its present position (-1 = all that follow).
// The stream must outlive the lexer.
struct TParserInput {
  TParserInput(String text) : Text(std::move(text)) {}
  TParserInput(StringView text) : Text(text) {}
  TParserInput(const char16_t* text) : Text(text) {}
  TParserInput(TStream& stream, int64_t size = -1, const Encoding& encoding = Encoding::Default())
      : Stream(&stream), Size(size), TextEncoding(&encoding) {}

  String Text;
  TStream* Stream = nullptr;
  int64_t Size = -1;
  const Encoding* TextEncoding = nullptr;
};

class TParser {
 public:
  explicit TParser(TParserInput input);
  virtual ~TParser() = default;
  TParser(const TParser&) = delete;
  TParser& operator=(const TParser&) = delete;

  bool OmitBlank = true;
  bool OmitComment = false;
  bool IgnoreInlineComment = false;
  bool Uppered = true;              // keywords come back in upper case
  bool QuotedString = false;        // strings keep their quotes
  bool TrackLinesInQuotes = false;  // a stream always does
  bool OmitKeywords = false;        // every word comes back as an identifier
  char16_t DecimalSeparator;

  virtual void ToBegin();

  virtual int GetNext(String& lexem);
  int GetNextCode();  // as the class's own GetNext may not: no dialect's extras
  // The rest of the line as one string, whatever it holds; the line break comes next. lcEnd at the end.
  int GetRestOfLine(String& lexem);
  const String& Lexem() const { return FLexem; }  // the text of the last lexeme
  void Back();                                    // the last lexeme comes again; one step only

  // Read on until a code comes and return it; lcEnd when none does.
  int ToLexem(int code, bool skipSubqueries = false);  // skipSubqueries: only outside brackets
  // Outside brackets only; with stopAtCloseBracket also at a ")" that was not opened since the start.
  int ToLexem(std::initializer_list<int> codes, bool stopAtCloseBracket = false);
  bool FindLexemText(StringView text);  // ends behind the lexeme; blanks, comments and strings never match

  // Positions count characters from 0.
  int64_t CurrPos() const { return FDropped + static_cast<int64_t>(FPos); }        // behind the last lexeme
  int64_t PrevPos() const { return FDropped + static_cast<int64_t>(FScanStart); }  // where its scan began
  int64_t PrevPrevPos() const { return FPrevScanStart; }  // where the scan before that one began
  int64_t CurrLine() const { return FLine; }              // from 0
  int64_t PrevLine() const { return FScanLine; }
  int64_t CurrCol() const { return CurrPos() - FLineStart; }  // from 0
  int64_t PrevCol() const { return PrevPos() - FScanLineStart; }

  // The text between two positions. Of a stream nothing before PrevPos() is kept, or before what KeepFrom names.
  String CopyText(int64_t from, int64_t to) const;
  void KeepFrom(int64_t position) { FKept = position; }

 protected:
  TParser(TParserInput input, const TLexerRules& rules);
  static const TLexerRules& DefaultRules();
  void SetStringQuotes(StringView quotes);

 private:
  enum : uint8_t { kAlpha = 1, kDigit = 2, kSymbol = 4, kStringQuote = 8, kIdentQuote = 16, kBlank = 32 };
  uint8_t ClassOf(char16_t c) const { return c < 128 ? FClasses[c] : uint8_t{kAlpha}; }

  // The window FText holds the whole text, or of a stream what was read since the last scan's start.
  bool Has(size_t index) { return index < FText.size() || (FInput.Stream && ReadMore(index)); }
  char16_t At(size_t index) { return Has(index) ? FText[index] : u'\0'; }  // 0 behind the end
  bool ReadMore(size_t index);
  void DropRead();

  bool Matches(size_t index, StringView text);
  void PassLineBreak();             // FPos stands on a CR or LF
  void PassUntil(StringView end);   // behind the next `end`, or at the end of the text
  bool PassQuoted(char16_t quote);  // FPos stands behind the opening quote; false = it was never closed
  void BeginLexem();
  int Scan();
  int ScanIdent(size_t start);
  int ScanAlternativeString(size_t start);
  int ScanNumber(size_t start);
  int ScanString(size_t start, char16_t quote);
  int ScanSymbol(size_t start);
  int Take(int code, size_t start) { return Take(code, start, FPos); }
  int Take(int code, size_t start, size_t end) {
    FLexem.assign(FText, start, end - start);
    return code;
  }

  const TLexerRules& FRules;
  std::array<uint8_t, 128> FClasses;
  TParserInput FInput;
  int64_t FStreamStart = 0, FBytesLeft = 0;
  Bytes FBuffer;  // undecoded bytes of a character that a block cut off, and room for the next block
  size_t FTail = 0;

  String FText;
  int64_t FDropped = 0;  // characters before the window
  int64_t FKept = std::numeric_limits<int64_t>::max();
  size_t FPos = 0, FScanStart = 0;
  int64_t FPrevScanStart = 0;
  bool FWasQuoted = false, FBehindQuotes = false;  // the last lexeme, and the one before this scan
  int64_t FLine = 0, FScanLine = 0, FLineStart = 0, FScanLineStart = 0;
  String FLexem;
};

}  // namespace tervak
