#include "tervak/oracle/change_notification.h"
#include "tervak/oracle/oci_alerter.h"

#include "oracle_fixture.h"

namespace tervak {
namespace {

class OraAlerter : public TOracleTest {
 protected:
  void SetUp() override {
    TOracleTest::SetUp();
    Alerter->SetConnection(Connection.get());
    Alerter->EventNames = {u"stock", u"it's"};
    Alerter->OnEvent = [this](const String& name, const String& message) {
      Heard += ToUtf8(name) + ":" + ToUtf8(message) + " ";
    };
    Alerter->OnError = [this](const Exception* error) {
      Heard += error ? ToUtf8(error->Message()) : "ended";
    };
  }
  // Handles events until all of this was heard.
  bool Hears(const std::string& expected) {
    Heard.clear();
    for (int i = 0; i < 100 && Heard != expected; ++i) {
      WaitMainQueue(50);
      ProcessMainQueue();
    }
    EXPECT_EQ(Heard, expected);
    return Heard == expected;
  }

  std::string Heard;
  Own<TCRAlerter> Alerter = TOCIAlerter::Class.Make();
};

TEST_F(OraAlerter, HearsAlertsOfOthersAndItsOwn) {
  Alerter->Start();
  EXPECT_TRUE(Alerter->GetActive());
  Alerter->SendEvent(u"stock", u"10 €");
  Hears("STOCK:10 € ");
  Server->Execute("begin dbms_alert.signal('it''s', 'low'); end;");
  Hears("IT'S:low ");

  Alerter->SetProp(prAlertSelfEvents, false);
  Alerter->SendEvent(u"stock", u"x");
  Server->Execute("begin dbms_alert.signal('it''s', 'after'); end;");
  Hears("IT'S:after ");

  Alerter->Stop();  // breaks the wait off
  Alerter->SetProp(prAlertSelfEvents, true);
  Alerter->Start();
  Alerter->SendEvent(u"stock", u"again");
  Hears("STOCK:again ");
}

// Of several own alerts none comes back; one that was undone takes no alert of others with it.
TEST_F(OraAlerter, OwnEventsStayAway) {
  Alerter->SetProp(prAlertSelfEvents, false);
  Alerter->Start();
  Alerter->SendEvent(u"stock", u"1");
  Alerter->SendEvent(u"it's", u"2");
  Server->Execute("begin dbms_alert.signal('stock', '2'); end;");
  Hears("STOCK:2 ");

  Alerter->SetProp(prAutoCommit, false);
  Alerter->SendEvent(u"stock", u"3");
  Connection->GetInternalTransaction().Rollback();
  Server->Execute("begin dbms_alert.signal('stock', '3'); end;");
  Hears("STOCK:3 ");
}

TEST_F(OraAlerter, HearsTheItemsOfAPipe) {
  Alerter->SetProp(prAlertEventType, int{etPipe});
  Alerter->Start();
  Alerter->SendEvent(u"", u"text");
  Hears("stock:text ");
  Server->Execute(
      "declare s number; begin dbms_pipe.pack_message(12345678901234567890); dbms_pipe.pack_message('b'); s "
      ":= "
      "dbms_pipe.send_message('stock'); end;");
  Hears("stock:12345678901234567890 stock:b ");

  auto& pipe = static_cast<TOCIAlerter&>(*Alerter);
  for (const Variant& item :
       {Variant(u"x"), Variant(int64_t{9007199254740993}), Variant::Null(), Variant(1.5)})
    pipe.PackMessage(item);
  pipe.SendPipeMessage();
  Hears("stock:x stock:9007199254740993 stock:1.5 ");
}

TEST_F(OraAlerter, EndsByItself) {
  Alerter->SetProp(prAlertTimeOut, 0);
  int asked = 0;
  static_cast<TOCIAlerter&>(*Alerter).OnTimeOut = [&](bool& again) { again = ++asked < 3; };
  Alerter->Start();
  Hears("ended");
  EXPECT_EQ(asked, 3);
  EXPECT_FALSE(Alerter->GetActive());

  Alerter->SetProp(prAlertTimeOut, -1);
  Alerter->Start();
  Server->DropSessions();
  for (Heard.clear(); Heard.empty() && WaitMainQueue(5000);) ProcessMainQueue();
  EXPECT_NE(Heard, "");
  EXPECT_NE(Heard, "ended");
  EXPECT_FALSE(Alerter->GetActive());
}

// A handler may end the alerter that calls it.
TEST_F(OraAlerter, MayEndInItsHandler) {
  Alerter->OnEvent = [this](const String&, const String&) {
    Alerter.reset();
    Heard = "gone";
  };
  Alerter->Start();
  Alerter->SendEvent(u"stock", u"");
  Hears("gone");
}

TEST_F(OraAlerter, ChangesOfRowsAreNotToldInDirectMode) {
  if (ClientHome()) GTEST_SKIP();
  auto command = NewCommand(u"select * from dual");
  TOCIChangeNotification notification;
  command->ChangeNotification = &notification;
  try {
    command->Prepare();
    FAIL();
  } catch (const Exception& error) {
    EXPECT_EQ(error.Message(), u"Change notification is not supported in Direct mode");
  }
}

}  // namespace
}  // namespace tervak
