// The options of Oracle's objects, one row each. Option lines, pools of connections and connection strings all
// read these rows; a new option is a new row.
#pragma once

#include <vector>

#include "tervak/universal/provider.h"

namespace tervak {

enum TOraReceiver : int {  // flags: the objects that an option reaches
  orConnection = 1,
  orPool = 2,  // the connections of a pool have it in common
  orServerList = 4,
  orDialog = 8,
  orCommand = 16,
  orRecordSet = 32,
  orService = 64,
  orTransaction = 128,
  orLoader = 256
};

// Keys of connection strings that name a part of the server text.
enum TServerPart : int { cpHost = -101, cpPort = -102, cpSID = -103, cpServiceName = -104 };

struct TOraOption {
  StringView Name;  // in option lines; none: it is a connection's property, and only a key
  int PropId;
  Variant Default;  // of the option's type: text, number or switch
  int Receivers;
  StringView Keys = {};                     // in connection strings, ";" between them; the first is written
  int KeyLevel = 2;                         // see TConnectionStringParam
  std::span<const StringView> Values = {};  // an enumeration's, by ordinal
  bool RepeatsProperty = false;             // see TOption
};

const std::vector<TOraOption>& OraOptions(TOptionsKind kind);

}  // namespace tervak
