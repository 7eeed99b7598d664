// Types, objects, collections and XMLTYPE with a server.
#include "tervak/oranet/object_calls.h"
#include "oci_client.h"
#include "server/server.h"
#include "tervak/oranet/net_object.h"
#include "tervak/oranet/net_time.h"
#include "tervak/oranet/object_image.h"

namespace tervak {
namespace {

class TObjectCalls : public testing::Test {
 protected:
  void SetUp() override {
    Client.Logon(Server.Address());
    for (const char* sql :
         {"create type place_t as object (street varchar2(30 char), code nvarchar2(10))",
          "create type words_t as varray(3) of varchar2(20)",
          "create type person_t as object (id number(6), name varchar2(40), born date, home place_t, "
          "words words_t, height binary_double, seen timestamp with time zone, photo raw(8), cv clob)",
          "create type people_t as table of person_t",
          "create table people (id number(6), who person_t, friends people_t, doc xmltype)"})
      TOciStatement(Client, sql).Execute();
  }
  void TearDown() override { Client.Logoff(); }

  TNetSession& Session() { return dynamic_cast<TNetSession&>(*ObjectOf(Client.SvcCtx)); }
  std::unique_ptr<TNetObject> Make(AnsiView schema, AnsiView name) {
    const auto type = Session().GetTypeDescriptor(FromUtf8(schema), FromUtf8(name));
    if (!type) throw TNetError(4043, u"ORA-04043: object does not exist");
    return type->CreateInstance();
  }
  // An object as text: null is "-", everything else as its kind reads.
  static std::string Show(TNetObject& object) {
    if (object.IsNull()) return "-";
    std::string text;
    for (int i = 0; TNetSlot* slot = object.SlotAt(i); ++i) {
      if (i) text += ',';
      if (auto* inner = slot->As<TNetObject>())
        text += Show(*inner);
      else if (slot->IsNull())
        text += '-';
      else if (auto* string = slot->As<TNetString>())
        text += ToUtf8(string->GetText());
      else if (auto* time = slot->As<TNetDateTime>())
        text += ToUtf8(time->Value.ToString(u"YYYY-MM-DD HH24:MI TZH:TZM", 0));
      else if (auto* lob = slot->As<TNetLobLocator>())
        text += lob->IsInit() ? "lob" : "";
      else if (object.Type()->Attributes[object.Type()->IsCollection() ? 0 : i]->TypeCode ==
               OCI_TYPECODE_DATE)
        text += std::to_string(slot->Get<std::array<uint8_t, 7>>()[3]);
      else if (object.Type()->Attributes[object.Type()->IsCollection() ? 0 : i]->TypeCode ==
               OCI_TYPECODE_BDOUBLE)
        text += ToUtf8(FloatToStr(slot->Get<double>(), 15));
      else
        text += ToUtf8(TOCINumber::ToString(slot->Get<TOCINumberValue>().Bytes()));
    }
    return "(" + text + ")";
  }

  StandInServer Server;
  TOciClient Client;
};

TEST_F(TObjectCalls, ObjectsComeGoAndComeBack) {
  const char* const ann =
      "person_t(7, 'Ann €', date '1990-05-17', place_t('Elm Street', 'Ω1'), words_t('a', null, 'ccc'), "
      "1.75d, "
      "timestamp '2024-02-29 13:45:00 +05:30', hextoraw('414243'), 'long text')";
  TOciStatement(Client, "insert into people values (1, " + std::string(ann) + ", people_t(" + ann +
                            ", null, person_t(8, null, null, null, null, null, null, null, null)), null)")
      .Execute();
  TOciStatement(Client, "insert into people (id, who) values (2, null)").Execute();
  const std::string expected = "(7,Ann €,17,(Elm Street,Ω1),(a,-,ccc),1.75,2024-02-29 13:45 +05:30,ABC,lob)";
  const std::string friends = "(" + expected + ",-,(8,-,-,-,-,-,-,-,-))";

  const auto who = Make("SCOTT", "PERSON_T"), all = Make("SCOTT", "PEOPLE_T");
  TCells<OCIHandle> whoCell{HandleOf(who.get())}, allCell{HandleOf(all.get())};
  int16_t nulls[2] = {};
  const auto select = [&](int id) {
    TOciStatement query(Client, "select who, friends from people where id = " + std::to_string(id));
    query.Define(1, whoCell, otNamedObject, &nulls[0]);
    query.Define(2, allCell, otNamedObject, &nulls[1]);
    query.Query();
    query.Fetch(1);
    EXPECT_EQ(query.Rows(), 1u);
    return Show(*who) + Show(*all);
  };
  EXPECT_EQ(select(1), expected + friends);

  TOciStatement insert(Client, "insert into people (id, who, friends) values (3, :who, :friends)");
  insert.Bind("who", whoCell, otNamedObject);
  insert.Bind("friends", allCell, otNamedObject);
  insert.Execute();
  EXPECT_EQ(select(2), "--");
  EXPECT_EQ(nulls[0], -1);
  EXPECT_EQ(select(3), expected + friends);
  EXPECT_EQ(TOciStatement(Client).All("select p.who.home.street, p.who.name from people p where id = 3"),
            "Elm Street|Ann €");

  // An empty collection is not null.
  dynamic_cast<TNetCollection&>(*all).Trim(3);
  insert.Execute();
  EXPECT_EQ(select(3), expected + friends);
  EXPECT_EQ(TOciStatement(Client).All("select count(*) from people where id = 3 and friends is not null"),
            "2");
}

TEST_F(TObjectCalls, XmlInTheRowAndInALob) {
  const auto value = Make("SYS", "XMLTYPE");
  TCells<OCIHandle> cell{HandleOf(value.get())};
  for (const size_t length : {10, 20000}) {
    const std::string text = "<a>€" + std::string(length, 'x') + "</a>";
    const auto made = MakeXml(Session(), FromUtf8(text));
    TCells<OCIHandle> madeCell{HandleOf(made.get())};
    TOciStatement insert(Client,
                         "insert into people (id, doc) values (" + std::to_string(length) + ", :doc)");
    insert.Bind("doc", madeCell, otNamedObject);
    insert.Execute();

    TOciStatement query(Client, "select doc from people where id = " + std::to_string(length));
    int16_t isNull = 0;
    query.Define(1, cell, otNamedObject, &isNull);
    query.Query();
    query.Fetch(1);
    EXPECT_EQ(ToUtf8(dynamic_cast<TNetOpaqueInstance&>(*value).GetXmlText()), text);
  }
  EXPECT_THROW(MakeXml(Session(), StringView(u"no xml")), TNetError);
}

TEST_F(TObjectCalls, CollectionsGrowUpToTheirLimit) {
  const auto words = Make("SCOTT", "WORDS_T");
  auto& collection = dynamic_cast<TNetCollection&>(*words);
  for (const char16_t* word : {u"word", u"", u"word"}) {
    TNetSlot* const slot = collection.AppendElement();
    ASSERT_NE(slot, nullptr);
    slot->As<TNetString>()->SetText(word);
    slot->SetNull(!*word);
  }
  EXPECT_EQ(collection.AppendElement(), nullptr);
  words->Indicator = 0;
  EXPECT_EQ(Show(*words), "(word,-,word)");
}

// A type that was made anew is read anew, and a value of the old one is refused.
TEST_F(TObjectCalls, ChangedTypesAreDescribedAgain) {
  TOciStatement(Client, "create type t1 as object (a number)").Execute();
  const auto before = Make("SCOTT", "T1");
  TOciStatement(Client, "create or replace type t1 as object (a number, b varchar2(5))").Execute();
  const auto after = Make("SCOTT", "T1");
  EXPECT_EQ(before->Type()->Attributes.size(), 1u);
  EXPECT_EQ(after->Type()->Attributes.size(), 2u);
  EXPECT_THROW(after->Assign(*before), TNetError);
  EXPECT_THROW(Make("SCOTT", "NO_SUCH_TYPE"), std::exception);
  TOciStatement(Client, "drop type t1").Execute();
  after->Indicator = 0;
  TCells<OCIHandle> cell{HandleOf(after.get())};
  TOciStatement insert(Client, "insert into people (who) values (:who)");
  insert.Bind("who", cell, otNamedObject);
  try {
    insert.Execute();
    ADD_FAILURE() << "a value of a dropped type was taken";
  } catch (const TOciError& e) {
    EXPECT_EQ(e.Code, 22303) << e.what();
  }
  EXPECT_EQ(TOciStatement(Client).All("select count(*) from people"), "0");
}

// Whatever a server sends: an error, or a value.
TEST_F(TObjectCalls, BrokenImagesAreErrors) {
  const auto who = Make("SCOTT", "PERSON_T"), all = Make("SCOTT", "PEOPLE_T");
  who->Indicator = all->Indicator = 0;
  who->SlotAt(0)->Put(TOCINumber::FromInt(7));
  who->SlotAt(3)->SetNull(false);
  for (int i = 0; i < 2; ++i)
    dynamic_cast<TNetCollection&>(*all).AppendElement()->Assign(static_cast<TNetHandle*>(who.get()), false);
  const Bytes image = WriteObjectImage(*all);
  const auto read = [&](std::span<const uint8_t> bytes) {
    try {
      ReadObjectImage(*all, bytes, nullptr);
      return true;
    } catch (const Exception&) {
      return false;
    }
  };
  for (size_t length = 1; length < image.size(); ++length)
    EXPECT_FALSE(read(std::span(image).first(length))) << length;
  for (size_t at = 0; at < image.size(); ++at)
    for (const int change : {1, 0x7F, 0x80, 0xFF}) {
      Bytes changed = image;
      changed[at] = static_cast<uint8_t>(changed[at] ^ change);
      read(changed);
    }
  EXPECT_TRUE(read(image));
}

}  // namespace
}  // namespace tervak
