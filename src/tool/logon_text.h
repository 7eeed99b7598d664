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
String MaskLogon(const String& text);  // s****/******@server
// Of statements and comments: the logons behind CONNECT, and the passwords behind IDENTIFIED BY.
String MaskSecrets(const String& text);
String MaskPasswords(const String& text);  // only the latter
bool HoldsLogon(const String& text);       // a CONNECT, or user/password@ anywhere

}  // namespace tervak
