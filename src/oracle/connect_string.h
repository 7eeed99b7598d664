#pragma once

#include "tervak/oracle/oci_connection.h"

namespace tervak {

// The argument of a script's CONNECT: user/password@server AS SYSDBA, every part but the first optional.
// Double quotes keep blanks and separators together; the user's stay. What follows the last part that was
// understood is ignored.
struct TConnectString {
  String User, Password, Server;
  TConnectMode ConnectMode = cmNormal;
};
TConnectString ParseConnectString(StringView text);  // "Invalid connect string": not a privilege behind AS

}  // namespace tervak
