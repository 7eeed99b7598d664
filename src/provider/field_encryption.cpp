// Fields that the database has in encrypted form.

#include "tervak/provider/record_set.h"

namespace tervak {

void TCRRecordSet::SetEncryptor(const TCREncryptor* encryptor) {
  if (encryptor == FEncryptor) return;
  FEncryptor = encryptor;
  FEncryptedFieldsChecked = false;
  NeedDescribe = true;
}

bool TCRRecordSet::IsEncryptedField(StringView name) const {
  if (!FEncryptor || FEncryptedFieldList.Count() == 0) return false;
  const String field = FieldName(name);
  for (size_t i = 0; i < FEncryptedFieldList.Count(); ++i)
    if (AnsiSameText(FEncryptedFieldList[i], field) || AnsiSameText(FEncryptedFieldList[i], name))
      return true;
  return false;
}

void TCRRecordSet::AttachEncryption() {
  FEncryptedFieldsChecked = false;
  FEncryptedFields.clear();
  for (TFieldDesc* desc : *FFields) {
    auto& field = static_cast<TCRFieldDesc&>(*desc);
    field.EncryptedBit = -1;
    if (!IsEncryptedField(field.Name()) && !IsEncryptedField(field.ActualName())) continue;
    bool possible = field.FieldDescKind != fdkCalculated && !field.HasParent();
    switch (GetDecryptDataType(field.DataType())) {
      case dtString:
      case dtExtString:
      case dtWideString:
      case dtExtWideString:
      case dtVarBytes:
      case dtExtVarBytes:
      case dtBlob:
      case dtMemo:
      case dtWideMemo:
        break;
      default:
        possible = false;
    }
    if (!possible) {
      const TDBTypeInfo* const type = FMapRules->GetConverterManager().FindDBType(field.DBType);
      RaiseCannotEncrypt(field.DataType(), type ? type->TypeName : u"");
    }
    field.EncryptedBit = static_cast<int>(FEncryptedFields.size());
    FEncryptedFields.push_back(desc);
  }
}

void TCRRecordSet::CheckEncryptedFields() {
  if (!FEncryptor || FEncryptedFieldsChecked) return;
  const auto isOneOf = [](const TFieldDescs& fields, const String& name) {
    for (const TFieldDesc* field : fields)
      if (AnsiSameText(field->Name(), name) || AnsiSameText(field->ActualName(), name)) return true;
    return false;
  };
  // A field that has such a column now, and was not known to, would go there in the clear.
  for (const TFieldDesc* field : *FFields)
    if (static_cast<const TCRFieldDesc*>(field)->EncryptedBit < 0 && IsEncryptedField(field->ActualName()))
      throw Exception(Format(u"Field %s is not encrypted: open the dataset again", field->Name()));
  std::vector<String> missing;
  for (size_t i = 0; i < FEncryptedFieldList.Count(); ++i)
    if (!isOneOf(*FFields, FEncryptedFieldList[i])) missing.push_back(FEncryptedFieldList[i]);
  for (int i = 0; i < FTablesInfo.Count() && !missing.empty(); ++i) {
    const Own<TCRRecordSet> table = DescribeTable(*FCommand->GetConnection(), FTablesInfo[i].TableName);
    std::erase_if(missing, [&](const String& name) { return isOneOf(table->Fields(), name); });
  }
  if (!missing.empty()) throw Exception(Format(u"Field %s not found", missing[0]));
  FEncryptedFieldsChecked = true;
}

// --- Whether a record's value is encrypted in the database

bool TCRRecordSet::IsEncrypted(const TFieldDesc* field, const uint8_t* recBuf) const {
  const int bit = static_cast<const TCRFieldDesc*>(field)->EncryptedBit;
  return bit >= 0 && recBuf[FEncryptedBitmapOffset + bit / 8] >> bit % 8 & 1;
}

void TCRRecordSet::SetEncrypted(const TFieldDesc* field, uint8_t* recBuf, bool value) {
  const int bit = static_cast<const TCRFieldDesc*>(field)->EncryptedBit;
  if (bit < 0) return;
  uint8_t& byte = recBuf[FEncryptedBitmapOffset + bit / 8];
  byte = static_cast<uint8_t>(value ? byte | 1 << bit % 8 : byte & ~(1 << bit % 8));
}

// What is assigned will be written encrypted.
void TCRRecordSet::SetNull(const TFieldDesc* field, uint8_t* recBuf, bool value) {
  TMemData::SetNull(field, recBuf, value);
  SetEncrypted(field, recBuf, !value);
}

// --- Values from the database

void TCRRecordSet::DecryptField(const TFieldDesc* field, uint8_t* recBuf) {
  if (static_cast<const TCRFieldDesc*>(field)->EncryptedBit < 0) return;
  std::optional<Variant> plain;
  if (GetNull(field, recBuf)) {
  } else if (!field->IsBlob()) {
    plain = FEncryptor->DecryptValue(GetFieldAsVariant(field, recBuf));
    if (plain) PutFieldAsVariant(field, recBuf, *plain, true);
  } else {
    TBlob& blob = *GetBlob(field, recBuf);
    const bool isText = GetDecryptDataType(field->DataType()) != dtBlob;
    plain = FEncryptor->DecryptValue(isText ? Variant(blob.GetAsWideString()) : Variant(blob.GetAsBytes()));
    if (plain) {
      const RollbackPause pause(blob);  // it is no change
      if (isText)
        blob.SetAsWideString(plain->ToString());
      else
        blob.SetAsBytes(plain->ByteArray());
    }
  }
  SetEncrypted(field, recBuf, plain.has_value());
}

// Before the rows are linked, so that the store never has one that cannot be read.
void TCRRecordSet::DecryptBlock(TBlockHeader* block, int rows) {
  if (FEncryptedFields.empty()) return;
  try {
    for (int row = 0; row < rows; ++row) {
      uint8_t* const record = FBlockManager.Item(block, row)->Record();
      for (const TFieldDesc* field : FEncryptedFields) DecryptField(field, record);
    }
  } catch (...) {
    GiveBackFetchBlock(block);
    FCommand->SetCursorState(csFetched);  // the next block would follow a gap
    throw;
  }
}

}  // namespace tervak
