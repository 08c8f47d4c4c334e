/*
 * Turns greetings into text of the interface's language and back. A greeting's number is its place
 * in TabGreetingLabel, whose entry holds two keys for Loc. One shared option picks the short or
 * the long text for display, while reading a text back tries both.
 */
#include "shared/Greetings.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <algorithm>
#include <atomic>

// The order must be that of the enum, whose number is the index here.
const std::array<const char *, GreetingCount> TabGreetingLabel = {
    "qsGreetingNone;qsGreetingNone",          "qsGreetingMr;qsGreetingMrL",
    "qsGreetingMme;qsGreetingMmeL",           "qsGreetingUnknown;qsGreetingUnknownL",
    "qsGreetingXMr;qsGreetingXMrL",           "qsGreetingXMme;qsGreetingXMmeL",
    "qsGreetingMrAndMme;qsGreetingMrAndMmeL", "qsGreetingXMrOrXMme;qsGreetingXMrOrXMmeL",
    "qsGreetingMiss;qsGreetingMissL",
};

namespace {

// Atomic, so that one thread may change the option while others make labels.
std::atomic<bool> useShortGreeting = true;

std::string GreetingText(int index, bool useShort) {
  std::string shortKey, longKey;
  Get2LocCodeFromTabGreetingLabel(TabGreetingLabel[index], shortKey, longKey);
  return Loc(useShort ? shortKey : longKey);
}

} // namespace

void Get2LocCodeFromTabGreetingLabel(std::string_view entry, std::string &shortKey, std::string &longKey) {
  // Without ";" the whole entry is the short key and the long key is empty.
  const size_t separator = std::min(entry.find(';'), entry.size());
  shortKey = entry.substr(0, separator);
  longKey = entry.substr(std::min(separator + 1, entry.size()));
}

void SetUseShortGreeting(bool useShort) { useShortGreeting = useShort; }

std::string GetGreetingLabel(Greeting greeting) {
  const int index = static_cast<int>(greeting);
  return index >= 0 && index < GreetingCount ? GreetingText(index, useShortGreeting) : "";
}

std::string GetGreetingToWriteInQV(Greeting greeting) {
  return greeting == Greeting::None ? "" : GetGreetingLabel(greeting);
}

Greeting GetTCiviliteWithGreetingQV(std::string_view text) {
  if (text.empty()) return Greeting::None;
  const std::string lower = LowerText(text);
  // Starts at 1, so the label of None isn't compared. When two greetings share a text, the lower
  // number wins. Accents count.
  for (int index = 1; index < GreetingCount; ++index)
    for (const bool useShort : {true, false})
      if (LowerText(GreetingText(index, useShort)) == lower) return static_cast<Greeting>(index);
  return Greeting::None;
}

std::array<std::string, GreetingCount> GreetingChoices() {
  std::array<std::string, GreetingCount> choices;
  for (int index = 0; index < GreetingCount; ++index) choices[index] = GetGreetingLabel(static_cast<Greeting>(index));
  choices[0] = "< " + choices[0] + " >";
  return choices;
}
