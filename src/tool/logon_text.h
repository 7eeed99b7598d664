// Logons as one types them, user/password@server, and how messages show them.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

// Cut at the first "/" and the last "@"; a user or password in double quotes may hold both.
struct TLogon {
  String User, Password, Server;
  bool HasPassword = false;
};
TLogon SplitLogon(const String& text);
String MaskLogon(const String& text);     // s****/******@server
String MaskConnects(const String& text);  // the logons behind CONNECT in statements or comments
bool HoldsLogon(const String& text);      // a CONNECT, or user/password@ anywhere

}  // namespace tervak
