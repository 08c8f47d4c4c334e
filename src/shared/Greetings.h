// How people are addressed: "Mr.", "Madame" ... Nine greetings, each in a short and a long form that differ
// by language. Lists hold the text; the program works with the index.
#pragma once
#include <array>
#include <string>
#include <string_view>

enum class Greeting { None, Man, Woman, ManOrWoman, Men, Women, Couple, MenOrWomen, UnmarriedWoman };
constexpr int GreetingCount = 9;

/// The keys of the short and of the long text, joined by ";".
extern const std::array<const char *, GreetingCount> TabGreetingLabel;
void Get2LocCodeFromTabGreetingLabel(std::string_view entry, std::string &shortKey, std::string &longKey);

/// The option "UseShortGreeting": which form the operations below give.
void SetUseShortGreeting(bool useShort);

/// Empty for a greeting that doesn't exist.
std::string GetGreetingLabel(Greeting greeting);
/// What lists hold and grids show: the label, empty for none.
std::string GetGreetingToWriteInQV(Greeting greeting);
/// The greeting whose short or long text this is, without regard to letter case; none otherwise.
Greeting GetTCiviliteWithGreetingQV(std::string_view text);
/// For choices: "< None >", then the labels, in the order of the greetings.
std::array<std::string, GreetingCount> GreetingChoices();
