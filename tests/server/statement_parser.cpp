// Reading queries, DML and types.
#include <algorithm>

#include "server/syntax.h"

namespace tervak::standin {

// --- Queries

SelectPtr Parser::ParseSelect() {
  std::vector<std::pair<std::string, SelectPtr>> with;
  if (Accept("WITH")) {
    do {
      std::string name = Identifier();
      std::vector<std::string> columns;
      if (Accept("(")) {
        do columns.push_back(Identifier());
        while (Accept(","));
        Expect(")", 907);
      }
      Expect("AS");
      Expect("(", 906);
      SelectPtr query = ParseSelect();
      Expect(")", 907);
      for (size_t i = 0; i < columns.size() && i < query->items.size(); ++i)
        query->items[i].alias = columns[i];
      with.emplace_back(name, query);
    } while (Accept(","));
  }
  SelectPtr first = ParseQueryTerm();
  while (Is("UNION") || Is("INTERSECT") || Is("MINUS") || Is("EXCEPT")) {
    std::string op = Take().text;
    if (op == "UNION" && Accept("ALL")) op = "UNION ALL";
    first->compound.emplace_back(op, ParseQueryTerm());
  }
  first->with = std::move(with);
  first->order = ParseOrder();
  if (Accept("OFFSET")) {
    first->offset = ParsePrimary();
    if (!Accept("ROWS")) Expect("ROW");
  }
  if (Accept("FETCH")) {
    if (!Accept("FIRST")) Expect("NEXT");
    first->limit = Is("ROW") || Is("ROWS") ? MakeExpr(Expr::Number, 0, "1") : ParsePrimary();
    if (!Accept("ROWS")) Expect("ROW");
    Expect("ONLY");
  }
  if (Accept("FOR UPDATE")) {
    first->forUpdate = true;
    if (Accept("OF")) ParseList();
    first->noWait = Accept("NOWAIT");
    if (Accept("WAIT")) Take();
    Accept("SKIP LOCKED");
  }
  return first;
}

SelectPtr Parser::ParseQueryTerm() {
  if (Accept("(")) {
    SelectPtr inner = ParseSelect();
    Expect(")", 907);
    if (inner->compound.empty() && inner->order.empty()) return inner;
    auto outer = std::make_shared<Select>();  // keeps the inner order and set operations together
    outer->items.push_back({MakeExpr(Expr::Star, 0), "", ""});
    From f;
    f.query = inner;
    outer->from.push_back(f);
    return outer;
  }
  return ParseQueryBlock();
}

SelectPtr Parser::ParseQueryBlock() {
  Expect("SELECT", 900);
  auto s = std::make_shared<Select>();
  if (Accept("DISTINCT") || Accept("UNIQUE"))
    s->distinct = true;
  else
    Accept("ALL");
  do {
    Select::Item item;
    int from = Peek().position;
    item.expr = ParseExpr();
    for (char c : TextBetween(from, FTokens[FAt - 1].end))
      if (!isspace(static_cast<uint8_t>(c))) item.text += c;
    item.text = Upper(item.text);
    if (Accept("AS"))
      item.alias = Identifier(923);
    else if (IsAlias())
      item.alias = Identifier();
    s->items.push_back(item);
  } while (Accept(","));
  if (Is("INTO") || Is("BULK")) s->into = ParseInto(&s->bulk);
  Expect("FROM", 923);
  ParseFrom(*s);
  if (Accept("WHERE")) s->where = ParseExpr();
  for (int i = 0; i < 2; ++i) {
    if (Accept("START WITH")) s->startWith = ParseExpr();
    if (Accept("CONNECT BY")) Accept("NOCYCLE"), s->connectBy = ParseExpr();
  }
  if (Accept("GROUP BY")) s->group = ParseList();
  if (Accept("HAVING")) s->having = ParseExpr();
  return s;
}

From Parser::ParseSource() {
  From f;
  f.position = Peek().position;
  if (Is("( SELECT") || Is("( WITH") || Is("( (")) {
    Take();
    f.query = ParseSelect();
    Expect(")", 907);
  } else if (Is("TABLE (") || Is("THE (")) {
    Take(), Take();
    f.function = ParseExpr();
    Expect(")", 907);
  } else {
    f = ParseTableName();
  }
  if (IsAlias()) f.alias = Identifier();
  return f;
}

void Parser::ParseFrom(Select& s) {
  do {
    s.from.push_back(ParseSource());
    for (;;) {
      std::string join;
      if (Accept("CROSS JOIN"))
        join = "CROSS";
      else if (Accept("NATURAL JOIN"))
        join = "NATURAL";
      else if (Accept("INNER JOIN") || Accept("JOIN"))
        join = "INNER";
      else if (Is("LEFT") || Is("RIGHT") || Is("FULL")) {
        join = Take().text;
        Accept("OUTER");
        Expect("JOIN");
      } else {
        break;
      }
      From f = ParseSource();
      f.join = join;
      if (Accept("ON")) {
        f.on = ParseExpr();
      } else if (Accept("USING")) {
        Expect("(", 906);
        do f.usingColumns.push_back(Identifier());
        while (Accept(","));
        Expect(")", 907);
      } else if (join != "CROSS" && join != "NATURAL") {
        Fail(905);
      }
      s.from.push_back(f);
    }
  } while (Accept(","));
}

// --- DML

std::shared_ptr<Dml> Parser::ParseDml() {
  auto d = std::make_shared<Dml>();
  auto alias = [&](From& f) {
    if (IsAlias()) f.alias = Identifier();
  };
  auto columnList = [&] {
    do {
      d->columnPositions.push_back(Peek().position);
      std::string name = Identifier();
      while (Accept(".")) name = Identifier();
      d->columns.push_back(name);
    } while (Accept(","));
    Expect(")", 907);
  };
  auto valueList = [&] {
    Expect("(", 906);
    do {
      if (Is("DEFAULT")) {
        d->values.push_back(MakeExpr(Expr::Call, Take().position, "DEFAULT"));
      } else {
        d->values.push_back(ParseExpr());
      }
    } while (Accept(","));
    Expect(")", 907);
  };
  auto sets = [&] {
    do {
      std::vector<std::string> names;
      if (Accept("(")) {
        do d->setPositions.push_back(Peek().position), names.push_back(Identifier());
        while (Accept(","));
        Expect(")", 907);
      } else {
        d->setPositions.push_back(Peek().position);
        std::string name = Identifier();
        while (Accept(".")) name = Identifier();
        names.push_back(name);
      }
      Expect("=", 927);
      ExprPtr value = Is("DEFAULT") ? MakeExpr(Expr::Call, Take().position, "DEFAULT") : ParseExpr();
      d->sets.emplace_back(names, value);
    } while (Accept(","));
  };
  if (Accept("INSERT")) {
    Expect("INTO", 925);
    d->table = ParseTableName();
    alias(d->table);
    if (!Is("( SELECT") && Accept("(")) columnList();
    if (Accept("VALUES"))
      valueList();
    else if (Is("SELECT") || Is("WITH") || Is("("))
      d->query = ParseSelect();
    else
      Fail(926);
  } else if (Accept("UPDATE")) {
    d->kind = Dml::Update;
    d->table = ParseTableName();
    alias(d->table);
    Expect("SET", 971);
    sets();
    if (Accept("WHERE")) d->where = ParseExpr();
  } else if (Accept("DELETE")) {
    d->kind = Dml::Delete;
    Accept("FROM");
    d->table = ParseTableName();
    alias(d->table);
    if (Accept("WHERE")) d->where = ParseExpr();
  } else {
    Expect("MERGE", 900);
    Expect("INTO", 925);
    d->kind = Dml::Merge;
    d->table = ParseTableName();
    alias(d->table);
    Expect("USING");
    d->source = ParseSource();
    Expect("ON");
    d->on = ParseExpr();
    while (Accept("WHEN")) {
      bool matched = !Accept("NOT");
      Expect("MATCHED");
      Expect("THEN");
      if (matched) {
        Expect("UPDATE");
        Expect("SET");
        sets();
        if (Accept("WHERE")) d->where = ParseExpr();
      } else {
        Expect("INSERT");
        d->insertBranch = true;
        if (Accept("(")) columnList();
        Expect("VALUES", 926);
        valueList();
      }
    }
  }
  if (Accept("RETURNING") || Accept("RETURN")) {
    d->returning = ParseList();
    d->into = ParseInto(&d->bulk);
    if (d->into.size() != d->returning.size()) Fail(d->into.empty() ? 925 : 913);
  }
  return d;
}

Type Parser::ParseType(std::string* like, bool* row) {
  Type t;
  int at = Peek().position;
  std::string name = Identifier(902);
  auto size = [&](int fallback) {
    int value = fallback;
    if (Accept("(")) {
      value = atoi(Take().text.c_str());
      if (!Accept("CHAR")) Accept("BYTE");
      Expect(")", 907);
    }
    return value;
  };
  if (name == "NATIONAL") name = "N" + Identifier(902);
  if (name == "VARCHAR2" || name == "VARCHAR" || name == "NVARCHAR2" || name == "STRING") {
    t = TextType(size(FPlsql ? 32767 : 0));
    if (t.chars == 0) Raise(906, at);
    if (t.chars > 32767) Raise(910, at);
    t.national = name[0] == 'N';
  } else if (name == "CHAR" || name == "CHARACTER" || name == "NCHAR") {
    t = TypeOf(Kind::Char);
    t.chars = size(1);
    t.national = name[0] == 'N';
  } else if (name == "NUMBER" || name == "NUMERIC" || name == "DECIMAL" || name == "DEC") {
    t = NumberType();
    if (Accept("(")) {
      t.precision = Accept("*") ? 38 : atoi(Take().text.c_str());
      t.scale = 0;
      if (Accept(",")) {
        bool minus = Accept("-");
        t.scale = atoi(Take().text.c_str()) * (minus ? -1 : 1);
      }
      Expect(")", 907);
    } else if (name != "NUMBER") {
      t = NumberType(38, 0);
    }
  } else if (name == "INTEGER" || name == "INT" || name == "SMALLINT" || name == "PLS_INTEGER" ||
             name == "BINARY_INTEGER" || name == "NATURAL" || name == "POSITIVE" ||
             name == "SIMPLE_INTEGER") {
    t = NumberType(38, 0);
  } else if (name == "FLOAT" || name == "REAL" || name == "DOUBLE") {
    if (name == "DOUBLE") Accept("PRECISION");
    t = NumberType(size(name == "REAL" ? 63 : 126), -127);
  } else if (name == "DATE") {
    t = TypeOf(Kind::Date);
  } else if (name == "TIMESTAMP") {
    t = TypeOf(Kind::Timestamp);
    t.scale = size(6);
    if (Accept("WITH TIME ZONE")) t.kind = Kind::TimestampTz;
    if (Accept("WITH LOCAL TIME ZONE")) t.kind = Kind::TimestampLtz;
  } else if (name == "INTERVAL") {
    bool years = Accept("YEAR");
    if (!years) Expect("DAY");
    t = TypeOf(years ? Kind::IntervalYm : Kind::IntervalDs);
    t.precision = size(2);
    Expect("TO");
    Take();
    if (!years) t.scale = size(6);
  } else if (name == "RAW") {
    t = TypeOf(Kind::Raw);
    t.chars = size(FPlsql ? 32767 : 2000);
  } else if (name == "LONG") {
    t = TypeOf(Accept("RAW") ? Kind::LongRaw : Kind::Long);
  } else if (name == "BINARY_FLOAT") {
    t = TypeOf(Kind::BinaryFloat);
  } else if (name == "BINARY_DOUBLE") {
    t = TypeOf(Kind::BinaryDouble);
  } else if (name == "CLOB" || name == "NCLOB") {
    t = TypeOf(Kind::Clob);
    t.national = name[0] == 'N';
  } else if (name == "BLOB") {
    t = TypeOf(Kind::Blob);
  } else if (name == "BFILE") {
    t = TypeOf(Kind::Bfile);
  } else if (name == "XMLTYPE" || (name == "SYS" && Accept(". XMLTYPE"))) {
    t = TypeOf(Kind::Xml);
  } else if (name == "ANYDATA" || (name == "SYS" && Accept(". ANYDATA"))) {
    t = TypeOf(Kind::Any);
  } else if (name == "ROWID" || name == "UROWID") {
    t = TypeOf(Kind::Rowid);
  } else if (name == "BOOLEAN") {
    t = TypeOf(Kind::Boolean);
  } else if (name == "SYS_REFCURSOR") {
    t = TypeOf(Kind::Cursor);
  } else if (name == "REF" && like && (Peek().kind == Token::Name || Peek().kind == Token::Quoted)) {
    t = TypeOf(Kind::Ref);
    *like = Identifier(902);
    if (Accept(".")) *like += "." + Identifier(902);
  } else if (like) {
    while (Accept(".")) name += "." + Identifier(902);
    *like = name;
    if (Accept("%")) {
      std::string what = Identifier(902);
      if (what == "ROWTYPE")
        *row = true;
      else if (what != "TYPE")
        Fail(902);
      else
        *like += "%";
    }
  } else {
    Raise(902, at);
  }
  return t;
}

}  // namespace tervak::standin
