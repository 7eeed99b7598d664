#include "tervak/oranet/lob_blocks.h"

#include "tervak/runtime/scoped_value.h"

namespace tervak {

namespace {

// A bind that holds a locator.
class TLocatorBind : public TBind, private TCellObjects {
 public:
  TLocatorBind(uint16_t type, uint8_t form, Bytes& locator) : FLocator(locator) {
    Type = type;
    Form = form;
    Objects = this;
  }

 private:
  void StoreBytes(void*, uint32_t, std::span<const uint8_t>) override { FLocator.clear(); }
  void StoreLob(void*, uint32_t, const TLobValue& lob) override {
    FLocator.assign(lob.Locator.begin(), lob.Locator.end());
  }
  std::span<const uint8_t> Load(void*, uint32_t) override { return FLocator; }

  Bytes& FLocator;
};

template <class T>
TBind NumberBind(T& number) {
  TBind bind;
  bind.Type = otInteger;
  bind.Value = &number;
  bind.Size = sizeof number;
  return bind;
}

void RunBlock(TTCSession& session, TCursor& cursor, StringView sql, std::span<TBind* const> binds) {
  session.Execute(cursor, {.Sql = sql, .Class = TStatementClass::Block, .Binds = binds});
}

}  // namespace

Bytes CreateTemporaryByBlock(TTCSession& session, uint16_t type, uint8_t form) {
  const String kind = type != otClob ? u"BLOB" : form == 2 ? u"NCLOB" : u"CLOB";
  Bytes locator;
  TLocatorBind lob(type, form, locator);
  TBind* binds[] = {&lob};
  TCursor cursor;
  const Finally close([&] { session.CloseCursor(cursor); });
  RunBlock(session, cursor,
           u"declare lob1 " + kind + u"; begin dbms_lob.CreateTemporary (lob1, true); :1 := lob1; end;",
           binds);
  return locator;
}

void WriteByBlock(TTCSession& session, Bytes& locator, uint16_t type, uint8_t form, uint64_t offset,
                  std::span<const uint8_t> data) {
  constexpr size_t kMost = 16000;  // bytes; a block takes texts of 32767, and UTF-8 may be longer than UTF-16
  const bool isText = type == otClob;
  const size_t unit = isText ? 2 : 1;
  Bytes piece;
  int64_t amount = 0, place = 0;
  TLocatorBind lob(type, form, locator);
  TBind amountBind = NumberBind(amount), placeBind = NumberBind(place), text;
  text.Type = isText ? otVarchar : otRaw;
  text.Form = form;
  text.Charset = isText ? csUtf16 : csSession;
  TBind* binds[] = {&lob, &amountBind, &placeBind, &text};
  TCursor cursor;
  const Finally close([&] { session.CloseCursor(cursor); });
  for (size_t at = 0; at < data.size(); at += piece.size()) {
    size_t count = std::min(kMost, data.size() - at);
    const uint8_t high = isText && at + count < data.size() ? data[at + count - 1] : 0;
    if ((high & 0xFC) == 0xD8) count -= unit;  // surrogates stay together
    piece.assign(data.begin() + static_cast<ptrdiff_t>(at),
                 data.begin() + static_cast<ptrdiff_t>(at + count));
    text.Value = piece.data();
    text.Size = static_cast<uint32_t>(count);
    amount = static_cast<int64_t>(count / unit);
    place = static_cast<int64_t>(offset + at / unit);
    RunBlock(session, cursor, u"begin dbms_lob.write(:1,:2,:3,:4); end;", binds);
  }
}

}  // namespace tervak
