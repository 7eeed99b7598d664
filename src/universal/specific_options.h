// The option lines of a universal component: "Oracle.Direct=True". Every line is checked when it is stored,
// and gets its provider's name when it comes without one.
#pragma once

#include "tervak/universal/provider.h"

namespace tervak {

class TSpecificOptionsList : public TStrings {
 public:
  // `getProvider` answers for lines and names without a prefix; it raises when there is none.
  TSpecificOptionsList(TOptionsKind kind, std::function<const TUniProvider&()> getProvider)
      : FKind(kind), FGetProvider(std::move(getProvider)) {}
  TSpecificOptionsList(const TSpecificOptionsList&) = delete;
  TSpecificOptionsList& operator=(const TStrings& lines) {
    Assign(lines);
    return *this;
  }

  // Names may have a prefix. Both raise for a name that is no option.
  String GetValue(const String& name) const;  // as stored; "" when it is not, whatever the default
  void SetValue(const String& name, const String& value);

  void Put(size_t index, String line) override;
  int IndexOfName(StringView name) const override;

 protected:
  void InsertItem(size_t index, String line, void* object) override;

 private:
  struct TFound {
    String Prefix;  // as given, or the provider's name
    const TOption& Option;
  };
  TFound FindOption(const String& prefix, const String& name) const;
  String Normalize(const TOptionString& line) const;

  TOptionsKind FKind;
  std::function<const TUniProvider&()> FGetProvider;
};

}  // namespace tervak
