#include "tervak/oranet/server_address.h"

#include <algorithm>

#include "tervak/oranet/client_identity.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

// (NAME=value) or (NAME=(...)(...))
struct TNode {
  String Name, Value;
  std::vector<TNode> Children;

  const TNode* Find(StringView name) const {
    for (const TNode& child : Children)
      if (SameText(child.Name, name)) return &child;
    return nullptr;
  }
  String ValueOf(StringView name) const {
    const TNode* node = Find(name);
    return node ? node->Value : String();
  }
  String ToText() const {
    String text = u"(" + Name + u"=" + Value;
    for (const TNode& child : Children) text += child.ToText();
    return text + u")";
  }
};

[[noreturn]] void Malformed() { throw Exception(u"Invalid connect descriptor"); }

class TDescriptorReader {
 public:
  explicit TDescriptorReader(StringView text) : FText(text) {}

  TNode ReadAll() {
    TNode node = Read(0);
    if (SkipBlanks(); FPos != FText.size()) Malformed();
    return node;
  }

 private:
  void SkipBlanks() {
    while (FPos < FText.size() && FText[FPos] <= u' ') ++FPos;
  }
  char16_t Next() {
    SkipBlanks();
    if (FPos == FText.size()) Malformed();
    return FText[FPos];
  }

  TNode Read(int depth) {
    if (depth > 20 || Next() != u'(') Malformed();
    TNode node;
    const size_t equals = FText.find(u'=', ++FPos);
    if (equals == StringView::npos) Malformed();
    node.Name = Trim(FText.substr(FPos, equals - FPos));
    if (node.Name.empty() || node.Name.find_first_of(u"()") != String::npos) Malformed();
    FPos = equals + 1;
    if (Next() == u'(') {
      while (Next() == u'(') node.Children.push_back(Read(depth + 1));
      if (FText[FPos] != u')') Malformed();
    } else {
      const size_t end = FText.find(u')', FPos);
      if (end == StringView::npos) Malformed();
      node.Value = Trim(FText.substr(FPos, end - FPos));
      FPos = end;
    }
    ++FPos;
    return node;
  }

  StringView FText;
  size_t FPos = 0;
};

void CollectAddresses(const TNode& node, std::vector<const TNode*>& into) {
  if (SameText(node.Name, u"ADDRESS")) {
    into.push_back(&node);
  } else if (!SameText(node.Name, u"CONNECT_DATA")) {
    for (const TNode& child : node.Children) CollectAddresses(child, into);
  }
}

void CollectDescriptions(const TNode& node, std::vector<const TNode*>& into) {
  if (SameText(node.Name, u"DESCRIPTION_LIST"))
    for (const TNode& child : node.Children) CollectDescriptions(child, into);
  else
    into.push_back(&node);
}

// Program, host and user for the listener's log, without what would end the descriptor early.
String IdentityForListener() {
  const auto plain = [](const AnsiString& text) {
    String value = FromUtf8(text);
    std::erase_if(value, [](char16_t c) { return c <= u' ' || c == u'(' || c == u')' || c == u'='; });
    return value;
  };
  const TClientIdentity& client = ClientIdentity();
  return u"(CID=(PROGRAM=" + plain(client.Program) + u")(HOST=" + plain(client.Host) + u")(USER=" +
         plain(client.User) + u"))";
}

int PortOf(const String& text) {
  const auto port = TryStrToInt(text);
  if (!port || *port < 1 || *port > 65535) throw Exception(Format(u"Invalid port: %s", text));
  return *port;
}

AnsiString Describe(const String& connectData, const String& protocol, const String& host, int port) {
  return ToUtf8(u"(DESCRIPTION=(CONNECT_DATA=" + connectData + IdentityForListener() +
                u")(ADDRESS=(PROTOCOL=" + protocol + u")(HOST=" + host + u")(PORT=" + IntToStr(port) +
                u")))");
}

void AddDescription(const TNode& description, std::vector<TServerTarget>& targets) {
  std::vector<const TNode*> addresses;
  CollectAddresses(description, addresses);
  String connectData;
  const TNode* wanted = description.Find(u"CONNECT_DATA");
  if (wanted)
    for (const TNode& child : wanted->Children)
      if (!SameText(child.Name, u"CID")) connectData += child.ToText();
  for (const TNode* address : addresses) {
    String protocol = address->ValueOf(u"PROTOCOL");
    if (protocol.empty()) protocol = u"TCP";
    const String port = address->ValueOf(u"PORT");
    TServerTarget target{protocol, address->ValueOf(u"HOST"), port.empty() ? 1521 : PortOf(port), {}};
    if (wanted) target.ConnectData = Describe(connectData, protocol, target.Host, target.Port);
    targets.push_back(std::move(target));
  }
}

}  // namespace

std::vector<TServerTarget> TNetServerAddress::Targets(const String& server) {
  std::vector<TServerTarget> targets;
  const String text = Trim(server);
  if (text.starts_with(u'(')) {
    const TNode root = TDescriptorReader(text).ReadAll();
    std::vector<const TNode*> descriptions;
    CollectDescriptions(root, descriptions);
    for (const TNode* description : descriptions) AddDescription(*description, targets);
    if (targets.empty()) throw Exception(u"The connect descriptor has no address");
    return targets;
  }
  TNetServerAddress address;
  address.SetFullInfo(true);
  address.SetServerInfo(text.starts_with(u"//") ? text.substr(2) : text);
  const String data = address.ServiceName().empty() ? u"(SID=" + address.SID() + u")"
                                                    : u"(SERVICE_NAME=" + address.ServiceName() + u")";
  const int port = PortOf(address.Port());
  targets.push_back(
      {address.Protocol(), address.Host(), port, Describe(data, address.Protocol(), address.Host(), port)});
  return targets;
}

}  // namespace tervak
