// The table of calls through which everything above reaches a server. DirectAPI() is the table of the
// built-in network client; tests install entries of their own.
//
// Handles are objects of the client (net_handle.h): made by OCIEnvCreate, OCIHandleAlloc and
// OCIDescriptorAlloc, ended by the matching free call, opaque to callers.
// Text arguments are a pointer and a length in bytes: UTF-16 where the environment was made with OCI_UTF16,
// else the system's 8-bit code page. Text results are cut to their buffer and zero-terminated; lengths leave
// the terminator out.
// Calls return a TOCIStatus; on OCI_ERROR the error handle holds code and text. The value calls (numbers,
// times, intervals) raise conversion errors instead. One thread at a time works on a service context; only
// OCIBreak comes from others.
#pragma once

#include <utility>

#include "oranet/oci_constants.h"
#include "runtime/exceptions.h"

namespace tervak {

class TNetHandle;
using OCIHandle = TNetHandle*;

[[noreturn]] void RaiseOCINotLinked();  // "OCI function is not linked"

template <class Signature>
class TOCIEntry;

// A typed entry; until one is installed, calling it raises "OCI function is not linked".
template <class R, class... A>
class TOCIEntry<R(A...)> {
 public:
  using Function = R (*)(A...);
  TOCIEntry() = default;
  TOCIEntry& operator=(Function function) {
    FFunction = function;
    return *this;
  }
  R operator()(A... args) const { return FFunction(args...); }
  Function Get() const { return FFunction; }

 private:
  static R NotLinked(A...) { RaiseOCINotLinked(); }
  Function FFunction = NotLinked;
};

// An entry that only an installed client library could serve.
struct TOCIClientEntry {
  template <class... A>
  int32_t operator()(A&&...) const {
    RaiseOCINotLinked();
  }
};

// Callbacks of dynamic binds and defines; they return OCI_CONTINUE. `length` cells are 32 bits wide.
using TOCIInBindCallback = int32_t (*)(void* context, OCIHandle bind, uint32_t iteration, uint32_t index,
                                       void** buffer, uint32_t* length, uint8_t* piece, void** indicator);
using TOCIOutBindCallback = int32_t (*)(void* context, OCIHandle bind, uint32_t iteration, uint32_t index,
                                        void** buffer, uint32_t** length, uint8_t* piece, void** indicator,
                                        uint16_t** returnCode);
using TOCIDefineCallback = int32_t (*)(void* context, OCIHandle define, uint32_t iteration, void** buffer,
                                       uint32_t** length, uint8_t* piece, void** indicator,
                                       uint16_t** returnCode);

struct TOCI8API {
  // --- Environment, handles, attributes. Attributes that are text give a pointer that lives as long as the
  // handle is not changed, and their length in bytes.
  TOCIEntry<int32_t(OCIHandle* env, uint32_t mode, void* context, void* alloc, void* realloc, void* free,
                    size_t extraSize, void** extra)>
      OCIEnvCreate;
  TOCIEntry<int32_t(OCIHandle parent, OCIHandle* handle, uint32_t type, size_t extraSize, void** extra)>
      OCIHandleAlloc;
  TOCIEntry<int32_t(OCIHandle handle, uint32_t type)> OCIHandleFree;
  TOCIEntry<int32_t(OCIHandle parent, OCIHandle* descriptor, uint32_t type, size_t extraSize, void** extra)>
      OCIDescriptorAlloc;
  TOCIEntry<int32_t(OCIHandle descriptor, uint32_t type)> OCIDescriptorFree;
  TOCIEntry<int32_t(OCIHandle handle, uint32_t type, void* value, uint32_t* size, uint32_t attribute,
                    OCIHandle error)>
      OCIAttrGet1;
  // Clears the 32-bit variable first, so that shorter attributes arrive extended with zeros.
  TOCIEntry<int32_t(OCIHandle handle, uint32_t type, uint32_t* value, uint32_t* size, uint32_t attribute,
                    OCIHandle error)>
      OCIAttrGet2;
  TOCIEntry<int32_t(OCIHandle handle, uint32_t type, const void* value, uint32_t size, uint32_t attribute,
                    OCIHandle error)>
      OCIAttrSet1;
  TOCIEntry<int32_t(OCIHandle handle, uint32_t type, const uint32_t* value, uint32_t size, uint32_t attribute,
                    OCIHandle error)>
      OCIAttrSet2;
  TOCIEntry<int32_t(OCIHandle handle, uint32_t type, OCIHandle error, OCIHandle* param, uint32_t position)>
      OCIParamGet;
  // The last error: 100 and code 0 when there is none. `type` is OCI_HTYPE_ERROR.
  TOCIEntry<int32_t(OCIHandle error, uint32_t record, void* sqlState, int32_t* code, void* buffer,
                    uint32_t size, uint32_t type)>
      OCIErrorGet;

  // --- Server, session, transactions
  TOCIEntry<int32_t(OCIHandle server, OCIHandle error, const void* text, int32_t length, uint32_t mode)>
      OCIServerAttach;
  TOCIEntry<int32_t(OCIHandle server, OCIHandle error, uint32_t mode)> OCIServerDetach;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle session, uint32_t credentials,
                    uint32_t mode)>
      OCISessionBegin;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle session, uint32_t mode)> OCISessionEnd;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, void* buffer, uint32_t size, uint8_t type)>
      OCIServerVersion;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error)> OCIBreak;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, const void* user, uint32_t userLength,
                    const void* oldPassword, uint32_t oldLength, const void* newPassword, uint32_t newLength,
                    uint32_t mode)>
      OCIPasswordChange;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, uint32_t flags)> OCITransCommit, OCITransRollback;

  // --- Statements. OCIStmtFetch gives OCI_NO_DATA at the end, also when the call has delivered rows;
  // OCI_ATTR_ROW_COUNT tells how many came so far.
  TOCIEntry<int32_t(OCIHandle stmt, OCIHandle error, const void* text, uint32_t length, uint32_t language,
                    uint32_t mode)>
      OCIStmtPrepare;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle* stmt, OCIHandle error, const void* text, uint32_t length,
                    const void* key, uint32_t keyLength, uint32_t language, uint32_t mode)>
      OCIStmtPrepare2;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle stmt, OCIHandle error, const void* text, uint32_t length,
                    uint32_t language, uint32_t mode)>
      OCIStmtPrepare3;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle stmt, OCIHandle error, uint32_t iterations,
                    uint32_t rowOffset, const void* snapIn, void* snapOut, uint32_t mode)>
      OCIStmtExecute;
  TOCIEntry<int32_t(OCIHandle stmt, OCIHandle error, uint32_t rows, uint16_t orientation, uint32_t mode)>
      OCIStmtFetch;
  TOCIEntry<int32_t(OCIHandle stmt, OCIHandle error, OCIHandle* result, uint32_t* type, uint32_t index)>
      OCIStmtGetNextResult;  // results are counted from 0 and belong to `stmt`

  // --- Binds and defines. Buffers need no alignment and must stay until the last call that uses them.
  TOCIEntry<int32_t(OCIHandle stmt, OCIHandle* bind, OCIHandle error, const void* name, int32_t nameLength,
                    void* value, int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths,
                    uint16_t* returnCodes, uint32_t maxElements, uint32_t* elements, uint32_t mode)>
      OCIBindByName;
  TOCIEntry<int32_t(OCIHandle stmt, OCIHandle* bind, OCIHandle error, uint32_t position, void* value,
                    int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths,
                    uint16_t* returnCodes, uint32_t maxElements, uint32_t* elements, uint32_t mode)>
      OCIBindByPos;
  TOCIEntry<int32_t(OCIHandle bind, OCIHandle error, uint32_t valueSkip, uint32_t indicatorSkip,
                    uint32_t lengthSkip, uint32_t returnCodeSkip)>
      OCIBindArrayOfStruct, OCIDefineArrayOfStruct;
  TOCIEntry<int32_t(OCIHandle bind, OCIHandle error, void* inContext, TOCIInBindCallback in, void* outContext,
                    TOCIOutBindCallback out)>
      OCIBindDynamic;
  TOCIEntry<int32_t(OCIHandle bind, OCIHandle error, OCIHandle type, void**value, uint32_t*valueSize,
                    void**indicator, uint32_t*indicatorSize)>
      OCIBindObject, OCIDefineObject;
  TOCIEntry<int32_t(OCIHandle stmt, OCIHandle* define, OCIHandle error, uint32_t position, void* value,
                    int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths,
                    uint16_t* returnCodes, uint32_t mode)>
      OCIDefineByPos;
  TOCIEntry<int32_t(OCIHandle define, OCIHandle error, void* context, TOCIDefineCallback callback)>
      OCIDefineDynamic;

  // --- LOBs and server files. Offsets count from 1, in characters or bytes.
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle locator, uint8_t* form)> OCILobCharSetForm;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t* length)> OCILobGetLength;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint16_t charset, uint8_t form,
                    uint8_t lobType, int32_t cache, uint16_t duration)>
      OCILobCreateTemporary;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle locator)> OCILobFreeTemporary;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle locator, int32_t*flag)> OCILobIsTemporary,
      OCILobLocatorIsInit;
  // amount, in: characters or bytes wanted, 0 for all; out: UTF-16 units for character set 1000, else bytes.
  // OCI_NEED_DATA while more follows: call again with the same arguments.
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t* amount, uint32_t offset,
                    void* buffer, uint32_t bufferSize, void* context, void* callback, uint16_t charset,
                    uint8_t form)>
      OCILobRead;
  // amount, out: characters of the LOB, or bytes, by which the next offset advances.
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t* amount, uint32_t offset,
                    const void* buffer, uint32_t bufferSize, uint8_t piece, void* context, void* callback,
                    uint16_t charset, uint8_t form)>
      OCILobWrite;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t length)> OCILobTrim;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle file, int32_t*flag)> OCILobFileExists,
      OCILobFileIsOpen;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle file, uint8_t mode)> OCILobFileOpen;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle file)> OCILobFileClose;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle file, void* directory,
                    uint16_t* directoryLength, void* name, uint16_t* nameLength)>
      OCILobFileGetName;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle* file, const void* directory,
                    uint16_t directoryLength, const void* name, uint16_t nameLength)>
      OCILobFileSetName;

  // --- Numbers: 22 bytes, the first counts the NUMBER bytes after it.
  TOCIEntry<int32_t(OCIHandle error, const void* from, void* to)> OCINumberAssign;
  TOCIEntry<int32_t(OCIHandle error, const void* a, const void* b, int32_t* result)> OCINumberCmp;
  TOCIEntry<int32_t(OCIHandle error, const void* integer, uint32_t length, uint32_t flag, void* number)>
      OCINumberFromInt;
  TOCIEntry<int32_t(OCIHandle error, const void* real, uint32_t length, void* number)> OCINumberFromReal;
  TOCIEntry<int32_t(OCIHandle error, const void* text, uint32_t length, const void* format,
                    uint32_t formatLength, const void* nls, uint32_t nlsLength, void* number)>
      OCINumberFromText;
  TOCIEntry<int32_t(OCIHandle error, const void* number, uint32_t length, uint32_t flag, void* integer)>
      OCINumberToInt;
  TOCIEntry<int32_t(OCIHandle error, const void* number, uint32_t length, void* real)> OCINumberToReal;
  TOCIEntry<int32_t(OCIHandle error, const void* number, const void* format, uint32_t formatLength,
                    const void* nls, uint32_t nlsLength, uint32_t* size, void* buffer)>
      OCINumberToText;

  // --- Times. `handle` is the environment.
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle from, OCIHandle to)> OCIDateTimeAssign;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle time, uint32_t* invalidFields)>
      OCIDateTimeCheck;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle a, OCIHandle b, int32_t* result)>
      OCIDateTimeCompare;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle time, int16_t year, uint8_t month,
                    uint8_t day, uint8_t hour, uint8_t minute, uint8_t second, uint32_t nanoseconds,
                    const void* zone, size_t zoneLength)>
      OCIDateTimeConstruct;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, const void* text, size_t length, const void* format,
                    uint8_t formatLength, const void* language, size_t languageLength, OCIHandle time)>
      OCIDateTimeFromText;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle time, const void* format,
                    uint8_t formatLength, uint8_t precision, const void* language, size_t languageLength,
                    uint32_t* size, void* buffer)>
      OCIDateTimeToText;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle time, int16_t* year, uint8_t* month,
                    uint8_t* day)>
      OCIDateTimeGetDate;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle time, uint8_t* hour, uint8_t* minute,
                    uint8_t* second, uint32_t* nanoseconds)>
      OCIDateTimeGetTime;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle time, int8_t* hour, int8_t* minute)>
      OCIDateTimeGetTimeZoneOffset;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle time, void* buffer, uint32_t* size)>
      OCIDateTimeGetTimeZoneName;

  // --- Intervals
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle from, OCIHandle to)> OCIIntervalAssign;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle interval, uint32_t* invalidFields)>
      OCIIntervalCheck;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle a, OCIHandle b, int32_t* result)>
      OCIIntervalCompare;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, const void* text, size_t length, OCIHandle interval)>
      OCIIntervalFromText;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle interval, uint8_t leadPrecision,
                    uint8_t fractionPrecision, void* buffer, size_t size, size_t* written)>
      OCIIntervalToText;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, int32_t year, int32_t month, OCIHandle interval)>
      OCIIntervalSetYearMonth;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, int32_t* year, int32_t* month, OCIHandle interval)>
      OCIIntervalGetYearMonth;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, int32_t day, int32_t hour, int32_t minute,
                    int32_t second, int32_t nanoseconds, OCIHandle interval)>
      OCIIntervalSetDaySecond;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, int32_t* day, int32_t* hour, int32_t* minute,
                    int32_t* second, int32_t* nanoseconds, OCIHandle interval)>
      OCIIntervalGetDaySecond;
  TOCIEntry<int32_t(OCIHandle handle, OCIHandle error, OCIHandle interval, const void* number)>
      OCIIntervalFromNumber;  // leaves the interval as it was

  // --- ROWID (always 8-bit text) and strings
  TOCIEntry<int32_t(OCIHandle rowid, char* buffer, uint16_t* size, OCIHandle error)> OCIRowidToChar;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle string, uint32_t* size)> OCIStringAllocSize;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle from, OCIHandle* to)> OCIStringAssign;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, const void* text, uint32_t length, OCIHandle* string)>
      OCIStringAssignText;  // makes the string when the variable holds none
  TOCIEntry<void*(OCIHandle env, OCIHandle string)> OCIStringPtr;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, uint32_t size, OCIHandle* string)> OCIStringResize;
  TOCIEntry<uint32_t(OCIHandle env, OCIHandle string)> OCIStringSize;

  // --- Descriptions and types
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, const void* object, uint32_t nameLength,
                    uint8_t objectKind, uint8_t infoLevel, uint8_t type, OCIHandle describe)>
      OCIDescribeAny;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle svcCtx, const void* schema,
                    uint32_t schemaLength, const void* name, uint32_t nameLength, const void* version,
                    uint32_t versionLength, uint16_t duration, uint32_t option, OCIHandle* type)>
      OCITypeByName;

  // --- Objects
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle svcCtx, uint16_t typecode, OCIHandle type,
                    void* table, uint16_t duration, int32_t value, OCIHandle* instance)>
      OCIObjectNew;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle svcCtx, OCIHandle source, void* sourceNull,
                    OCIHandle target, void* targetNull, OCIHandle type, uint16_t duration, uint8_t option)>
      OCIObjectCopy;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle instance, uint16_t flags)> OCIObjectFree;
  TOCIEntry<void*(OCIHandle env, OCIHandle error, OCIHandle instance)> OCIObjectPtr;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle instance, void** nullStruct)> OCIObjectGetInd;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle instance, void* nullStruct, OCIHandle type,
                    const void* const* names, const uint32_t* lengths, uint32_t nameCount,
                    const uint32_t* indexes, uint32_t indexCount, int16_t* nullStatus, void** attrNullStruct,
                    void** value, OCIHandle* attrType)>
      OCIObjectGetAttr;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle instance, void* nullStruct, OCIHandle type,
                    const void* const* names, const uint32_t* lengths, uint32_t nameCount,
                    const uint32_t* indexes, uint32_t indexCount, int16_t nullStatus,
                    const void* attrNullStruct, const void* value)>
      OCIObjectSetAttr;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle svcCtx, OCIHandle error, OCIHandle ref, void* complexObject,
                    uint32_t pinOption, uint16_t duration, uint32_t lock, OCIHandle* object)>
      OCIObjectPin2;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle ref)> OCIRefIsNull;  // 1: null

  // --- Collections
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, const void* element, const void* indicator,
                    OCIHandle collection)>
      OCICollAppend;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle from, OCIHandle to)> OCICollAssign;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, int32_t index, const void* element, const void* indicator,
                    OCIHandle collection)>
      OCICollAssignElem;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle collection, int32_t index, int32_t* exists,
                    void** element, void** indicator)>
      OCICollGetElem;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, OCIHandle collection, int32_t*size)> OCICollSize,
      OCITableSize;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, int32_t count, OCIHandle collection)> OCICollTrim;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, int32_t index, OCIHandle table)> OCITableDelete;
  TOCIEntry<int32_t(OCIHandle env, OCIHandle error, int32_t index, OCIHandle table, int32_t* next,
                    int32_t* exists)>
      OCITableNext;

  // --- XMLTYPE and ANYDATA
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, uint16_t duration, const void* element,
                    uint32_t elementLength, const void* schema, uint32_t schemaLength, OCIHandle* instance)>
      OCIXMLTypeNew;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, uint16_t duration, uint8_t sourceType,
                    OCIHandle source, int32_t indicator, OCIHandle* instance)>
      OCIXMLTypeCreateFromSrc;
  TOCIEntry<int32_t(OCIHandle error, OCIHandle stream, OCIHandle instance, uint32_t reserved)>
      OCIPStreamFromXMLType;
  TOCIEntry<int32_t(OCIHandle error, OCIHandle stream, void* buffer, uint64_t* length, uint32_t reserved)>
      OCIPStreamRead;
  TOCIEntry<int32_t(OCIHandle error, OCIHandle stream)> OCIPStreamClose;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle data, uint16_t typecode, OCIHandle type,
                    void** indicator, void** value, uint32_t* length)>
      OCIAnyDataAccess;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, uint16_t typecode, OCIHandle type, uint16_t duration,
                    const void* indicator, const void* value, uint32_t length, OCIHandle* data)>
      OCIAnyDataConvert;
  TOCIEntry<int32_t(OCIHandle svcCtx, OCIHandle error, OCIHandle data, uint16_t* typecode, OCIHandle* type)>
      OCIAnyDataGetType;

  // --- What the built-in client does not have
  static constexpr TOCIClientEntry OCIEnvInit{}, OCIEnvNlsCreate{}, OCIInitialize{}, OCILdaToSvcCtx{},
      OCISvcCtxToLda{}, OCIReset{}, OCIPing{}, OCISessionGet{}, OCISessionRelease{}, OCISessionPoolCreate{},
      OCISessionPoolDestroy{}, OCITransStart{}, OCITransDetach{}, OCITransPrepare{}, OCITransForget{},
      OCIStmtFetch2{}, OCIStmtGetPieceInfo{}, OCIStmtSetPieceInfo{}, OCIStmtRelease{};
  static constexpr TOCIClientEntry OCILobAppend{}, OCILobAssign{}, OCILobCharSetId{}, OCILobCopy{},
      OCILobOpen{}, OCILobClose{}, OCILobIsOpen{}, OCILobDisableBuffering{}, OCILobEnableBuffering{},
      OCILobErase{}, OCILobFlushBuffer{}, OCILobIsEqual{}, OCILobLoadFromFile{}, OCILobRead2{};
  static constexpr TOCIClientEntry OCICacheFlush{}, OCICacheFree{}, OCICacheRefresh{}, OCICacheUnmark{},
      OCICacheUnpin{}, OCIObjectExists{}, OCIObjectFlush{}, OCIObjectGetObjectRef{}, OCIObjectGetProperty{},
      OCIObjectGetTypeRef{}, OCIObjectIsDirty{}, OCIObjectIsLocked{}, OCIObjectLock{}, OCIObjectMarkDelete{},
      OCIObjectMarkDeleteByRef{}, OCIObjectMarkUpdate{}, OCIObjectPin{}, OCIObjectPinCountReset{},
      OCIObjectPinTable{}, OCIObjectRefresh{}, OCIObjectUnmark{}, OCIObjectUnmarkByRef{}, OCIObjectUnpin{},
      OCITypeByRef{}, OCICollMax{}, OCIRefAssign{}, OCIRefClear{}, OCIRefIsEqual{}, OCIRefToHex{},
      OCITableExists{}, OCITableFirst{}, OCITableLast{}, OCITablePrev{};
  static constexpr TOCIClientEntry OCIDateAssign{}, OCIDateFromText{}, OCIDateGetDate{}, OCIDateGetTime{},
      OCIDateSetDate{}, OCIDateSetTime{}, OCIDateToText{};
  static constexpr TOCIClientEntry OCIDirPathAbort{}, OCIDirPathColArrayEntryGet{},
      OCIDirPathColArrayEntrySet{}, OCIDirPathColArrayRowGet{}, OCIDirPathColArrayReset{},
      OCIDirPathColArrayToStream{}, OCIDirPathFinish{}, OCIDirPathLoadStream{}, OCIDirPathPrepare{},
      OCIDirPathStreamReset{};
  static constexpr TOCIClientEntry OCIXMLTypeExtract{}, OCIXMLTypeTransform{}, OCIXMLTypeExists{},
      OCIXMLTypeIsSchemaBased{}, OCIXMLTypeGetSchema{}, OCIXMLTypeValidate{}, OCIXMLTypeGetDOM{},
      OCIXMLTypeGetFromDOM{}, OCIDOMFree{}, OCIExtProcGetEnv{}, OCIExtProcAllocCallMemory{},
      OCIExtProcRaiseExcpWithMsg{}, OCISubscriptionRegister{}, OCISubscriptionUnRegister{},
      OCISubscriptionEnable{}, OCISubscriptionDisable{};
};

const TOCI8API& DirectAPI();

}  // namespace tervak
