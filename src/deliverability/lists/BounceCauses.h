// What the codes of bounces mean. "BouncesDef.dat" of the application-data folder groups them into causes; it is
// renewed by the online services.
//
//   [Causes]
//   0=rc_NoMailbox¤hard¤511,5.1.1¤cfg      name, kind, codes, whether people may set when it expires
//
// A code such as "5.7" stands for all that begin so ("5.7.606") and have no cause of their own.
//
// The name is the key of the text that people see, and that of the cause's setting (see RoutingBounces.h). Fields are
// form-encoded: "%", "+" and "¤" inside one are escaped.
#pragma once
#include <string>
#include <string_view>
#include <vector>

struct TBounceCause {
  std::string Name;
  std::vector<std::string> Codes;
  bool Hard = false; // the address will never work; all others pass
  bool Configurable = true;
};

class TBounceCauses {
public:
  /// Collects the codes that no other cause has. Always the last one, never in the file.
  static constexpr std::string_view OtherCause = "rc_Other";
  /// The code that stands for a bounce of a campaign without one.
  static constexpr std::string_view NoCode = "-100";

  /// What such a file says, without OtherCause.
  static std::vector<TBounceCause> ReadCauses(std::string_view text);
  /// A missing file gives no causes at all; lines that are none are skipped. Throws EFileError.
  void LoadBouncesDef(const std::string &applicationData);
  void SaveBouncesDef(const std::string &applicationData) const;

  const std::vector<TBounceCause> &Causes() const { return causes_; }
  /// True when there was such a cause.
  bool Remove(std::string_view name);
  /// The name of the cause that has the code, the last one when several have; empty when none does.
  std::string GetCauseText(std::string_view code) const;
  /// Those of the present bounces join the causes that they belong to, each by itself.
  void SetPresentCodes(const std::vector<std::string> &codes);

private:
  std::vector<TBounceCause> causes_;
};
