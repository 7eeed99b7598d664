#include "tervak/oranet/net_value.h"

#include <algorithm>
#include <cstring>

#include "tervak/common/memory.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/lob_locator.h"
#include "tervak/oranet/net_object.h"
#include "tervak/oranet/net_statement.h"
#include "tervak/oranet/net_time.h"
#include "tervak/oranet/object_image.h"

namespace tervak {

void CheckBufferType(uint16_t type) {
  switch (type) {
    case otVarchar:
    case otNumber:
    case otInteger:
    case otFloat:
    case otNullString:
    case otVarNum:
    case otLong:
    case otRowid:
    case otDate:
    case otNativeFloat:
    case otNativeDouble:
    case otRaw:
    case otLongRaw:
    case otUnsigned:
    case otChar:
    case otRowidDescriptor:
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
    case otResultSet:
    case otTimestampDescriptor:
    case otTimestampTZDescriptor:
    case otTimestampLTZDescriptor:
    case otIntervalYMDescriptor:
    case otIntervalDSDescriptor:
    case otNamedObject:
      return;
    case otNamedRef:
    case otRef:
      throw TNetError(3115, u"ORA-03115: REF values are not supported");
    default:
      throw TNetError(3115, Format(u"ORA-03115: unsupported network datatype or representation (%d)", type));
  }
}

static bool HoldsHandle(uint16_t type) {
  return (type >= otClob && type <= otCFile) || type == otResultSet || type == otRowidDescriptor ||
         (type >= otTimestampDescriptor && type <= otIntervalDSDescriptor) ||
         type == otTimestampLTZDescriptor || type == otNamedObject;
}

template <class T>
static T& HandleIn(void* cell) {
  T* handle = dynamic_cast<T*>(Marshal::ReadPtr<TNetHandle>(cell));
  if (!handle) throw TNetError(-1, u"A bind or define has no descriptor of its type");
  return *handle;
}

int32_t TNetCells::AttrSet(const void* value, uint32_t, uint32_t attribute, TNetErrorHandle*) {
  switch (attribute) {
    case OCI_ATTR_CHARSET_ID:
      Buffer().Charset = Marshal::Read<uint16_t>(value);
      break;
    case OCI_ATTR_CHARSET_FORM:
      Buffer().Form = Marshal::ReadByte(value);
      break;
    case OCI_ATTR_LOBPREFETCH_SIZE:  // length and, when short, value always come with the row
    case OCI_ATTR_LOBPREFETCH_LENGTH:
      break;
    default:
      return OCI_INVALID_HANDLE;
  }
  return OCI_SUCCESS;
}

void TNetCells::SetArrayOfStruct(uint32_t valueSkip, uint32_t indicatorSkip, uint32_t lengthSkip) {
  Buffer().ValueSkip = valueSkip;
  Buffer().IndicatorSkip = indicatorSkip;
  Buffer().LengthSkip = lengthSkip;
}

void TNetCells::Complete(uint16_t sessionCharset) {
  TValueBuffer& buffer = Buffer();
  if (buffer.Charset == csSession) buffer.Charset = sessionCharset;
  const bool raw = buffer.Type == otLongRaw || buffer.Type == otRaw;
  if (Dynamic()) {
    buffer.Type = raw ? otLongRaw : otLong;
  } else if (buffer.Type == otLong || buffer.Type == otLongRaw) {
    buffer.Type = raw ? otRaw : otVarchar;
  }
  buffer.Objects = Dynamic() || HoldsHandle(buffer.Type) ? this : nullptr;
  if (buffer.Type == otNamedObject) buffer.TypeId = HandleIn<TNetObject>(buffer.Value).Type()->Id;
}

void TNetCells::Begin(std::shared_ptr<TTCSession> connection) {
  FConnection = std::move(connection);
  FPendingLobs.clear();
}

void TNetCells::End() {
  for (TPendingLob& lob : std::exchange(FPendingLobs, {})) {
    Bytes& data = lob.Data;
    const uint64_t have = data.size() / (lob.Type == otClob ? 2 : 1);
    const uint64_t length =
        lob.Length < 0 ? FConnection->LobLength(lob.Locator) : static_cast<uint64_t>(lob.Length);
    if (length > have) FConnection->LobRead(lob.Locator, lob.Type, have + 1, length - have, data);
    if (IsTemporaryLocator(lob.Locator)) FConnection->LobFreeTemporary(lob.Locator);
    if (lob.Type == otClob)
      DeliverText(lob.Row, {reinterpret_cast<const char16_t*>(data.data()), data.size() / 2});
    else
      Deliver(lob.Row, data);
  }
  FConnection.reset();
}

void TNetCells::StoreBytes(void* cell, uint32_t row, std::span<const uint8_t> data) {
  if (Dynamic()) return Deliver(row, data, !data.data());
  switch (Buffer().Type) {
    case otRowidDescriptor:
      HandleIn<TNetRowid>(cell).Text.assign(reinterpret_cast<const char*>(data.data()), data.size());
      break;
    case otIntervalYMDescriptor:
    case otIntervalDSDescriptor: {
      TOCIInterval& value = HandleIn<TNetInterval>(cell).Value();
      data.empty() ? value.Clear() : value.SetValue(data);
      break;
    }
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
      HandleIn<TNetLobLocator>(cell).Clear();
      break;  // null
    case otResultSet:
      break;
    case otNamedObject:
      ReadObjectImage(HandleIn<TNetObject>(cell), data, FConnection);
      break;
    default: {
      TOCIDateTime& value = HandleIn<TNetDateTime>(cell).Value;
      data.empty() ? value.Clear() : value.SetValue(data);
    }
  }
}

void TNetCells::StoreObject(void* cell, uint32_t row, std::span<const uint8_t> image, bool isSubtype) {
  StoreBytes(cell, row, image);
  if (isSubtype) HandleIn<TNetObject>(cell).IsSubtype = true;
}

void TNetCells::StoreLob(void* cell, uint32_t row, const TLobValue& lob) {
  if (IsTemporaryLocator(lob.Locator)) {
    Bytes locator(lob.Locator.begin(), lob.Locator.end());
    FConnection->LobReceived(locator);
    if (Dynamic() && lob.IsWhole()) FConnection->LobFreeTemporary(locator);  // nobody keeps it
  }
  if (!Dynamic()) return HandleIn<TNetLobLocator>(cell).SetValue(lob);
  if (lob.IsWhole() && lob.Type == otClob) {
    String text(lob.Data.size() / 2, 0);
    CopySwapUnicodeBytes(lob.Data.data(), text.data(), text.size() * 2);
    return DeliverText(row, text);
  }
  if (lob.IsWhole()) return Deliver(row, lob.Data);
  TPendingLob& pending = FPendingLobs.emplace_back();
  pending = {row, lob.Type, lob.Length, Bytes(lob.Locator.begin(), lob.Locator.end()),
             Bytes(lob.Data.begin(), lob.Data.end())};
  if (lob.Type == otClob) SwapUnicodeBytes(pending.Data.data(), pending.Data.size());
}

void TNetCells::StoreCursor(void* cell, uint32_t, TCursor&& cursor) {
  HandleIn<TNetStatement>(cell).Adopt(FConnection, std::move(cursor));
}

std::span<const uint8_t> TNetCells::Load(void* cell, uint32_t) {
  switch (Buffer().Type) {
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
      return HandleIn<TNetLobLocator>(cell).Locator();
    case otRowidDescriptor: {
      const AnsiString& text = HandleIn<TNetRowid>(cell).Text;
      return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
    }
    case otIntervalYMDescriptor:
    case otIntervalDSDescriptor:
      return HandleIn<TNetInterval>(cell).Value().Value();
    case otResultSet:
      return {};
    case otNamedObject:
      FScratch = WriteObjectImage(HandleIn<TNetObject>(cell));
      return FScratch;
    default:
      return HandleIn<TNetDateTime>(cell).Value.Value();
  }
}

void TNetCells::Deliver(uint32_t row, std::span<const uint8_t> data, bool isNull) {
  bool first = true;  // also an empty value has a piece, which makes the callback's value begin anew
  do {
    uint32_t* length = nullptr;
    void* indicator = nullptr;
    std::span<uint8_t> piece = NextPiece(row, first, length, indicator);
    size_t count = std::min(piece.size(), data.size());
    if (Buffer().Charset == csUtf16 && count < data.size()) count &= ~size_t{1};
    if (count == 0 && !data.empty()) throw TNetError(-1, u"A callback has no room for a value");
    CopyBuffer(data.data(), piece.data(), static_cast<ptrdiff_t>(count));
    if (length) Marshal::Write<uint32_t>(length, 0, static_cast<uint32_t>(count));
    if (indicator) Marshal::WriteInt16(indicator, 0, isNull ? -1 : 0);
    data = data.subspan(count);
    first = false;
  } while (!data.empty());
}

void TNetCells::DeliverText(uint32_t row, StringView text) {
  if (Buffer().Charset == csUtf16)
    return Deliver(row, {reinterpret_cast<const uint8_t*>(text.data()), text.size() * 2});
  FScratch.clear();
  CharsetEncoding(Buffer().Charset).Encode(text, FScratch);
  Deliver(row, FScratch);
}

void TNetBind::SetDynamic(void* inContext, TOCIInBindCallback in, void* outContext, TOCIOutBindCallback out) {
  FInContext = inContext, FIn = in;
  FOutContext = outContext, FOut = out;
}

void TNetBind::LoadPieces(void*, uint32_t row, const TTakePiece& take) {
  if (!FIn) return;
  for (uint8_t piece = OCI_FIRST_PIECE;;) {
    void *buffer = nullptr, *indicator = nullptr;
    uint32_t length = 0;
    if (FIn(FInContext, HandleOf(this), row, 0, &buffer, &length, &piece, &indicator) != OCI_CONTINUE)
      throw TNetError(kCancelled, kCancelledText);
    if (indicator && Marshal::ReadInt16(indicator) == -1) return;
    if (buffer) take({static_cast<const uint8_t*>(buffer), length});
    if (piece == OCI_LAST_PIECE || piece == OCI_ONE_PIECE) return;
    piece = OCI_NEXT_PIECE;
  }
}

std::span<uint8_t> TNetBind::NextPiece(uint32_t row, bool first, uint32_t*& length, void*& indicator) {
  if (!FOut) throw TNetError(-1, u"A dynamic bind has no callback for its output");
  void* buffer = nullptr;
  uint16_t* returnCode = nullptr;
  uint8_t piece = first ? OCI_ONE_PIECE : OCI_NEXT_PIECE;
  if (FOut(FOutContext, HandleOf(this), row, 0, &buffer, &length, &piece, &indicator, &returnCode) !=
      OCI_CONTINUE)
    throw TNetError(kCancelled, kCancelledText);
  return {static_cast<uint8_t*>(buffer), buffer && length ? Marshal::Read<uint32_t>(length) : 0};
}

bool TNetDefine::WantsText(uint16_t columnType) const {
  return TTemporalText::IsTemporal(columnType) && !Dynamic() &&
         (Define.Type == otVarchar || Define.Type == otChar);
}

TValueBuffer TNetDefine::ForSession() {
  TValueBuffer buffer = Define;
  if (FText && (Define.Type == otVarchar || Define.Type == otChar)) {
    buffer.Type = FText->BufferType();
    buffer.Objects = this;
  }
  return buffer;
}

void TNetDefine::StoreBytes(void* cell, uint32_t row, std::span<const uint8_t> data) {
  if (!FText) return TNetCells::StoreBytes(cell, row, data);
  FWritten.clear();
  if (!data.empty()) FText->Append(data, FWritten);
  const bool wide = Define.Charset == csUtf16;
  FScratch.clear();
  if (!wide) CharsetEncoding(Define.Charset).Encode(FWritten, FScratch);
  const size_t bytes = wide ? FWritten.size() * 2 : FScratch.size();
  if (bytes > Define.Size) throw TNetError(1406, u"ORA-01406: fetched column value was truncated");
  CopyBuffer(wide ? static_cast<const void*>(FWritten.data()) : FScratch.data(), cell,
             static_cast<ptrdiff_t>(bytes));
  if (!Define.Length) return;
  const size_t skip = Define.LengthSkip ? Define.LengthSkip : sizeof(uint16_t);
  Marshal::Write<uint16_t>(Define.Length, static_cast<ptrdiff_t>(row * skip),
                           static_cast<uint16_t>(wide ? FWritten.size() : bytes));
}

std::span<uint8_t> TNetDefine::NextPiece(uint32_t row, bool first, uint32_t*& length, void*& indicator) {
  void* buffer = nullptr;
  uint16_t* returnCode = nullptr;
  uint8_t piece = first ? OCI_ONE_PIECE : OCI_NEXT_PIECE;
  if (FCallback(FContext, HandleOf(this), row, &buffer, &length, &piece, &indicator, &returnCode) !=
      OCI_CONTINUE)
    throw TNetError(kCancelled, kCancelledText);
  return {static_cast<uint8_t*>(buffer), buffer && length ? Marshal::Read<uint32_t>(length) : 0};
}

}  // namespace tervak
