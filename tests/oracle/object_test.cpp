// Objects, collections and XMLTYPE in fields, parameters and memory.
#include "tervak/oracle/ora_object.h"

#include "oracle_fixture.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_time.h"

namespace tervak {
namespace {

class OraObjects : public TOracleTest {
 protected:
  void SetUp() override {
    if (ClientHome()) GTEST_SKIP() << "Object types need Direct mode";
    TOracleTest::SetUp();
    for (const char16_t* sql :
         {u"create type place_t as object (street varchar2(30), code char(5))",
          u"create type line_t as object (product varchar2(20), quantity number(4))",
          u"create type lines_t as varray(4) of line_t",
          u"create type order_t as object (id number(9), total number(12,2), placed date, home place_t, "
          u"lines lines_t, seen timestamp(3), note clob, mark raw(4))",
          u"create type numbers_t as table of number",
          u"create table orders (id number(9), body order_t, numbers numbers_t, doc xmltype)",
          u"insert into orders values (1, order_t(7, 12.5, date '2024-02-29', place_t('Elm Street', 'A1'), "
          u"lines_t(line_t('Größe', 3), null), timestamp '2024-02-29 13:45:59.125', 'a note', "
          u"hextoraw('0AFF')), numbers_t(1, 2.5, null), xmltype('<a>€</a>'))",
          u"insert into orders (id) values (2)"})
      Run(sql);
  }
  void TearDown() override {
    if (IsSkipped()) return;
    for (const char16_t* sql : {u"drop table orders", u"drop type order_t", u"drop type lines_t",
                                u"drop type line_t", u"drop type place_t", u"drop type numbers_t"})
      Run(sql);
  }

  Own<TCRRecordSet> Query(const String& sql) {
    Own<TCRRecordSet> data = TOCIRecordSetClass::Get().Make();
    data->SetConnection(Connection.get());
    data->SetCommandSQL(sql);
    data->Open();
    return data;
  }
  template <class T = TOraObject>
  Ref<T> Make(const String& type) {
    auto object = NewShared<T>(Connection->SvcCtx());
    object->AllocObject(type);
    return object;
  }
  void Insert(int id, TDataTypeCode dataType, const char16_t* column, TSharedObject* value) {
    auto command = NewCommand(u"insert into orders (id, " + String(column) + u") values (:id, :value)");
    command->Params[0].SetValue(id);
    command->Params[1].SetDataType(dataType);
    command->Params[1].SetObject(value);
    command->Execute();
  }
};

TEST_F(OraObjects, FieldsShowTheAttributesOfTheirObjects) {
  for (const bool unicode : {false, true}) {
    Connection->SetProp(prUseUnicode, unicode);
    ObjectTypes().ClearTypes(*Connection->SvcCtx());
    Connection->SetProp(prDisconnectMode, unicode);
    Connection->Disconnect();
    Connection->Connect();
    const auto data = Query(u"select * from orders order by id");
    EXPECT_EQ(data->FieldByName(u"BODY")->ReadOnly, unicode);  // it may outlive the session
    RecBufHolder record(*data);
    data->GetNextRecord(record);
    const auto read = [&](const char16_t* name) {
      const Variant value = data->GetFieldAsVariant(data->FieldByName(name), record);
      return value.IsNull() ? std::string("-") : ToUtf8(value.ToString());
    };
    const struct {
      const char16_t* Name;
      const char* Value;
    } cases[] = {{u"BODY.ID", "7"},
                 {u"BODY.TOTAL", "12.5"},
                 {u"BODY.PLACED", "2024-02-29"},
                 {u"BODY.HOME.STREET", "Elm Street"},
                 {u"BODY.LINES[0].PRODUCT", "Größe"},
                 {u"BODY.LINES[0].QUANTITY", "3"},
                 {u"BODY.LINES[1].QUANTITY", "-"},
                 {u"BODY.LINES[3].PRODUCT", "-"},
                 {u"BODY.SEEN", "2024-02-29 13:45:59"},
                 {u"BODY.NOTE", "a note"},
                 {u"BODY.MARK", "0AFF"},
                 {u"DOC", "<a>€</a>"}};
    for (const auto& c : cases) EXPECT_EQ(read(c.Name), c.Value) << ToUtf8(c.Name);
    data->GetNextRecord(record);
    for (const auto& c : cases) EXPECT_EQ(read(c.Name), "-") << ToUtf8(c.Name);
    EXPECT_EQ(read(u"BODY"), "-");
    EXPECT_EQ(read(u"NUMBERS"), "-");
  }
  Connection->SetProp(prUseUnicode, false);
}

TEST_F(OraObjects, ChangedObjectsGoBackToTheServer) {
  Ref<TOraObject> order;
  {
    const auto data = Query(u"select body from orders where id = 1");
    RecBufHolder record(*data);
    data->GetNextRecord(record);
    order = Ref(data->GetFieldAsVariant(data->FieldByName(u"BODY"), record).ObjectAs<TOraObject>());
    // A field of an attribute writes into the object.
    data->PutFieldAsVariant(data->FieldByName(u"BODY.TOTAL"), record, 99.25);
    data->PutFieldAsVariant(data->FieldByName(u"BODY.PLACED"), record, Variant::Date(EncodeDate(2025, 1, 2)));
    data->PutFieldAsVariant(data->FieldByName(u"BODY.MARK"), record, Variant::Null());
  }
  EXPECT_THROW(order->ReadObject<TOraLob>(u"total"), EConvertError);  // which changes nothing
  order->WriteString(u"home.street", u"Oak Street");
  order->WriteInteger(u"lines[2].quantity", 12);
  order->ReadObject<TOraLob>(u"note").SetAsWideString(u"another note €");
  order->ReadObject<TOraTimeStamp>(u"seen").SetAsDateTime(EncodeDate(2025, 3, 4));
  Insert(3, dtObject, u"body", order.Get());

  const auto back = Query(u"select body from orders where id = 3");
  RecBufHolder record(*back);
  back->GetNextRecord(record);
  const Variant value = back->GetFieldAsVariant(back->FieldByName(u"BODY"), record);
  auto& read = *value.ObjectAs<TOraObject>();
  EXPECT_EQ(read.ReadFloat(u"total"), 99.25);
  EXPECT_EQ(read.ReadDateTime(u"placed"), EncodeDate(2025, 1, 2));
  EXPECT_TRUE(read.GetAttrIsNull(u"mark"));
  EXPECT_EQ(read.ReadString(u"home.street"), u"Oak Street");
  EXPECT_EQ(read.ReadString(u"home.code"), u"A1");
  read.TrimFixedChar = false;
  EXPECT_EQ(read.ReadObject<TOraArray>(u"lines").GetSize(), 3);
  EXPECT_TRUE(read.GetAttrIsNull(u"lines[1]"));
  EXPECT_EQ(read.ReadInteger(u"lines[2].quantity"), 12);
  EXPECT_TRUE(read.GetAttrIsNull(u"lines[2].product"));
  EXPECT_EQ(read.ReadObject<TOraLob>(u"note").GetAsWideString(), u"another note €");
  EXPECT_EQ(read.ReadObject<TOraTimeStamp>(u"seen").GetAsDateTime(), EncodeDate(2025, 3, 4));

  EXPECT_THROW(read.ReadFloat(u"home.street"), EConvertError);
  EXPECT_THROW(read.ReadObject<TOraArray>(u"home"), EConvertError);
  EXPECT_THROW(read.ReadString(u"home.town"), Exception);
}

TEST_F(OraObjects, NullsOfObjectsAndWhatLiesInThem) {
  auto order = Make(u"order_t");
  EXPECT_TRUE(order->GetIsNull());
  EXPECT_TRUE(order->GetAttrIsNull(u"home.street"));
  EXPECT_EQ(order->ReadObject<TOraArray>(u"lines").GetSize(), 0);
  EXPECT_TRUE(order->GetIsNull());  // reading changes nothing
  const Ref<TOraObject> home(&order->ReadObject<TOraObject>(u"home"));
  home->WriteString(u"street", u"Elm Street");
  EXPECT_FALSE(order->GetIsNull());
  EXPECT_EQ(order->ReadString(u"home.street"), u"Elm Street");

  auto copy = Make(u"order_t");
  copy->Assign(*order);
  order->SetIsNull(true);
  EXPECT_TRUE(home->GetIsNull());  // it has left its object
  EXPECT_EQ(copy->ReadString(u"home.street"), u"Elm Street");
  order = nullptr;
  EXPECT_TRUE(home->GetIsNull());
  EXPECT_THROW(Make(u"no_such_type"), EOraError);
  EXPECT_THROW(NewShared<TOraObject>()->AllocObject(), Exception);
}

// The objects of attributes can be written to before what holds them is there.
TEST_F(OraObjects, ValuesOfAttributesBringTheirHoldersAlong) {
  Run(u"create type visit_t as object (seen timestamp(3), note clob, page xmltype)");
  Run(u"create type visits_t as table of visit_t");
  Run(u"create type guest_t as object (name varchar2(10), last visit_t, visits visits_t)");
  Run(u"create table guests (guest guest_t)");
  Run(u"insert into guests values (guest_t('A', null, null))");
  const auto guest = [&] {
    const auto data = Query(u"select guest from guests");
    RecBufHolder record(*data);
    data->GetNextRecord(record);
    return Ref(data->GetFieldAsVariant(data->Fields()[0], record).ObjectAs<TOraObject>());
  };
  for (const Ref<TOraObject>& written : {guest(), Make(u"guest_t")}) {
    EXPECT_EQ(written->ReadObject<TOraLob>(u"last.note").GetAsWideString(), u"");
    EXPECT_TRUE(written->GetAttrIsNull(u"last"));
    written->ReadObject<TOraTimeStamp>(u"last.seen").SetAsDateTime(EncodeDate(2024, 2, 29));
    written->ReadObject<TOraXML>(u"visits[1].page").SetAsString(u"<a/>");
    EXPECT_FALSE(written->GetAttrIsNull(u"last"));
    auto update = NewCommand(u"update guests set guest = :guest");
    update->Params[0].SetDataType(dtObject);
    update->Params[0].SetObject(written.Get());
    update->Execute();
    const Ref<TOraObject> read = guest();
    EXPECT_EQ(read->ReadObject<TOraTimeStamp>(u"last.seen").GetAsDateTime(), EncodeDate(2024, 2, 29));
    EXPECT_EQ(read->ReadObject<TOraXML>(u"visits[1].page").GetAsString(), u"<a/>");
    EXPECT_TRUE(read->GetAttrIsNull(u"visits[0]"));
    EXPECT_TRUE(read->GetAttrIsNull(u"last.note"));
    Run(u"update guests set guest = guest_t('A', null, null)");
  }
  for (const char16_t* sql :
       {u"drop table guests", u"drop type guest_t", u"drop type visits_t", u"drop type visit_t"})
    Run(sql);
}

TEST_F(OraObjects, CollectionsGrowShrinkAndTravel) {
  const auto lines = Make<TOraArray>(u"lines_t");
  EXPECT_EQ(lines->GetMaxSize(), 4);
  EXPECT_EQ(lines->ItemType(), dtObject);
  EXPECT_EQ(lines->AppendItem(), 0);
  lines->WriteString(u"[2].product", u"x");
  EXPECT_EQ(lines->GetSize(), 3);
  lines->SetSize(4);
  EXPECT_EQ(lines->ReadString(u"[2].product"), u"x");
  EXPECT_THROW(lines->AppendItem(), EOraError);
  lines->SetSize(0);
  EXPECT_EQ(lines->GetSize(), 0);
  EXPECT_FALSE(lines->GetIsNull());

  const auto numbers = Make<TOraNestTable>(u"scott.\"NUMBERS_T\"");
  for (int i = 0; i < 300; ++i) numbers->WriteInteger(u"[" + IntToStr(i) + u"]", i * i);
  Insert(4, dtTable, u"numbers", numbers.Get());
  const auto data = Query(u"select numbers from orders where id in (1, 4) order by id desc");
  RecBufHolder record(*data);
  data->GetNextRecord(record);
  const Variant value = data->GetFieldAsVariant(data->Fields()[0], record);
  auto& read = *value.ObjectAs<TOraNestTable>();
  EXPECT_EQ(read.GetSize(), 300);
  EXPECT_EQ(read.ReadInteger(u"[299]"), 299 * 299);
  EXPECT_THROW(Make<TOraNestTable>(u"lines_t"), Exception);
}

TEST_F(OraObjects, XmlAsParameterAndField) {
  String big = u"<list>";
  for (int i = 0; i < 3000; ++i) big += u"<i>€" + IntToStr(i) + u"</i>";
  big += u"</list>";
  for (const bool unicode : {false, true}) {
    Connection->SetProp(prUseUnicode, unicode);
    for (const String& text : {String(u"<a b=\"1\"/>"), big}) {
      auto command = NewCommand(u"update orders set doc = :doc where id = 2");
      command->Params[0].SetDataType(dtXML);
      command->Params[0].SetValue(text);
      command->Execute();
      const auto data = Query(u"select doc from orders where id = 2");
      RecBufHolder record(*data);
      data->GetNextRecord(record);
      EXPECT_EQ(data->GetFieldAsVariant(data->Fields()[0], record).ToString(), text);
    }
  }
  Connection->SetProp(prUseUnicode, false);
  auto command = NewCommand(u"begin :doc := xmltype('<out/>'); end;");
  command->Params[0].SetDataType(dtXML);
  command->Params[0].SetParamType(pdOutput);
  command->Execute();
  EXPECT_EQ(command->Params[0].GetValue().ToString(), u"<out/>");

  TOraXML& xml = static_cast<TOraXML&>(*command->Params[0].GetObject());
  xml.SetIsNull(false);
  EXPECT_FALSE(xml.GetIsNull());
  command->Params[0].SetNull(true);
  EXPECT_TRUE(xml.GetIsNull());
  auto wrong = NewCommand(u"update orders set doc = :doc");
  wrong->Params[0].SetDataType(dtXML);
  wrong->Params[0].SetValue(u"no xml");
  EXPECT_THROW(wrong->Execute(), EOraError);
}

TEST_F(OraObjects, AnyDataHoldsValuesOfEveryType) {
  Run(u"create table anything (id number(4), v sys.anydata)");
  const auto insert = [&](int id, const Variant& value) {
    auto command = NewCommand(u"insert into anything values (:id, :v)");
    command->Params[0].SetValue(id);
    command->Params[1].SetDataType(dtAnyData);
    command->Params[1].SetValue(value);
    command->Execute();
  };
  insert(1, u"text €");
  insert(2, 5000000000);
  insert(3, 2.5);
  insert(4, Variant::Date(EncodeDate(2024, 2, 29)));
  insert(5, TSQLTimeStamp{2024, 2, 29, 13, 45, 59, 123});
  insert(6, Variant::Null());
  insert(8, StrToBcd(u"0.12345678901234567890123456789012345678"));
  insert(9, TSQLTimeStampOffset{2024, 2, 29, 13, 45, 59, 0, 5, 30});
  Run(u"insert into anything values (7, sys.anydata.convertobject(place_t('Elm Street', 'A1')))");

  const auto data = Query(u"select v from anything order by id");
  RecBufHolder record(*data);
  const auto next = [&]() -> TOraAnyData& {
    data->GetNextRecord(record);
    return static_cast<TOraAnyData&>(*data->GetFieldObject(data->Fields()[0], record));
  };
  EXPECT_EQ(next().GetAsVariant().ToString(), u"text €");
  EXPECT_EQ(next().GetAsLargeInt(), 5000000000);
  EXPECT_EQ(next().GetAsFloat(), 2.5);
  EXPECT_EQ(next().GetAsDateTime(), EncodeDate(2024, 2, 29));
  EXPECT_EQ(next().GetAsObject<TOraTimeStamp>().GetAsSQLTimeStamp().Fractions, 123u);
  TOraAnyData& null = next();
  EXPECT_TRUE(null.GetIsNull());
  EXPECT_EQ(null.GetValueType(), 0);
  TOraAnyData& object = next();
  EXPECT_EQ(object.GetValueType(), dtObject);
  EXPECT_EQ(object.GetAsObject<TOraObject>().ReadString(u"street"), u"Elm Street");
  EXPECT_THROW(object.GetAsFloat(), EConvertError);
  object.SetIsNull(true);
  EXPECT_TRUE(object.GetIsNull());
  EXPECT_EQ(next().GetAsString(), u"0.12345678901234567890123456789012345678");
  EXPECT_EQ(Variant(next().GetAsObject<TOraTimeStamp>().GetAsSQLTimeStampOffset()).ToString(),
            u"2024-02-29 13:45:59 +05:30");
  Run(u"drop table anything");
}

TEST_F(OraObjects, AnyDataKeepsWhatWasSet) {
  Made<TOraAnyData> any(Connection->SvcCtx());
  EXPECT_TRUE(any.GetIsNull());
  const Variant values[] = {5, int64_t{9007199254740993}, 2.5, u"12345678901234567890123456789012345678"};
  for (const Variant& value : values) {
    value.Type() == varInteger ? any.SetAsInteger(value.ToInt32()) : any.SetAsVariant(value);
    EXPECT_EQ(any.GetAsVariant(), value);
    EXPECT_EQ(any.GetAsVariant().Type(), value.Type());
  }
  // A number that no double holds comes from the server as its text.
  auto command =
      NewCommand(u"begin :v := sys.anydata.convertnumber(12345678901234567890123456789012345678); end;");
  command->Params[0].SetDataType(dtAnyData);
  command->Params[0].SetParamType(pdOutput);
  command->Execute();
  EXPECT_EQ(command->Params[0].GetValue(), Variant(u"12345678901234567890123456789012345678"));

  any.SetValueType(dtObject);
  any.GetAsObject<TOraObject>().AllocObject(u"place_t");
  any.GetAsObject<TOraObject>().WriteString(u"street", u"Elm Street");
  any.BeforeBind();
  EXPECT_EQ(any.GetValueType(), dtObject);
  EXPECT_EQ(any.GetAsObject<TOraObject>().ReadString(u"street"), u"Elm Street");
}

TEST_F(OraObjects, NumbersOfAttributesKeepEveryDigit) {
  const auto numbers = Make<TOraNestTable>(u"numbers_t");
  const String digits = u"12345678901234567890123456789012345678";
  numbers->WriteString(u"[0]", digits);
  EXPECT_EQ(numbers->ReadString(u"[0]"), digits);
  EXPECT_THROW(numbers->ReadLargeInt(u"[0]"), ERangeError);
  numbers->WriteLargeInt(u"[0]", 5000000000);
  EXPECT_EQ(numbers->ReadLargeInt(u"[0]"), 5000000000);
  EXPECT_THROW(numbers->ReadInteger(u"[0]"), ERangeError);
}

TEST_F(OraObjects, WrongUseIsAnError) {
  const auto numbers = Make<TOraNestTable>(u"numbers_t");
  const auto order = Make(u"order_t");
  EXPECT_THROW(numbers->SetSize(-1), EOraError);
  EXPECT_THROW(numbers->WriteFloat(u"[-1]", 1), Exception);
  EXPECT_EQ(numbers->GetSize(), 0);
  order->SetIsNull(false);
  EXPECT_THROW(numbers->Assign(*order), Exception);
  EXPECT_THROW(order->WriteString(u"mark", u"xyz1"), EConvertError);
  EXPECT_THROW(order->WriteString(u"mark", u"ABC"), EConvertError);
  EXPECT_TRUE(order->GetAttrIsNull(u"mark"));

  Made<TOraRef> ref(Connection->SvcCtx());
  EXPECT_THROW(ref.AllocObject(), Exception);
  EXPECT_THROW(ref.Pin(), Exception);
  ref.SetIsNull(false);
  EXPECT_TRUE(ref.GetIsNull());
  EXPECT_EQ(ref.GetAsHex(), u"");
}

TEST_F(OraObjects, LobsOutliveTheValueThatTheyWereWrittenTo) {
  Run(u"create type page_t as object (no number(4), words clob)");
  Run(u"create type pages_t as table of page_t");
  Run(u"create type book_t as object (pages pages_t, extra sys.anydata)");
  Run(u"create table books (book book_t)");
  auto insert = NewCommand(u"insert into books values (:book)");
  insert->Params[0].SetDataType(dtObject);
  const auto store = [&](TOraObject& book) {
    insert->Params[0].SetObject(&book);
    insert->Execute();
  };
  const auto copy = NewShared<TOraObject>(Connection->SvcCtx());
  {
    const auto book = Make(u"book_t");
    for (int i = 0; i < 3; ++i) {
      book->WriteInteger(Format(u"pages[%d].no", i), i);
      book->ReadObject<TOraLob>(Format(u"pages[%d].words", i)).SetAsWideString(u"page " + IntToStr(i));
    }
    book->ReadObject<TOraAnyData>(u"extra").SetAsString(u"more");
    store(*book);
    book->ReadObject<TOraArray>(u"pages").SetSize(2);
    store(*book);
    copy->Assign(*book);
  }
  store(*copy);
  auto data = Query(u"select book from books");
  RecBufHolder record(*data);
  for (const int pages : {3, 2, 2}) {
    data->GetNextRecord(record);
    const Ref<TOraObject> book(data->GetFieldAsVariant(data->Fields()[0], record).ObjectAs<TOraObject>());
    EXPECT_EQ(book->ReadObject<TOraArray>(u"pages").GetSize(), pages);
    for (int i = 0; i < pages; ++i)
      EXPECT_EQ(book->ReadObject<TOraLob>(Format(u"pages[%d].words", i)).GetAsWideString(),
                u"page " + IntToStr(i));
    EXPECT_EQ(book->ReadObject<TOraAnyData>(u"extra").GetAsString(), u"more");
  }
  data->Close();
  for (const char16_t* sql :
       {u"drop table books", u"drop type book_t", u"drop type pages_t", u"drop type page_t"})
    Run(sql);
}

TEST_F(OraObjects, ALossThatAValueFindsIsToldOnce) {
  const auto doc = NewShared<TOraXML>(Connection->SvcCtx());
  const auto note = Make(u"order_t");
  for (const auto& [type, value] :
       {std::pair<TDataTypeCode, TSharedObject*>{dtXML, doc.Get()}, {dtObject, note.Get()}}) {
    auto insert = NewCommand(type == dtXML ? u"insert into orders (doc) values (:v)"
                                           : u"insert into orders (body) values (:v)");
    insert->Params[0].SetDataType(type);
    insert->Params[0].SetParamType(pdInput);
    insert->Params[0].SetObject(value);
    doc->SetAsString(u"<a/>");
    note->ReadObject<TOraLob>(u"note").SetAsWideString(u"text");
    insert->Prepare();
    int told = 0;
    Connection->OnError = [&](EDAError& error, bool&, bool&, bool&, int, TConnLostCause&) {
      told += error.IsFatalError();
    };
    Server->DropSessions();
    EXPECT_THROW(insert->Execute(), EOraError);
    EXPECT_EQ(told, 1);
    Connection->OnError = nullptr;
    Connection->Disconnect();
    Connection->Connect();
  }
}

TEST_F(OraObjects, TemporaryLobsStayInTheirSession) {
  Run(u"create table notes (body order_t, doc xmltype, extra sys.anydata, text clob)");
  const String text = String(5000, u'x');
  const auto body = Make(u"order_t");
  body->ReadObject<TOraLob>(u"note").SetAsWideString(text);
  const auto doc = NewShared<TOraXML>(Connection->SvcCtx());
  doc->SetAsString(u"<a>" + text + u"</a>");
  const auto extra = NewShared<TOraAnyData>(Connection->SvcCtx());
  extra->SetValueType(dtOraClob);
  extra->GetAsObject<TOraLob>().SetAsWideString(text);
  const auto lob = NewShared<TOraLob>(Connection->SvcCtx(), ltClob, true);
  lob->SetAsWideString(text);

  auto insert = NewCommand(u"insert into notes values (:body, :doc, :extra, :text)");
  insert->SetProp(prTemporaryLobUpdate, true);
  const std::pair<TDataTypeCode, TSharedObject*> values[] = {
      {dtObject, body.Get()}, {dtXML, doc.Get()}, {dtAnyData, extra.Get()}, {dtWideOraClob, lob.Get()}};
  for (int i = 0; i < 4; ++i) {
    insert->Params[i].SetDataType(values[i].first);
    insert->Params[i].SetParamType(pdInput);
    insert->Params[i].SetObject(values[i].second);
  }
  for (int session = 0; session < 3; ++session) {
    insert->Execute();
    Run(u"begin null; end;");  // frees what is left
    Connection->Disconnect();
    Connection->Connect();
  }
  EXPECT_EQ(Select(u"select count(*) into :r from notes n where length(n.body.note) = 5000 and "
                   u"length(n.text) = 5000"),
            u"3");
  Run(u"drop table notes");
}

// A base type with a subtype, and REFs to rows of both.
class OraReferences : public TOracleTest {
 protected:
  static void Execute(std::initializer_list<const char*> statements) {
    for (const char* sql : statements) Server->Execute(sql);
  }
  void SetUp() override {
    if (ClientHome()) GTEST_SKIP() << "Object types need Direct mode";
    TOracleTest::SetUp();
    Execute({"create type node_t as object (id number(9), name varchar2(10)) not final",
             "create type leaf_t under node_t (weight number(9))",
             "create type holder_t as object (id number(9), path ref node_t)", "create table nodes of node_t",
             "create table holders (h holder_t, r ref node_t)", "create table mixed (id number(9), n node_t)",
             "insert into nodes values (1, 'one')",
             "insert into holders select holder_t(5, ref(n)), ref(n) from nodes n",
             "insert into mixed values (1, leaf_t(2, 'two', 30))",
             "insert into mixed values (2, node_t(3, 'three'))"});
  }
  void TearDown() override {
    if (IsSkipped()) return;
    Execute({"drop table mixed", "drop table holders", "drop table nodes", "drop type holder_t",
             "drop type leaf_t", "drop type node_t"});
  }
  // The only column of the only row.
  template <class F>
  void WithValue(const String& sql, F&& use) {
    Own<TCRRecordSet> data = TOCIRecordSetClass::Get().Make();
    data->SetConnection(Connection.get());
    data->SetCommandSQL(sql);
    data->Open();
    RecBufHolder record(*data);
    data->GetNextRecord(record);
    use(*data, record);
  }
  void WithObject(const String& sql, const std::function<void(TOraObject&)>& use) {
    WithValue(sql, [&](TCRRecordSet& data, uint8_t* record) {
      use(static_cast<TOraObject&>(*data.GetFieldObject(data.Fields()[0], record)));
    });
  }
  void Store(TOraObject& object) {
    auto command = NewCommand(u"update mixed set n = :n where id = 1");
    command->Params[0].SetDataType(dtObject);
    command->Params[0].SetObject(&object);
    command->Execute();
  }
};

TEST_F(OraReferences, AreFollowedInTheObjectThatHoldsThem) {
  String digits;
  WithValue(u"select r from holders", [&](TCRRecordSet& data, uint8_t* record) {
    digits = data.GetFieldAsVariant(data.Fields()[0], record).ToString();
    EXPECT_EQ(digits.size(), 72u);
  });
  WithObject(u"select h from holders", [&](TOraObject& holder) {
    auto& ref = holder.ReadObject<TOraRef>(u"path");
    EXPECT_EQ(ref.GetAsHex(), digits);
    ref.Pin();
    EXPECT_FALSE(ref.GetIsNull());
    EXPECT_EQ(ref.ReadString(u"name"), u"one");

    Server->Execute("delete from nodes");
    ref.Pin();
    EXPECT_TRUE(ref.GetIsNull());
    ref.Clear();
    EXPECT_THROW(ref.Pin(), Exception);
  });
}

TEST_F(OraReferences, ALostConnectionIsNoMissingRow) {
  WithObject(u"select h from holders", [&](TOraObject& holder) {
    auto& ref = holder.ReadObject<TOraRef>(u"path");
    ref.Pin();  // its type is known from here on
    Server->DropSessions();
    EXPECT_THROW(ref.Pin(), EOraError);
    EXPECT_FALSE(ref.GetIsNull());
  });
}

TEST_F(OraReferences, AValueOfASubtypeIsNeverCutDownToItsBase) {
  WithObject(u"select n from mixed where id = 1", [&](TOraObject& leaf) {
    EXPECT_EQ(leaf.ReadString(u"name"), u"two");
    leaf.WriteString(u"name", u"changed");
    EXPECT_THROW(Store(leaf), EOraError);
  });
  WithObject(u"select n from mixed where id = 2", [&](TOraObject& node) { Store(node); });
  EXPECT_EQ(Select(u"select m.n.name into :name from mixed m where id = 1"), u"three");
}

TEST_F(OraObjects, BinaryXmlNamesTheWayOut) {
  Server->Execute("create table documents (doc xmltype) xmltype column doc store as binary xml");
  Server->Execute("insert into documents values (xmltype('<a/>'))");
  try {
    const auto data = Query(u"select doc from documents");
    RecBufHolder record(*data);
    data->GetNextRecord(record);
    ADD_FAILURE() << ToUtf8(data->GetFieldAsVariant(data->Fields()[0], record).ToString());
  } catch (const Exception& error) {
    EXPECT_NE(error.Message().find(u"XMLSERIALIZE"), String::npos) << ToUtf8(error.Message());
  }
  Run(u"drop table documents");
}

TEST_F(OraObjects, AnyDataOfTimes) {
  const auto content = [&](const String& value) {
    auto command = NewCommand(u"begin :v := sys.anydata.convert" + value + u"; end;");
    command->Params[0].SetDataType(dtAnyData);
    command->Params[0].SetParamType(pdOutput);
    command->Execute();
    return Ref(&static_cast<TOraAnyData&>(*command->Params[0].GetObject()));
  };
  const auto time = content(u"timestamptz(timestamp '2024-02-29 13:45:59 +05:30')");
  EXPECT_EQ(time->GetAsObject<TOraTimeStamp>().Value().ToString(u"YYYY-MM-DD HH24:MI:SS TZH:TZM", 0),
            u"2024-02-29 13:45:59 +05:30");
  const auto interval = content(u"intervalds(interval '1 02:03:04' day to second)");
  EXPECT_EQ(interval->GetAsObject<TOraInterval>().GetAsString().substr(0, 12), u"+01 02:03:04");
  EXPECT_EQ(content(u"intervalym(interval '3-4' year to month)")->GetValueType(), dtIntervalYM);
}

}  // namespace
}  // namespace tervak
