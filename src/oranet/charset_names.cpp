#include "tervak/oranet/charset_names.h"

#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/runtime/text.h"

namespace tervak {

static constexpr struct {
  const char16_t* Name;
  uint16_t Id;
  int CodePage;
} kCharsets[] = {{u"AL32UTF8", 873, 65001},     {u"UTF8", 871, 65001},         {u"AL24UTFFSS", 870, 65001},
                 {u"UTF16", 1000, 1200},        {u"AL16UTF16", 2000, 1201},    {u"US7ASCII", 1, 20127},
                 {u"WE8ISO8859P1", 31, 28591},  {u"EE8ISO8859P2", 32, 28592},  {u"CL8ISO8859P5", 35, 28595},
                 {u"WE8ISO8859P9", 39, 28599},  {u"WE8ISO8859P15", 46, 28605}, {u"EE8MSWIN1250", 170, 1250},
                 {u"CL8MSWIN1251", 171, 1251},  {u"WE8MSWIN1252", 178, 1252},  {u"EL8MSWIN1253", 174, 1253},
                 {u"TR8MSWIN1254", 177, 1254},  {u"IW8MSWIN1255", 175, 1255},  {u"AR8MSWIN1256", 560, 1256},
                 {u"BLT8MSWIN1257", 179, 1257}, {u"VN8MSWIN1258", 45, 1258},   {u"CL8KOI8R", 196, 20866},
                 {u"JA16SJIS", 832, 932},       {u"JA16EUC", 830, 51932},      {u"KO16MSWIN949", 846, 949},
                 {u"ZHS16GBK", 852, 936},       {u"ZHT16MSWIN950", 867, 950},  {u"ZHS32GB18030", 854, 54936}};

uint16_t CharsetIdByName(const String& name) {
  for (const auto& charset : kCharsets)
    if (SameText(name, charset.Name)) return charset.Id;
  throw Exception(u"Unknown charset");
}

uint16_t SystemCharsetId() {
  const uint16_t id = CodePageToCharsetId(SystemCodePage(), 9200);
  return id ? id : csUtf8;
}

const Encoding& CharsetEncoding(uint16_t charsetId) {
  if (charsetId == 0) return Encoding::Default();
  for (const auto& charset : kCharsets)
    if (charset.Id == charsetId) return Encoding::GetEncoding(charset.CodePage);
  throw Exception(Format(u"Character set %d is not supported", charsetId));
}

}  // namespace tervak
