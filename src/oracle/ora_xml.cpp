#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oranet/object_calls.h"

namespace tervak {

void TOraXML::CheckType() const {
  TOraObject::CheckType();
  if (ObjectType()->DataType != dtXML) throw Exception(u"Type of object must be XML");
}

void TOraXML::SetAsString(String value) {
  if (FMemo) FMemo->SetAsWideString(value);
  FText = std::move(value);
  FChanged = true;
}

TBlob& TOraXML::Memo(bool isUnicode) {
  if (!FMemo) {
    Ref<TBlob> memo = NewShared<TBlob>(isUnicode);
    if (!FText.empty()) memo->SetAsWideString(FText);
    FMemo = std::move(memo);
  }
  return *FMemo;
}

void TOraXML::SetIsNull(bool value) {
  if (value) SetAsString({});
}

void TOraXML::Assign(TOraObject& source) {
  auto* const xml = dynamic_cast<TOraXML*>(&source);
  if (!xml) throw EConvertError(u"Cannot convert type to XML");
  SetAsString(xml->GetAsString());
}

void TOraXML::AfterFetch() {
  FText.clear();
  FMemo = nullptr;
  FChanged = false;
  if (TOraObject::GetIsNull()) return;
  CallDirect(CheckSvcCtx(), [&](TNetSession&) {
    FText = dynamic_cast<TNetOpaqueInstance&>(*Instance()).GetXmlText();
  }).Check();
}

// What was made of the text may be a temporary LOB of the session before.
void TOraXML::SetOCISvcCtx(Ref<TOCISvcCtx> value) {
  if (value && value.Get() != OCISvcCtx() && !FText.empty()) FChanged = true;
  TOraObject::SetOCISvcCtx(std::move(value));
}

// A long text travels in a CLOB.
void TOraXML::BeforeBind() {
  constexpr size_t kLongest = 4000;
  TNetObject& instance = CheckAlloc();
  if (FMemo)
    if (String text = FMemo->GetAsWideString(); text != FText) {
      FText = std::move(text);
      FChanged = true;
    }
  if (!std::exchange(FChanged, false)) return;
  instance.Clear();
  if (FText.empty()) return;
  TOCISvcCtx& svcCtx = CheckSvcCtx();
  const auto make = [&](auto&& source) {
    CallDirect(svcCtx, [&](TNetSession& session) { instance.Assign(*MakeXml(session, source)); }).Check();
  };
  try {
    const size_t size = svcCtx.UnicodeEnv() ? 2 * FText.size() : AnsiLength(FText);
    if (size <= kLongest) return make(StringView(FText));
    const auto lob = NewShared<TOraLob>(Ref(&svcCtx), ltClob, true);
    lob->CreateTemporary(ltClob);
    lob->SetAsWideString(FText);
    lob->WriteLob();
    make(dynamic_cast<TNetLobLocator&>(*ObjectOf(*lob->OCIHandlePtr())));
  } catch (...) {
    FChanged = true;
    throw;
  }
}

}  // namespace tervak
