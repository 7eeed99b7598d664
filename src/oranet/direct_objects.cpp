// Types, objects, collections, XMLTYPE and ANYDATA. Values of attributes and elements are passed as TNetSlot
// has them: the address of a plain value, or the object itself.
#include "common/memory.h"
#include "oranet/any_data.h"
#include "oranet/direct_api.h"
#include "oranet/net_object.h"
#include "oranet/net_statement.h"
#include "runtime/text.h"

namespace tervak {

namespace {

// --- What the client does not do

template <class R, class... A>
R Refuse(A... args) {
  static constexpr char16_t kRefusal[] = u"REF values are not supported";
  TNetErrorHandle* error = nullptr;
  auto look = [&]<class T>(T value) {
    if constexpr (std::is_same_v<T, OCIHandle>)
      if (auto* handle = ErrorOf(value)) error = handle;
  };
  (look(args), ...);
  if (!error) throw Exception(kRefusal);
  error->Set(-1, kRefusal);
  return OCI_ERROR;
}

template <class R, class... A>
void SetRefused(TOCIEntry<R(A...)>& entry) {
  entry = Refuse<R, A...>;
}

// --- Types

int32_t DescribeAny(OCIHandle svcCtx, OCIHandle error, const void* object, uint32_t nameLength,
                    uint8_t objectKind, uint8_t, uint8_t type, OCIHandle describe) {
  if (type != OCI_PTYPE_TYPE) return OCI_INVALID_HANDLE;  // procedures are described by DBMS_DESCRIBE
  return On<TNetSession, TNetDescribeHandle>(
      svcCtx, describe, [&](TNetSession& session, TNetDescribeHandle& handle) {
        return Guarded(ErrorOf(error), [&]() -> int32_t {
          handle.Described.reset();
          if (objectKind == OCI_OTYPE_PTR) {
            auto* known =
                dynamic_cast<TNetTypeDescriptor*>(static_cast<TNetHandle*>(const_cast<void*>(object)));
            if (!known) return OCI_INVALID_HANDLE;
            handle.Described = known->shared_from_this();
            return OCI_SUCCESS;
          }
          if (objectKind != OCI_OTYPE_NAME) return OCI_INVALID_HANDLE;
          const String name = NetTextToString(session.Utf16(), object, nameLength);
          const size_t dot = name.find(u'.');
          const auto part = [](StringView text) { return DequotedStr(text, u'"'); };
          handle.Described = dot == String::npos
                                 ? session.GetTypeDescriptor({}, part(name))
                                 : session.GetTypeDescriptor(part(StringView(name).substr(0, dot)),
                                                             part(StringView(name).substr(dot + 1)));
          if (!handle.Described) throw TNetError(4043, Format(u"ORA-04043: object %s does not exist", name));
          return OCI_SUCCESS;
        });
      });
}

int32_t TypeByName(OCIHandle, OCIHandle error, OCIHandle svcCtx, const void* schema, uint32_t schemaLength,
                   const void* name, uint32_t nameLength, const void*, uint32_t, uint16_t, uint32_t,
                   OCIHandle* type) {
  *type = nullptr;
  return On<TNetSession>(svcCtx, [&](TNetSession& session) {
    return Guarded(ErrorOf(error), [&] {
      *type = session
                  .GetTypeDescriptor(NetTextToString(session.Utf16(), schema, schemaLength),
                                     NetTextToString(session.Utf16(), name, nameLength))
                  .get();
      return OCI_SUCCESS;
    });
  });
}

// --- Objects

int32_t ObjectNew(OCIHandle env, OCIHandle, OCIHandle, uint16_t typecode, OCIHandle type, void*, uint16_t,
                  int32_t, OCIHandle* instance) {
  if (typecode == OCI_TYPECODE_VARCHAR) {
    *instance = new TNetString(env);
    return OCI_SUCCESS;
  }
  return On<TNetTypeDescriptor>(type, [&](TNetTypeDescriptor& descriptor) -> int32_t {
    *instance = descriptor.CreateInstance().release();
    return OCI_SUCCESS;
  });
}

int32_t Assign(OCIHandle from, OCIHandle to, OCIHandle error) {
  return On<TNetObject, TNetObject>(from, to, [&](TNetObject& source, TNetObject& target) {
    return Guarded(ErrorOf(error), [&] {
      target.Assign(source);
      return OCI_SUCCESS;
    });
  });
}

TNetSlot* FindAttribute(OCIHandle instance, const void* name, uint32_t length) {
  auto* object = dynamic_cast<TNetAdtInstance*>(instance);
  if (!object) return nullptr;
  return object->SlotAt(object->Type()->IndexOfAttribute(NetTextToString(object->Utf16(), name, length)));
}

int32_t ObjectGetAttr(OCIHandle, OCIHandle, OCIHandle instance, void*, OCIHandle, const void* const* names,
                      const uint32_t* lengths, uint32_t nameCount, const uint32_t*, uint32_t,
                      int16_t* nullStatus, void**, void** value, OCIHandle*) {
  for (uint32_t i = 0; i < nameCount; ++i) {
    TNetSlot* const slot = FindAttribute(instance, names[i], lengths[i]);
    if (!slot) return OCI_ERROR;
    *nullStatus = *slot->IndicatorPtr();
    if (value) *value = slot->ValuePtr();
  }
  return OCI_SUCCESS;
}

int32_t ObjectSetAttr(OCIHandle, OCIHandle error, OCIHandle instance, void*, OCIHandle,
                      const void* const* names, const uint32_t* lengths, uint32_t nameCount, const uint32_t*,
                      uint32_t, int16_t nullStatus, const void*, const void* value) {
  return Guarded(ErrorOf(error), [&]() -> int32_t {
    for (uint32_t i = 0; i < nameCount; ++i) {
      TNetSlot* const slot = FindAttribute(instance, names[i], lengths[i]);
      if (!slot) return OCI_ERROR;
      if (value) slot->Assign(value, false);
      *slot->IndicatorPtr() = nullStatus;
    }
    return OCI_SUCCESS;
  });
}

// The value's cells; one that is empty gets an instance, which is the caller's.
int32_t SetObjectCells(OCIHandle cells, OCIHandle, OCIHandle type, void** value, uint32_t*, void** indicator,
                       uint32_t*) {
  return On<TNetCells, TNetTypeDescriptor>(
      cells, type, [&](TNetCells& object, TNetTypeDescriptor& descriptor) -> int32_t {
        if (!Marshal::ReadPtr<TNetHandle>(value))
          Marshal::WritePtr(value, 0, static_cast<TNetHandle*>(descriptor.CreateInstance().release()));
        object.Buffer().Value = value;
        object.Buffer().Size = sizeof(OCIHandle);
        if (indicator)
          *indicator = &dynamic_cast<TNetObject&>(*Marshal::ReadPtr<TNetHandle>(value)).Indicator;
        return OCI_SUCCESS;
      });
}

// --- Collections

int32_t CollSize(OCIHandle, OCIHandle, OCIHandle collection, int32_t* size) {
  return On<TNetCollection>(collection, [&](TNetCollection& object) -> int32_t {
    *size = object.GetCount();
    return OCI_SUCCESS;
  });
}

bool IsNullIndicator(const void* indicator) { return !indicator || Marshal::ReadInt16(indicator) != 0; }

int32_t Put(TNetSlot* slot, OCIHandle error, const void* element, const void* indicator) {
  if (!slot) return OCI_ERROR;
  return Guarded(ErrorOf(error), [&] {
    slot->Assign(element, !element || IsNullIndicator(indicator));
    return OCI_SUCCESS;
  });
}

void InstallCollections(TOCI8API& api) {
  api.OCICollSize = CollSize;
  api.OCITableSize = CollSize;
  api.OCICollAppend = [](OCIHandle, OCIHandle error, const void* element, const void* indicator,
                         OCIHandle collection) {
    return On<TNetCollection>(collection, [&](TNetCollection& object) {
      return Put(object.AppendElement(), error, element, indicator);
    });
  };
  api.OCICollAssign = [](OCIHandle, OCIHandle error, OCIHandle from, OCIHandle to) {
    return Assign(from, to, error);
  };
  api.OCICollAssignElem = [](OCIHandle, OCIHandle error, int32_t index, const void* element,
                             const void* indicator, OCIHandle collection) {
    return On<TNetCollection>(collection, [&](TNetCollection& object) {
      return Put(object.SlotAt(index), error, element, indicator);
    });
  };
  api.OCICollGetElem = [](OCIHandle, OCIHandle, OCIHandle collection, int32_t index, int32_t* exists,
                          void** element, void** indicator) {
    return On<TNetCollection>(collection, [&](TNetCollection& object) -> int32_t {
      TNetSlot* const slot = object.SlotAt(index);
      *exists = slot != nullptr;
      *element = slot ? slot->ValuePtr() : nullptr;
      if (indicator) *indicator = slot ? slot->IndicatorPtr() : nullptr;
      return OCI_SUCCESS;
    });
  };
  api.OCICollTrim = [](OCIHandle, OCIHandle, int32_t count, OCIHandle collection) {
    return On<TNetCollection>(collection, [&](TNetCollection& object) -> int32_t {
      if (count > object.GetCount()) return OCI_ERROR;
      object.Trim(count);
      return OCI_SUCCESS;
    });
  };
  api.OCITableDelete = [](OCIHandle, OCIHandle, int32_t index, OCIHandle table) {
    return On<TNetCollection>(table, [&](TNetCollection& object) -> int32_t {
      object.DeleteElement(index);
      return OCI_SUCCESS;
    });
  };
  api.OCITableNext = [](OCIHandle, OCIHandle, int32_t index, OCIHandle table, int32_t* next,
                        int32_t* exists) {
    return On<TNetCollection>(table, [&](TNetCollection& object) -> int32_t {
      *exists = index + 1 < object.GetCount();
      *next = *exists ? index + 1 : index;
      return OCI_SUCCESS;
    });
  };
}

// --- XMLTYPE

std::shared_ptr<TNetTypeDescriptor> XmlType(TNetSession& session) {
  auto type = session.GetTypeDescriptor(u"SYS", u"XMLTYPE");
  if (!type) throw TNetError(4043, u"ORA-04043: object SYS.XMLTYPE does not exist");
  return type;
}

int32_t XmlTypeNew(OCIHandle svcCtx, OCIHandle error, uint16_t, const void*, uint32_t, const void*, uint32_t,
                   OCIHandle* instance) {
  return On<TNetSession>(svcCtx, [&](TNetSession& session) {
    return Guarded(ErrorOf(error), [&] {
      *instance = XmlType(session)->CreateInstance().release();
      return OCI_SUCCESS;
    });
  });
}

// The server makes the value, so that its parser has checked it and its image is the server's own.
int32_t XmlTypeCreateFromSrc(OCIHandle svcCtx, OCIHandle error, uint16_t, uint8_t sourceType,
                             OCIHandle source, int32_t, OCIHandle* instance) {
  enum { kString = 1, kClob = 2 };
  *instance = nullptr;
  return On<TNetSession>(svcCtx, [&](TNetSession& session) {
    return Guarded(ErrorOf(error), [&]() -> int32_t {
      auto* text = dynamic_cast<TNetString*>(source);
      if (!(sourceType == kString ? text != nullptr
                                  : sourceType == kClob && dynamic_cast<TNetLobLocator*>(source)))
        return OCI_ERROR;
      auto made = XmlType(session)->CreateInstance();
      OCIHandle result = made.get();
      const String value = text ? text->GetText() : String();
      TBind in;
      if (text) {
        in.Type = otVarchar;
        in.Value = const_cast<char16_t*>(value.data());
        in.Size = static_cast<uint32_t>(value.size() * sizeof(char16_t));
        in.Charset = csUtf16;
      } else {
        in.Type = otClob;
        in.Value = &source;
        in.Size = sizeof source;
      }
      int16_t isNull = -1;
      TBind out;
      out.Type = otNamedObject;
      out.Value = &result;
      out.Size = sizeof result;
      out.Indicator = &isNull;
      TNetStatement statement(session.Environment());
      statement.SetSession(&session);
      const auto check = [&](int32_t status) {
        const auto* handle = ErrorOf(error);
        if (status != OCI_SUCCESS) throw TNetError(handle->Code(), handle->Text());
      };
      TNetHandle* bind = nullptr;
      check(statement.Prepare(ErrorOf(error), u"begin :result := xmltype(:source); end;"));
      check(statement.BindByPos(bind, ErrorOf(error), 1, out));
      check(statement.BindByPos(bind, ErrorOf(error), 2, in));
      check(statement.Execute(ErrorOf(error), 1, 0, OCI_DEFAULT));
      *instance = made.release();
      return OCI_SUCCESS;
    });
  });
}

void InstallXml(TOCI8API& api) {
  api.OCIXMLTypeNew = XmlTypeNew;
  api.OCIXMLTypeCreateFromSrc = XmlTypeCreateFromSrc;
  api.OCIPStreamFromXMLType = [](OCIHandle error, OCIHandle stream, OCIHandle instance, uint32_t) {
    return On<TNetXmlStream, TNetOpaqueInstance>(stream, instance,
                                                 [&](TNetXmlStream& object, TNetOpaqueInstance& value) {
                                                   return Guarded(ErrorOf(error), [&] {
                                                     object.Open(value);
                                                     return OCI_SUCCESS;
                                                   });
                                                 });
  };
  api.OCIPStreamRead = [](OCIHandle, OCIHandle stream, void* buffer, uint64_t* length, uint32_t) {
    return On<TNetXmlStream>(stream, [&](TNetXmlStream& object) -> int32_t {
      *length = object.Read(buffer, *length);
      return OCI_SUCCESS;
    });
  };
  api.OCIPStreamClose = [](OCIHandle, OCIHandle stream) {
    return On<TNetXmlStream>(stream, [](TNetXmlStream& object) -> int32_t {
      object.Close();
      return OCI_SUCCESS;
    });
  };
}

// --- ANYDATA

// Calls with the object that holds the value as its only attribute; null for a null value.
template <class F>
int32_t OnContent(OCIHandle svcCtx, OCIHandle error, OCIHandle data, F&& call) {
  return On<TNetSession, TNetAnyData>(svcCtx, data, [&](TNetSession& session, TNetAnyData& value) {
    return Guarded(ErrorOf(error), [&]() -> int32_t {
      if (!value.Content) value.Content = ReadAnyData(session, value);
      call(value.Content.get());
      return OCI_SUCCESS;
    });
  });
}

int32_t AnyDataGetType(OCIHandle svcCtx, OCIHandle error, OCIHandle data, uint16_t* typecode,
                       OCIHandle* type) {
  return OnContent(svcCtx, error, data, [&](TNetObject* content) {
    const auto* value = content ? content->Type()->Attributes[0].get() : nullptr;
    *typecode = value ? value->TypeCode : 0;
    *type = value ? value->Type.get() : nullptr;
  });
}

int32_t AnyDataAccess(OCIHandle svcCtx, OCIHandle error, OCIHandle data, uint16_t, OCIHandle,
                      void** indicator, void** value, uint32_t* length) {
  return OnContent(svcCtx, error, data, [&](TNetObject* content) {
    TNetSlot* const slot = content ? content->SlotAt(0) : nullptr;
    *indicator = slot ? slot->IndicatorPtr() : nullptr;
    *value = slot ? slot->ValuePtr() : nullptr;
    *length = content ? content->Type()->Attributes[0]->Size : 0;
  });
}

int32_t AnyDataConvert(OCIHandle svcCtx, OCIHandle error, uint16_t typecode, OCIHandle type, uint16_t,
                       const void* indicator, const void* value, uint32_t, OCIHandle* data) {
  return On<TNetSession>(svcCtx, [&](TNetSession& session) {
    return Guarded(ErrorOf(error), [&]() -> int32_t {
      auto* const named = dynamic_cast<TNetTypeDescriptor*>(type);
      const auto content =
          AnyDataContent(session, typecode, false, named ? named->shared_from_this() : nullptr);
      if (!content) throw TNetError(22370, u"ORA-22370: incorrect usage of method ANYDATA");
      std::unique_ptr<TNetObject> made;
      if (!*data) {
        const auto any = session.GetTypeDescriptor(u"SYS", u"ANYDATA");
        if (!any) throw TNetError(4043, u"ORA-04043: object SYS.ANYDATA does not exist");
        made = any->CreateInstance();
      }
      auto& target = dynamic_cast<TNetAnyData&>(made ? *made : **data);
      auto object = content->CreateInstance();
      object->Indicator = 0;
      object->SlotAt(0)->Assign(value, IsNullIndicator(indicator));
      target.Clear();
      WriteAnyData(session, *object, target);
      target.Content = std::move(object);
      if (made) *data = made.release();
      return OCI_SUCCESS;
    });
  });
}

}  // namespace

void InstallObjectCalls(TOCI8API& api) {
  api.OCIDescribeAny = DescribeAny;
  api.OCITypeByName = TypeByName;
  api.OCIBindObject = SetObjectCells;
  api.OCIDefineObject = SetObjectCells;

  api.OCIObjectNew = ObjectNew;
  api.OCIObjectCopy = [](OCIHandle, OCIHandle error, OCIHandle, OCIHandle source, void*, OCIHandle target,
                         void*, OCIHandle, uint16_t, uint8_t) { return Assign(source, target, error); };
  api.OCIObjectFree = [](OCIHandle, OCIHandle, OCIHandle instance, uint16_t) -> int32_t {
    delete instance;
    return OCI_SUCCESS;
  };
  api.OCIObjectPtr = [](OCIHandle, OCIHandle, OCIHandle instance) -> void* {
    return dynamic_cast<TNetObject*>(instance);
  };
  api.OCIObjectGetInd = [](OCIHandle, OCIHandle, OCIHandle instance, void** nullStruct) {
    return On<TNetObject>(instance, [&](TNetObject& object) -> int32_t {
      *nullStruct = &object.Indicator;
      return OCI_SUCCESS;
    });
  };
  api.OCIObjectGetAttr = ObjectGetAttr;
  api.OCIObjectSetAttr = ObjectSetAttr;
  InstallCollections(api);
  InstallXml(api);

  SetRefused(api.OCIObjectPin2);
  SetRefused(api.OCIRefIsNull);
  api.OCIAnyDataGetType = AnyDataGetType;
  api.OCIAnyDataAccess = AnyDataAccess;
  api.OCIAnyDataConvert = AnyDataConvert;
}

}  // namespace tervak
