// What kind of addresses a list holds: spam traps, generic ones such as "info@", and the most frequent domains. The
// online service is told the numbers before a session, so that it can warn of a list of poor quality.
//
// The rules are in "qrrules.dat", renewed once a day from the service: sections [SPAMTRAPS] with a pattern a line, and
// [GENERICS] with the beginning of an address a line.
#pragma once
#include "engine/regex/RegExpr.h"
#include "message/TrackedLinks.h"
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

class TQualificationRules {
public:
  /// From the application-data folder, else what is delivered with the program. Throws EFileError.
  static TQualificationRules Load(const std::string &applicationData);
  explicit TQualificationRules(std::string_view text);
  /// What a download must hold to be rules.
  static bool IsDownloadlooksCorrect(std::string_view text);

  // The address in lower case
  bool IsSpamTrap(std::string_view address) const;
  bool IsGeneric(std::string_view address) const;

private:
  std::vector<TRegExpr> spamTraps_;
  std::vector<std::string> generics_; // sorted; none begins with another one
};

/// Counts while somebody goes through the addresses.
class TQualification {
public:
  /// Without rules only domains are counted.
  explicit TQualification(const TQualificationRules *rules) : rules_(rules) {}
  void Add(std::string_view address);

  int SpamTraps() const { return static_cast<int>(spamTraps_.size()); } // each address once
  int Generics() const { return generics_; }
  /// "[topten]" and the ten most frequent domains, a line each: domain TAB number.
  std::string TopTen() const;

private:
  const TQualificationRules *rules_;
  std::set<std::string> spamTraps_;
  int generics_ = 0;
  std::map<std::string, int, std::less<>> domains_;
  std::string lower_;
};

/// "[linksdomains]" and the domains that the links lead to, the most frequent first.
std::string LinkDomains(const TTrackedLinks &links);
