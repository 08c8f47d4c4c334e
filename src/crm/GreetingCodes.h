// Greetings in the contact store are codes that no language changes: "M", "Mme" ... Older files hold words instead, and
// lists hold any spelling: "Greetings.dat" (assets, section [Greeting]) names the usual ones for each code, with "¤"
// between them.
#pragma once
#include "shared/Greetings.h"
#include <map>
#include <set>
#include <string>
#include <string_view>

class TCRM;

/// Empty for no greeting.
std::string GetGreetingToWriteInBase(Greeting greeting);
/// By code, or by the short or long text of the present language; none otherwise.
Greeting GetTCiviliteWithCodeGreeting(std::string_view value);
bool IsTabGreetingCode(std::string_view value);
/// The code for a word that older files hold. A word that nobody knows stays.
std::string GetNewCodeGreeting(std::string_view value);

/// Reads greetings of any spelling.
class TGreetingSpellings {
public:
  TGreetingSpellings(); // LoadMyListDecodeGreeting
  /// The code; empty for what is no greeting.
  std::string VerifyCivility(std::string_view value) const;

private:
  std::string WithoutTitles(std::string_view value) const;
  std::map<std::string, Greeting> known_;
  std::set<std::string> titles_;
};

/// Once for an installation: gives codes to the greetings of older files, in the store and in the kept filters.
void LaunchOneShotUpdateGreeting(TCRM &crm, const std::string &applicationData);
