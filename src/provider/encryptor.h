#pragma once

#include <optional>

#include "tervak/provider/param_desc.h"
#include "tervak/runtime/component.h"

namespace tervak {

enum TEncryptionAlgorithm : uint8_t { eaAES128, eaAES192, eaAES256 };
enum THashAlgorithm : uint8_t { haSHA256, haSHA512 };

// Encrypts values on their way to a database and decrypts them on their way back. Datasets have one in their
// Encryption, parameters take its GetEncryptMethod.
//
// An encrypted value is longer than the plain one, and its column must have room for that: bytes grow by 39,
// text becomes 4 characters for each 3 bytes of its UTF-8 form, and 52 more.
//
// Like every component it belongs to one thread, and so do the datasets that share it.
class TCREncryptor : public TComponent {
 public:
  using TComponent::TComponent;

  // 16 secret bytes or more, as RandomBytes gives them; a password is no key. None: forgets the key.
  void SetKey(std::span<const uint8_t> key);

  // For values that are encrypted from now on. Each can be read whatever these say.
  TEncryptionAlgorithm Algorithm = eaAES256;
  THashAlgorithm HashAlgorithm = haSHA256;
  // Equal values get equal encrypted forms. SQL can then look for a value, and an encrypted field can be a
  // key, but everybody sees which values are equal.
  bool Searchable = false;

  // Text gives text, and bytes give bytes. A null or an empty value stays as it is.
  Variant EncryptValue(const Variant& plain) const { return GetEncryptMethod()(plain); }
  // Nothing when the value is not in the encrypted form. Raises for a damaged value and for another key.
  std::optional<Variant> DecryptValue(const Variant& stored) const;

  // Encrypts with the key and the settings of this moment, also when the encryptor is gone.
  TParamDesc::TEncryptor GetEncryptMethod() const;

 private:
  struct TKeys;
  std::shared_ptr<const TKeys> FKeys;
};

}  // namespace tervak
