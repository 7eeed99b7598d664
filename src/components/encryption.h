#pragma once

#include "tervak/components/da_types.h"
#include "tervak/provider/encryptor.h"

namespace tervak {

// Which fields of a dataset the database has in encrypted form. The application reads and writes the plain
// values; those that are not encrypted yet are read as they are.
class TDAEncryption {
 public:
  explicit TDAEncryption(TCustomDADataSet& dataSet) : FDataSet(dataSet) {}
  TDAEncryption(const TDAEncryption&) = delete;
  TDAEncryption& operator=(const TDAEncryption& other);  // the settings, not the dataset

  TCREncryptor* Encryptor() const { return FEncryptor; }
  void SetEncryptor(TCREncryptor* encryptor);  // closes the dataset
  const String& Fields() const { return FFields; }
  void SetFields(const String& names);  // "," or ";" between them

  // Writes the fields of every record again, so that all are encrypted with the encryptor's present settings.
  // `commit`: also a transaction that was active before. An error rolls the transaction back.
  void EncryptData(bool commit);
  bool IsEncrypting() const { return FEncrypting; }  // EncryptData is at work

  void PushAll();  // to a new record store

 private:
  TCustomDADataSet& FDataSet;
  TCREncryptor* FEncryptor = nullptr;
  String FFields;
  bool FEncrypting = false;
};

}  // namespace tervak
