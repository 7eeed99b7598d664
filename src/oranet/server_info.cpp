#include "tervak/oranet/server_info.h"

#include <algorithm>
#include <array>

#include "tervak/runtime/text.h"

namespace tervak {

void TDirectServerInfo::Clear() {
  FHost.clear();
  FPort.clear();
  FSID.clear();
  FServiceName.clear();
}

void TDirectServerInfo::SetServerInfo(StringView value) {
  Clear();
  const size_t protocol = value.find(u"://");
  FProtocol = value.substr(0, protocol == StringView::npos ? 0 : protocol);
  if (protocol != StringView::npos) value.remove_prefix(protocol + 3);

  // Split from the right, so that an IPv6 address in front stays whole. A service keeps its "/".
  std::array<StringView, 3> parts;  // right to left
  size_t count = 0;
  while (count < 2) {
    const size_t separator = value.find_last_of(u":/");
    if (separator == StringView::npos) break;
    parts[count++] = value.substr(separator + (value[separator] == u':'));
    value = value.substr(0, separator);
  }
  parts[count++] = value;
  if (count < 3 && parts[0].starts_with(u'/')) {  // host/service has no port
    parts[2] = parts[1];
    parts[1] = {};
    count = 3;
  }
  std::reverse(parts.begin(), parts.begin() + static_cast<ptrdiff_t>(count));

  FHost = parts[0];
  if (count > 1) FPort = parts[1];
  if (count < 3) return;
  const StringView target = parts[2];
  if (target.find(u'=') == StringView::npos) {
    if (target.starts_with(u'/'))
      FServiceName = target.substr(1);
    else
      FSID = target;
  } else if (StartsWithText(target, u"SID=")) {
    FSID = target.substr(4);
  } else if (StartsWithText(target, u"SN=")) {
    FServiceName = target.substr(3);
  } else {
    throw Exception(u"Invalid SID or Service Name");
  }
}

String TDirectServerInfo::GetServerInfo() const {
  if (!FSID.empty() && !FServiceName.empty())
    throw Exception(u"SID and Service Name cannot be defined at the same time");
  const bool hasColons = FHost.find(u':') != String::npos;  // only a whole text keeps them apart from a port
  String text = !FSID.empty()            ? u":" + FSID
                : !FServiceName.empty()  ? u"/" + FServiceName
                : FFullInfo || hasColons ? String(u":orcl")
                                         : String();
  if (!FPort.empty())
    text = u":" + FPort + text;
  else if (!text.empty())
    text = u":1521" + text;
  if (!FHost.empty())
    text = FHost + text;
  else if (!text.empty())
    text = u"localhost" + text;
  if (!FProtocol.empty()) return FProtocol + u"://" + text;
  return FFullInfo ? u"TCP://" + text : text;
}

}  // namespace tervak
