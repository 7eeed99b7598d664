#include "tervak/oranet/net_type.h"

#include "tervak/common/memory.h"
#include "tervak/oranet/net_error.h"
#include "tervak/oranet/net_session.h"
#include "tervak/oranet/text_query.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/text.h"

namespace tervak {

// --- The dictionary

static uint16_t CodeOfBuiltIn(StringView name) {
  static constexpr struct {
    StringView Name;
    uint16_t Code;
  } types[] = {{u"VARCHAR2", OCI_TYPECODE_VARCHAR2},   {u"VARCHAR", OCI_TYPECODE_VARCHAR},
               {u"NVARCHAR2", OCI_TYPECODE_VARCHAR2},  {u"CHAR", OCI_TYPECODE_CHAR},
               {u"NCHAR", OCI_TYPECODE_CHAR},          {u"NUMBER", OCI_TYPECODE_NUMBER},
               {u"DECIMAL", OCI_TYPECODE_DECIMAL},     {u"INTEGER", OCI_TYPECODE_INTEGER},
               {u"SMALLINT", OCI_TYPECODE_INTEGER},    {u"FLOAT", OCI_TYPECODE_FLOAT},
               {u"REAL", OCI_TYPECODE_FLOAT},          {u"DOUBLE PRECISION", OCI_TYPECODE_DOUBLE},
               {u"DATE", OCI_TYPECODE_DATE},           {u"RAW", OCI_TYPECODE_RAW},
               {u"BINARY_FLOAT", OCI_TYPECODE_BFLOAT}, {u"BINARY_DOUBLE", OCI_TYPECODE_BDOUBLE},
               {u"CLOB", OCI_TYPECODE_CLOB},           {u"NCLOB", OCI_TYPECODE_CLOB},
               {u"BLOB", OCI_TYPECODE_BLOB},           {u"BFILE", OCI_TYPECODE_BFILE},
               {u"CFILE", OCI_TYPECODE_CFILE}};
  for (const auto& type : types)
    if (type.Name == name) return type.Code;
  // These come with or without precisions, and with more than one name for the zones.
  const auto has = [&](StringView part) { return name.find(part) != StringView::npos; };
  if (name.starts_with(u"TIMESTAMP"))
    return has(u"LOCAL")  ? OCI_TYPECODE_TIMESTAMP_LTZ
           : has(u"WITH") ? OCI_TYPECODE_TIMESTAMP_TZ
                          : OCI_TYPECODE_TIMESTAMP;
  if (name.starts_with(u"INTERVAL"))
    return has(u"YEAR") ? OCI_TYPECODE_INTERVAL_YM : OCI_TYPECODE_INTERVAL_DS;
  throw TNetError(932, Format(u"ORA-00932: inconsistent datatypes: attributes of type %s are not supported",
                              String(name)));
}

// Modifier, schema and name of the type, length, precision, scale, character set.
static void FillAttribute(TNetSession& session, TNetTypeAttribute& into, const String* row) {
  const auto number = [&](int column) { return TryStrToInt(row[column]).value_or(0); };
  into.TypeSchema = row[1];
  into.TypeName = row[2];
  into.Size = static_cast<uint32_t>(number(3));
  into.Precision = static_cast<uint8_t>(number(4));
  into.Scale = row[5].empty() && row[4].empty() ? int8_t{-127} : static_cast<int8_t>(number(5));
  into.Form = row[6] == u"NCHAR_CS" ? SQLCS_NCHAR : SQLCS_IMPLICIT;
  if (row[0] == u"REF") {
    into.TypeCode = OCI_TYPECODE_REF;
  } else if (into.TypeSchema.empty()) {
    into.TypeCode = CodeOfBuiltIn(into.TypeName);
  } else {
    into.Type = session.GetTypeDescriptor(into.TypeSchema, into.TypeName);
    if (!into.Type)
      throw TNetError(4043,
                      Format(u"ORA-04043: object %s.%s does not exist", into.TypeSchema, into.TypeName));
    into.TypeCode = into.Type->TypeCode;
  }
}

std::shared_ptr<TNetTypeDescriptor> LoadType(TNetSession& session, const String& schema, const String& name) {
  TTCSession& connection = *session.Connection();
  if (schema.empty() || schema == u"PUBLIC") {
    if (schema.empty()) {
      const auto current =
          QueryTexts(connection, u"select sys_context('USERENV', 'CURRENT_SCHEMA') from sys.dual");
      if (auto type = session.GetTypeDescriptor(current.at(0).at(0), name)) return type;
    }
    const auto synonym = QueryTexts(connection,
                                    u"select table_owner, table_name from sys.all_synonyms "
                                    u"where owner = 'PUBLIC' and synonym_name = :name",
                                    {name});
    if (synonym.empty() || synonym[0][0] == u"PUBLIC") return nullptr;
    return session.GetTypeDescriptor(synonym[0][0], synonym[0][1]);
  }

  const std::vector<String> key{schema, name};
  const auto header = QueryTexts(connection,
                                 u"select type_oid, typecode, final "
                                 u"from sys.all_types where owner = :owner and type_name = :name",
                                 key);
  if (header.empty()) return nullptr;
  auto type = std::make_shared<TNetTypeDescriptor>(session.Environment());
  type->Schema = schema;
  type->Name = name;
  type->Id = HexToBin(header[0][0]);
  type->TypeCode = header[0][1] == u"OBJECT"       ? OCI_TYPECODE_OBJECT
                   : header[0][1] == u"COLLECTION" ? OCI_TYPECODE_NAMEDCOLLECTION
                                                   : OCI_TYPECODE_OPAQUE;
  type->Final = header[0][2] != u"NO";

  if (type->TypeCode == OCI_TYPECODE_OBJECT) {
    const auto rows = QueryTexts(connection,
                                 u"select attr_name, attr_type_mod, attr_type_owner, attr_type_name, length, "
                                 u"precision, scale, character_set_name from sys.all_type_attrs "
                                 u"where owner = :owner and type_name = :name order by attr_no",
                                 key);
    for (const auto& row : rows) {
      auto& made = type->Attributes.emplace_back(std::make_unique<TNetTypeAttribute>(session.Environment()));
      made->Name = row[0];
      FillAttribute(session, *made, &row[1]);
    }
  } else if (type->IsCollection()) {
    const auto rows = QueryTexts(connection,
                                 u"select coll_type, upper_bound, elem_type_mod, elem_type_owner, "
                                 u"elem_type_name, length, precision, scale, character_set_name "
                                 u"from sys.all_coll_types where owner = :owner and type_name = :name",
                                 key);
    if (rows.empty()) return nullptr;
    type->CollectionCode = rows[0][0] == u"TABLE" ? OCI_TYPECODE_TABLE : OCI_TYPECODE_VARRAY;
    auto& made = type->Attributes.emplace_back(std::make_unique<TNetTypeAttribute>(session.Environment()));
    made->Name = u"ELEMENT";
    made->MaxElements = static_cast<uint32_t>(TryStrToInt(rows[0][1]).value_or(0));
    FillAttribute(session, *made, &rows[0][2]);
  }
  return type;
}

}  // namespace tervak
