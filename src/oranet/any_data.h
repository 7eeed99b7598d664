// ANYDATA: a value with its type.
//
// The image of such a value is the server's affair: it is passed to and fro as it came. Its own functions
// take the value out and put one in, so reading and setting are calls.
#pragma once

#include "tervak/oranet/net_object.h"

namespace tervak {

// An object with one attribute, VALUE, of the given type: what an ANYDATA value holds. `type` is for those
// with a name. Null: the type code is none that ANYDATA takes.
std::shared_ptr<TNetTypeDescriptor> AnyDataContent(TNetSession& session, uint16_t typecode, bool isNational,
                                                   const std::shared_ptr<TNetTypeDescriptor>& type);

// Null for a null value.
std::unique_ptr<TNetObject> ReadAnyData(TNetSession& session, TNetObject& data);
void WriteAnyData(TNetSession& session, TNetObject& content, TNetObject& data);

}  // namespace tervak
