/*
 * Judges from styles whether an element can be seen. Read cuts a style sheet into rules, and
 * AddRule keeps for each selector the strongest rule that sets "display". Hide weighs these
 * against the style in the tag itself, so the sheets have to be read first; a further call of Read
 * adds rules that count as standing later. IsTinySize and IsUnseen need no sheet and look at one
 * size or one style alone.
 */
#include "message/UnseenByStyles.h"
#include "message/HtmlTokens.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdint>
#include <optional>

namespace {

struct TDisplay {
  bool IsNone, IsImportant;
};

// Gives the "display" that holds at the end of the list, or nothing if none is set. Spaces are
// dropped first, so that "display : none" is found, too.
std::optional<TDisplay> DisplayIn(std::string_view looks) {
  std::optional<TDisplay> display;
  if (PosFromNoCase("display", looks) == std::string_view::npos) return display;
  for (const std::string &look : ParseTokens(Replace(LowerText(looks), " ", ""), ";")) {
    const std::string_view written = TrimView(look);
    if (!written.starts_with("display:")) continue;
    const bool isImportant = written.ends_with("!important");
    // The last one wins, but a plain one doesn't replace an important one: "display:block
    // !important; display:none" stays visible.
    if (!display || isImportant || !display->IsImportant)
      display = {.IsNone = written.starts_with("display:none"), .IsImportant = isImportant};
  }
  return display;
}

std::string WithoutComments(std::string_view styles) {
  std::string text = Replace(Replace(styles, "<!--", ""), "-->", ""), out;
  for (size_t from = 0; from < text.size();) {
    const size_t begin = std::min(text.find("/*", from), text.size()), end = text.find("*/", begin);
    out.append(text, from, begin - from);
    from = end == text.npos ? text.size() : end + 2;
  }
  return out;
}

} // namespace

bool IsTinySize(std::string_view size) {
  constexpr int64_t fewest = 4;
  const size_t digits = std::min(size.find_first_not_of("0123456789"), size.size());
  const int64_t number = converttoint(size.substr(0, digits), fewest);
  // Units larger than a pixel are known by their first letter: "3px" is tiny and "3em" is not, but
  // "0em" is, as zero is tiny in any unit.
  const bool isLargeUnit = digits < size.size() && std::string_view("ercvi").find(size[digits]) != size.npos; // "1em"
  return number == 0 || (number < fewest && !isLargeUnit);
}

bool IsUnseen(std::string_view style, bool isPicture) {
  // A small box hides its content only if what overflows is cut off and no padding widens it, so
  // all three are gathered over the whole style. A picture counts as cut from the start.
  bool isTiny = false, isCut = isPicture, hasRoom = false;
  for (const std::string &rule : ParseTokens(LowerText(style), ";")) {
    const size_t colon = std::min(rule.find(':'), rule.size());
    const std::string_view name = TrimView(std::string_view(rule).substr(0, colon));
    const std::string_view value = TrimView(std::string_view(rule).substr(std::min(colon + 1, rule.size())));
    const auto begins = [&](std::string_view beginning) { return value.starts_with(beginning); };
    if ((name == "display" && begins("none")) || (name == "visibility" && begins("hidden")) ||
        (name == "mso-hide" && begins("all")) ||
        (name == "opacity" &&
         (value == "0" || begins("0 ") || begins("0!") || begins("0%") || begins("0.0") || begins(".0"))))
      return true;
    isTiny |= IsOneOf(name, {"width", "height", "max-width", "max-height"}) && IsTinySize(value);
    isCut |= name.starts_with("overflow") && (begins("hidden") || begins("clip"));
    hasRoom |= !isPicture && name.starts_with("padding"); // pages keep the form of a film so
  }
  return isTiny && isCut && !hasRoom;
}

void TUnseenByStyles::Read(std::string_view styles) {
  if (PosFromNoCase("display", styles) == std::string_view::npos) return;
  const std::string text = WithoutComments(styles);
  std::string_view rest = text;
  while (!(rest = TrimView(rest)).empty()) {
    const bool isAt = rest.starts_with('@');
    // An at-rule ends with ";" as "@import" does, or has a block as "@media" does. Without such a
    // sign the last character is taken, and the rest is dropped as a whole.
    const size_t open = std::min(rest.find_first_of(isAt ? "{;" : "{"), rest.size() - 1);
    size_t end = open;
    // Runs to the brace that closes the block and counts those within, so "@media" is skipped with
    // its rules. A block that isn't closed ends with the text.
    for (int depth = rest[open] == '{'; depth > 0 && ++end < rest.size();)
      depth += rest[end] == '{' ? 1 : rest[end] == '}' ? -1 : 0;
    if (!isAt && end > open) AddRule(rest.substr(0, open), rest.substr(open + 1, end - open - 1));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
}

void TUnseenByStyles::AddRule(std::string_view selectors, std::string_view looks) {
  const auto display = DisplayIn(looks);
  if (!display) return;
  ++count_;
  for (const std::string &written : ParseTokens(std::string(selectors), ",")) {
    std::string_view selector = TrimView(written);
    const size_t last = selector.find_last_of(" \t\r\n>+~") + 1; // npos + 1 is 0
    const size_t sign = selector.find_first_of(".#", last);
    const bool isSimple = last == 0 && selector.find_first_of(":[*") == selector.npos &&
                          selector.find_first_of(".#", std::min(sign, selector.size() - 1) + 1) == selector.npos;
    if (!isSimple && display->IsNone) continue; // a text is rather told than missed
    selector = selector.substr(last, selector.find_first_of(":[", last) - last);
    // An id beats a class, and a class a name. A selector that isn't simple gets here only if it
    // shows something, and is filed under its last part with the highest kind: "div .hint
    // {display:block}" outdoes ".hint {display:none}" unless that is important.
    const int kind = !isSimple ? 3 : sign == selector.npos ? 0 : selector[sign] == '#' ? 2 : 1;
    const TRule rule{{display->IsImportant, kind, count_}, display->IsNone};
    const auto [known, isNew] = rules_.try_emplace(std::string(selector), rule);
    if (!isNew && known->second.Rank < rule.Rank) known->second = rule;
  }
}

bool TUnseenByStyles::Hide(std::string_view name, std::string_view tag) const {
  std::optional<TDisplay> own;
  const TRule *strongest = nullptr;
  const auto look = [&](const std::string &selector) {
    const auto found = rules_.find(selector);
    if (found != rules_.end() && (!strongest || strongest->Rank < found->second.Rank)) strongest = &found->second;
  };
  const bool hasRules = !rules_.empty();
  if (!hasRules && PosFromNoCase("display", tag) == std::string_view::npos) return false;
  if (hasRules) look(std::string(name));
  for (const THtmlAttribute &a : HtmlAttributes(tag)) {
    const std::string value(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom));
    if (a.Name == "style") own = DisplayIn(value);
    if (!hasRules || (a.Name != "class" && a.Name != "id")) continue;
    for (const std::string &word : ParseTokens(value, " ")) {
      const std::string selector = (a.Name == "id" ? "#" : ".") + Trim(word);
      look(selector);
      look(std::string(name) + selector);
    }
  }
  // The tag's own style beats the rules, unless the strongest rule is important and the own style
  // isn't.
  const bool isOverruled = strongest && std::get<0>(strongest->Rank) && !(own && own->IsImportant);
  return own && !isOverruled ? own->IsNone : strongest && strongest->Hides;
}
