// Encrypted values: their stored form, and what happens to damaged ones.
#include "tervak/provider/encryptor.h"

#include <gtest/gtest.h>

#include "tervak/crypto/random.h"
#include "tervak/runtime/hex.h"

namespace tervak {
namespace {

String MessageOf(const TCREncryptor& encryptor, const Variant& stored) {
  try {
    return encryptor.DecryptValue(stored) ? u"decrypted" : u"as it is";
  } catch (const Exception& error) {
    return error.Message();
  }
}

TEST(Encryptor, EveryAlgorithmGivesValuesBack) {
  Made<TCREncryptor> encryptor, other;
  const Bytes key = RandomBytes(32);
  encryptor.SetKey(key);
  other.SetKey(key);
  const Variant values[] = {u"x", u"Grüße, \U0001F600 €", Bytes{0}, Bytes(5000, 7)};
  for (const TEncryptionAlgorithm algorithm : {eaAES128, eaAES192, eaAES256})
    for (const THashAlgorithm hash : {haSHA256, haSHA512})
      for (const bool searchable : {false, true})
        for (const Variant& value : values) {
          encryptor.Algorithm = algorithm;
          encryptor.HashAlgorithm = hash;
          encryptor.Searchable = searchable;
          const Variant stored = encryptor.EncryptValue(value);
          EXPECT_EQ(other.DecryptValue(stored), value);
          EXPECT_EQ(encryptor.EncryptValue(value) == stored, searchable);
        }
  const Variant large = String(1'600'000, u'é');
  EXPECT_EQ(encryptor.DecryptValue(encryptor.EncryptValue(large)), large);
  for (const Variant& nothing : {Variant(u""), Variant(Bytes()), Variant::Null()}) {
    EXPECT_EQ(encryptor.EncryptValue(nothing), nothing);
    EXPECT_FALSE(encryptor.DecryptValue(nothing));
  }
  EXPECT_FALSE(encryptor.DecryptValue(u"plain"));
}

TEST(Encryptor, ReadsWhatWasStoredLongAgo) {
  Made<TCREncryptor> encryptor;
  encryptor.SetKey(FromHex("000102030405060708090A0B0C0D0E0F"));
  encryptor.Searchable = true;
  EXPECT_EQ(encryptor.EncryptValue(u"King").ToString(),
            u"TvkCryptIE/7p0/QjfAdQIO++fN63EX1uXaWJZmv7D2YjM018xFF9fivdw==");
  EXPECT_EQ(ToHex(encryptor.EncryptValue(Bytes{1, 2, 3}).ToBytes()),
            "4EF902AF2A6D2019491B3DE8DC7F862B3C1E6CFBFAE16FE9E657AFE4DD4716AC3E6239F8E9DEBD208186");
}

TEST(Encryptor, DamageAndOtherKeysAreNoticed) {
  Made<TCREncryptor> encryptor, stranger, keyless;
  encryptor.SetKey(RandomBytes(16));
  stranger.SetKey(RandomBytes(16));
  const Bytes stored = encryptor.EncryptValue(Bytes{1, 2, 3}).ToBytes();
  const String text = encryptor.EncryptValue(u"secret").ToString();
  EXPECT_EQ(MessageOf(stranger, stored), u"Encrypted data is corrupt - Invalid hash");
  EXPECT_EQ(MessageOf(keyless, text), u"The encryptor has no key");
  EXPECT_THROW(keyless.EncryptValue(u"secret"), Exception);
  EXPECT_THROW(keyless.SetKey(Bytes(15)), Exception);

  EXPECT_EQ(MessageOf(encryptor, text + u"   "), u"decrypted");  // from a CHAR column
  EXPECT_EQ(MessageOf(encryptor, text.substr(0, 51)), u"Encrypted data is corrupt");
  EXPECT_EQ(MessageOf(encryptor, text.substr(0, 48)), u"Invalid encrypted data size");
  EXPECT_EQ(MessageOf(encryptor, text.substr(0, 20) + u" " + text.substr(21)), u"Encrypted data is corrupt");
  EXPECT_EQ(MessageOf(encryptor, text.substr(0, 20) + u"é" + text.substr(21)), u"Encrypted data is corrupt");
  for (size_t i = 0; i < stored.size(); ++i) {
    SCOPED_TRACE(i);
    for (const uint8_t bit : {0x01, 0x80}) {
      Bytes damaged = stored;
      damaged[i] ^= bit;
      const String message = MessageOf(encryptor, damaged);
      if (i < 6)
        EXPECT_EQ(message, u"as it is");
      else
        EXPECT_TRUE(message.starts_with(u"Encrypted data is corrupt"));
    }
    const Bytes cut(stored.begin(), stored.begin() + static_cast<ptrdiff_t>(i));
    EXPECT_NE(MessageOf(encryptor, cut), u"decrypted");
  }
}

}  // namespace
}  // namespace tervak
