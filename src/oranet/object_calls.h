// Blocks of PL/SQL with values of object types, for what only the server can do with them.
#pragma once

#include "tervak/oranet/net_object.h"
#include "tervak/oranet/net_value.h"

namespace tervak {

struct TObjectBind : TBind {
  explicit TObjectBind(TNetObject& object);

 private:
  OCIHandle FHandle;
};

// The binds stand for the placeholders in their order. Raises TNetError.
void RunBlock(TNetSession& session, const String& block, std::initializer_list<const TBind*> binds);

// An XMLTYPE value. The server makes it, so that its parser has checked it and its image is the server's own.
std::unique_ptr<TNetObject> MakeXml(TNetSession& session, StringView text);
std::unique_ptr<TNetObject> MakeXml(TNetSession& session, TNetLobLocator& text);

}  // namespace tervak
