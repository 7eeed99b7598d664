// Types with a name on the server: objects, collections, and opaque types such as XMLTYPE.
#pragma once

#include <span>

#include "tervak/oranet/net_handle.h"

namespace tervak {

class TNetObject;
class TNetSession;
class TNetTypeDescriptor;

// An attribute of an object type, or the element of a collection.
class TNetTypeAttribute : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  bool IsNational() const { return Form == SQLCS_NCHAR; }

  String Name;
  uint16_t TypeCode = 0;     // TOCITypeCode
  uint32_t Size = 0;         // characters of text, bytes of RAW
  uint32_t MaxElements = 0;  // of the VARRAY that this is the element of
  uint8_t Precision = 0;
  int8_t Scale = 0;
  uint8_t Form = 0;  // of text and CLOBs: 1 database, 2 national character set
  String TypeSchema, TypeName;
  std::shared_ptr<TNetTypeDescriptor> Type;  // null: a type without a name, or a REF
};

class TNetTypeDescriptor : public TNetHandle, public std::enable_shared_from_this<TNetTypeDescriptor> {
 public:
  using TNetHandle::TNetHandle;
  bool IsCollection() const { return TypeCode == OCI_TYPECODE_NAMEDCOLLECTION; }
  bool IsXml() const { return TypeCode == OCI_TYPECODE_OPAQUE && Schema == u"SYS" && Name == u"XMLTYPE"; }
  bool IsAnyData() const { return TypeCode == OCI_TYPECODE_OPAQUE && Schema == u"SYS" && Name == u"ANYDATA"; }
  const TNetTypeAttribute& Element() const { return *Attributes.front(); }  // of a collection
  std::unique_ptr<TNetObject> CreateInstance();

  String Schema, Name;
  Bytes Id;                     // 16 bytes
  uint16_t TypeCode = 0;        // OCI_TYPECODE_OBJECT, _OPAQUE or _NAMEDCOLLECTION
  uint16_t CollectionCode = 0;  // OCI_TYPECODE_VARRAY or _TABLE
  bool Final = true;
  std::vector<std::unique_ptr<TNetTypeAttribute>> Attributes;  // inherited ones first
};

// Reads the dictionary. Null: there is no such type, or the user may not see it. An empty schema is the
// current one, or PUBLIC's synonym.
std::shared_ptr<TNetTypeDescriptor> LoadType(TNetSession& session, const String& schema, const String& name);

}  // namespace tervak
