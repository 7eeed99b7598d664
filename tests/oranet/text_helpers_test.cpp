#include <gtest/gtest.h>

#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/server_info.h"
#include "tervak/runtime/format_settings.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

TEST(DirectServerInfo, ReadsEveryForm) {
  const struct {
    const char16_t *Text, *Protocol, *Host, *Port, *SID, *Service;
  } cases[] = {
      {u"srv", u"", u"srv", u"", u"", u""},
      {u"srv:1522", u"", u"srv", u"1522", u"", u""},
      {u"srv:1521:orcl", u"", u"srv", u"1521", u"orcl", u""},
      {u"srv:1521/sales", u"", u"srv", u"1521", u"", u"sales"},
      {u"srv/sales", u"", u"srv", u"", u"", u"sales"},
      {u"/sales", u"", u"", u"", u"", u"sales"},
      {u"tcp://srv:1521:SID=orcl", u"tcp", u"srv", u"1521", u"orcl", u""},
      {u"srv:1521:sn=sales", u"", u"srv", u"1521", u"", u"sales"},
      {u"srv:orcl", u"", u"srv", u"orcl", u"", u""},
      {u"fe80::1:1521:orcl", u"", u"fe80::1", u"1521", u"orcl", u""},
      {u"", u"", u"", u"", u"", u""},
  };
  for (const auto& c : cases) {
    TDirectServerInfo info;
    info.SetServerInfo(c.Text);
    EXPECT_EQ(info.Protocol(), c.Protocol) << ToUtf8(c.Text);
    EXPECT_EQ(info.Host(), c.Host) << ToUtf8(c.Text);
    EXPECT_EQ(info.Port(), c.Port) << ToUtf8(c.Text);
    EXPECT_EQ(info.SID(), c.SID) << ToUtf8(c.Text);
    EXPECT_EQ(info.ServiceName(), c.Service) << ToUtf8(c.Text);
  }
  TDirectServerInfo info;
  EXPECT_THROW(info.SetServerInfo(u"srv:1521:x=y"), Exception);
}

TEST(DirectServerInfo, ComposesWithDefaults) {
  TDirectServerInfo info;
  info.SetFullInfo(true);
  EXPECT_EQ(info.GetServerInfo(), u"TCP://localhost:1521:orcl");
  info.SetFullInfo(false);
  info.SetPort(u"1600");
  EXPECT_EQ(info.GetServerInfo(), u"localhost:1600");
  info.SetServerInfo(u"srv/sales");
  EXPECT_EQ(info.GetServerInfo(), u"srv:1521/sales");
  info.SetSID(u"both");
  EXPECT_THROW(info.GetServerInfo(), Exception);
}

TEST(OciText, VersionsAndCharsets) {
  EXPECT_EQ(OCIVersionToNumber(u" 10.2.0.1.0 "), 10201);
  EXPECT_EQ(OCIVersionToNumber(u"19.3"), 19300);
  EXPECT_EQ(OCIVersionToNumber(u"23.9.0.25"), 23909);
  EXPECT_EQ(OCIVersionToNumber(u"23.26.1.2"), 23999);
  EXPECT_EQ(OCIVersionToNumber(u"abc"), 0);
  const int max[][2] = {{873, 4}, {871, 3}, {850, 2}, {1000, 2}, {31, 1}};
  for (auto [id, length] : max) EXPECT_EQ(GetMaxCharLength(static_cast<uint16_t>(id)), length) << id;
  EXPECT_EQ(CodePageToCharsetId(65001, 8170), 871);
  EXPECT_EQ(CodePageToCharsetId(65001, 6000), 0);
  EXPECT_EQ(CodePageToCharsetId(1252, 0), 178);
  EXPECT_EQ(CodePageToCharsetId(28598, 10200), 0);
  EXPECT_EQ(OCITextToStringLen(u"abcd", 7, true), u"abc");
}

TEST(OciText, DateFormatsBecomeModels) {
  struct Restore {
    TFormatSettings Saved = FormatSettings;
    ~Restore() { FormatSettings = Saved; }
  } restore;
  FormatSettings.DateSeparator = u'.';
  FormatSettings.TimeSeparator = u':';
  FormatSettings.DecimalSeparator = u'.';
  const char16_t* dates[][2] = {{u"dd/MM/yyyy", u"DD.MM.YYYY"},
                                {u"d/M/yy", u"fmDDfm.fmMMfm.YY"},
                                {u"dddd, d MMMM yyyy", u"fmDAYfm, fmDDfm MONTH YYYY"},
                                {u"yyyy'y' 'rest", u"YYYY\"y\" \"rest\""}};
  for (auto [format, model] : dates) {
    FormatSettings.ShortDateFormat = format;
    EXPECT_EQ(GetOraDateFormat(), model);
  }
  const struct {
    const char16_t* Format;
    int Precision;
    const char16_t* Model;
  } times[] = {{u"h:mm:ss tt", 6, u"fmHH12fm:MI:SS.FF AM"},
               {u"HH:mm:ss", 0, u"HH24:MI:SS"},
               {u"HH:mm:ss.zzz", 6, u"HH24:MI:SS.FF"},
               {u"hh:n:s AM/PM", 0, u"HH12:fmMIfm:fmSSfm AM"}};
  for (const auto& c : times) {
    FormatSettings.LongTimeFormat = c.Format;
    EXPECT_EQ(GetOraTimeFormat(static_cast<uint8_t>(c.Precision)), c.Model);
  }
}

}  // namespace
}  // namespace tervak
