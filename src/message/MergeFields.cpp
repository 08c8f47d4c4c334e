/*
 * Finds the fields between braces in a message's texts, judges them against the snapshot's
 * columns, references and system variables, and rewrites them where a name changes or markup
 * splits it. FieldsOf is the scanner beneath most of this and hands out views, so the scanned text
 * must outlive them. The checks for fields without a value and for references without readers walk
 * the shown parts of a message, then follow the references named there into their contents. Letter
 * case plays no part in matching columns and variables.
 */
#include "message/MergeFields.h"
#include "data/DataContents.h"
#include "message/FieldWalk.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlParser.h"
#include "message/HtmlTokens.h"
#include "message/TrackingUrls.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <functional>
#include <unordered_map>
#include <unordered_set>

namespace {

// In the order of SystemVariable and in lower case: SystemVariableNamed casts a position in this
// array to the enum, so a new name needs the same place in both.
constexpr std::array<std::string_view, 18> VariableNames = {
    "date",         "day",          "month",          "year",       "dayname", "monthname",
    "message-id",   "messageproof", "webcopydatanum", "webcopykey", "calclng", "list-unsubscribe",
    "campaignname", "time",         "routingid",      "timehms",    "dateymd", "recipientcount"};

/// What only Outlook reads: the page between "<!--[if mso]>" and "<![endif]-->".
std::string_view PageInComment(std::string_view comment) {
  const size_t start = comment.find("]>"), end = comment.rfind("<![");
  if (!IsConditionalComment(comment) || start == std::string_view::npos) return {};
  // In "<!--[if mso]><p>Hi</p><![endif]-->" start is 11 and end 22, which gives the nine
  // characters from 13 on. Without a closing mark, npos as the count takes the rest.
  return comment.substr(start + 2, end == std::string_view::npos || end < start + 2 ? end : end - start - 2);
}

/// Hands over what a reader of the HTML may see, in pieces. `depth`: a stranger's page may have any number of comments within each
/// other.
void ForEachShown(std::string_view html, const std::function<void(std::string_view)> &handle, int depth = 0) {
  // Bounds the recursion: comments are opened at depths 0 to 7, and one met at depth 8 is treated
  // like any other piece. A comment that isn't conditional yields an empty page and so disappears.
  constexpr int deepest = 8;
  bool inScript = false, inStyle = false;
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) {
    // The opening tag hides itself as well; the closing tag clears the flag before the test below.
    if (item.Tag == HtmlTag::SCRIPT) inScript = item.Kind == HtmlItemKind::OpeningTag;
    if (item.Tag == HtmlTag::STYLE) inStyle = item.Kind == HtmlItemKind::OpeningTag;
    if (item.Kind == HtmlItemKind::Comment && depth < deepest)
      ForEachShown(PageInComment(item.Source), handle, depth + 1);
    else if (!inScript && !inStyle) handle(item.Source);
  });
}

/// Of the message without what some people alone read.
void ForEachShownPart(const TMessageSnapshot &campaign, const std::function<void(std::string_view)> &handle) {
  handle(campaign.Text);
  if (campaign.Signature) handle(campaign.Signature->Text);
  if (!campaign.HasHtml) return;
  ForEachShown(campaign.Html, handle);
  if (campaign.Signature) ForEachShown(campaign.Signature->Html, handle);
}

/// The words beside a brace without its other one: "{Name" of "Hello {Name, how are you", and "Name}".
std::vector<std::string> UnfinishedFieldsOf(std::string_view text) {
  std::vector<std::string> fields;
  for (size_t open = text.find('{'); open != std::string_view::npos; open = text.find('{', open + 1)) {
    const size_t end = std::min(text.find_first_of("{}", open + 1), text.size());
    if (end < text.size() && text[end] == '}') continue;
    const std::string rest = DecodeEntities(text.substr(open, end - open));
    // The search starts behind the brace, which is itself in the stop list: in "{Name, how" the
    // comma at 5 leaves "{Name". A lone "{" has size 1 and is dropped.
    const std::string word = rest.substr(0, rest.find_first_of(" \t\r\n,.;:!?'\"<>(){=", 1));
    if (word.size() > 1) fields.push_back(word);
  }
  size_t from = 0; // behind the brace before
  for (size_t at = text.find_first_of("{}"); at != text.npos; from = at + 1, at = text.find_first_of("{}", from)) {
    // A "}" is left over when the brace before it isn't "{"; `from` is 0 while there was none. In
    // "Dear Name}" the last separator is at 4, so "Name}" is noted.
    if (text[at] == '{' || (from && text[from - 1] == '{')) continue;
    const std::string before = DecodeEntities(text.substr(from, at - from));
    const std::string word = before.substr(before.find_last_of(" \t\r\n,.;:!?'\"<>()=/-") + 1);
    if (!word.empty()) fields.push_back(word + "}");
  }
  return fields;
}

/// The references that the message shows, also those within the contents of others.
std::vector<const TReference *> UsedReferences(const TMessageSnapshot &campaign) {
  if (!campaign.References) return {};
  std::vector<std::string_view> texts;
  for (const auto &line : campaign.HeaderLines) texts.emplace_back(line.second);
  ForEachShownPart(campaign, [&](std::string_view piece) { texts.push_back(piece); });
  return ReferencesIn(texts, *campaign.References);
}

} // namespace

// An unknown name gives the end of the array, position 18, which is SystemVariable::None.
SystemVariable SystemVariableNamed(std::string_view name) {
  const std::string lower = LowerText(name);
  return static_cast<SystemVariable>(std::find(VariableNames.begin(), VariableNames.end(), lower) -
                                     VariableNames.begin());
}

// The result holds views into `text`. "{a{b}" gives only "b", since the second "{" ends the first
// attempt and the search resumes on it; "{}" gives an empty field, and a last "{" without a
// partner ends the search.
std::vector<std::string_view> FieldsOf(std::string_view text) {
  std::vector<std::string_view> fields;
  for (size_t open = text.find('{'); open != std::string_view::npos;) {
    const size_t end = text.find_first_of("{}", open + 1);
    if (end == std::string_view::npos) break;
    if (text[end] == '}') fields.push_back(text.substr(open + 1, end - open - 1));
    open = text.find('{', end);
  }
  return fields;
}

std::string WithoutColumns(std::string_view text) {
  std::string without;
  for (const std::string_view field : FieldsOf(text)) { // views of the text
    if (field.starts_with('$') || field.starts_with('*') || BeginsNoCase(field, "ref_")) continue;
    // Counted from the rest of the text, whose start moves with every removal. "Hi {Name}!" has
    // the field at 4: "Hi {" is copied and "}!" remains, so the braces survive as "{}".
    const size_t at = static_cast<size_t>(field.data() - text.data());
    without += text.substr(0, at);
    text.remove_prefix(at + field.size());
  }
  return without.append(text);
}

std::vector<const TReference *> ReferencesIn(const std::vector<std::string_view> &texts, const TReferences &all) {
  std::vector<const TReference *> used;
  std::unordered_map<std::string, const TReference *> unseen; // a stranger's message may name tens of thousands
  // Of several references with the same ID the first wins. Each leaves this map once it is found,
  // so references that name each other can't go round for ever.
  for (const TReference &reference : all.Items) unseen.try_emplace(LowerText(reference.ID()), &reference);
  const auto find = [&](std::string_view text) {
    for (const std::string_view field : FieldsOf(text)) {
      const auto found = unseen.find(LowerText(DecodeEntities(field)));
      if (found == unseen.end()) continue;
      used.push_back(found->second);
      unseen.erase(found);
    }
  };
  for (const std::string_view text : texts) find(text);
  // `used` grows while its contents are searched, hence the index: an iterator would not survive
  // the push_back in `find`.
  for (size_t i = 0; i < used.size(); ++i)
    for (const TContenu &content : used[i]->Contents) find(content.Text);
  return used;
}

std::string WithoutMarks(std::string text) {
  // Where char is signed, bytes above 127 are negative: without "c > 0" every UTF-8 letter beyond
  // ASCII would be lost.
  std::erase_if(text, [](char c) { return c > 0 && c < ' ' && c != '\t' && c != '\r' && c != '\n'; });
  if (text.find(MarkedLinkStart) == text.npos && text.find(MarkedLinkEnd) == text.npos) return text;
  std::string out;
  for (const char c : text) {
    out += c;
    for (const std::string_view mark : {MarkedLinkStart, MarkedLinkEnd})
      if (out.ends_with(mark)) out.resize(out.size() - mark.size()); // what is left may make another one
  }
  return out;
}

std::string WithWholeFields(std::string_view html) {
  const auto isTakenApart = [html] {
    for (size_t open = html.find('{'); open != html.npos; open = html.find('{', open + 1))
      if (const size_t next = html.find_first_of("{}<", open + 1); next != html.npos && html[next] == '<') return true;
    return false;
  };
  if (!isTakenApart()) return std::string(html);
  // Only tags that change the look of words may move around a name. Any other tag, such as the end
  // of a table cell, stops the search and leaves the field as it is.
  const auto isLook = [](const THtmlToken &token) {
    return IsOneOf(token.Name, {"a", "b", "big", "code", "em", "font", "i", "ins", "mark", "s", "small", "span",
                                "strike", "strong", "sub", "sup", "u"});
  };
  const std::vector<THtmlToken> tokens = HtmlTokens(html);
  std::string out;
  for (size_t i = 0; i < tokens.size(); ++i) {
    std::string_view text = html.substr(tokens[i].From, tokens[i].To - tokens[i].From);
    while (tokens[i].Kind == HtmlTokenKind::Text) {
      const size_t open = text.rfind('{');
      if (open == text.npos || text.find('}', open) != text.npos) break;
      // Tags met ahead of the name's first text go before the field, later ones behind it.
      // "{<b>Name</b>}" collects "<b>", "Name" and "</b>", and comes out as "<b>{Name}</b>".
      std::string name(text.substr(open + 1)), before, behind;
      size_t next = i + 1, end = text.npos;
      std::string_view part;
      for (; next < tokens.size(); ++next) {
        part = html.substr(tokens[next].From, tokens[next].To - tokens[next].From);
        if (tokens[next].Kind != HtmlTokenKind::Text) {
          if (!isLook(tokens[next])) break;
          (name.empty() ? before : behind) += part;
        } else if ((end = part.find_first_of("{}")) == part.npos) name += part;
        else break;
      }
      // Nothing has been written or skipped so far, so giving up here leaves the text as it was,
      // to be appended whole below the loop.
      if (end == text.npos || part[end] == '{' || TrimView(name).empty()) break;
      name += part.substr(0, end);
      out.append(text.substr(0, open)).append(before).append("{" + name + "}").append(behind);
      i = next;
      text = part.substr(end + 1); // where another one may begin
    }
    out += text;
  }
  return out;
}

std::string RenameField(std::string_view text, std::string_view oldName, std::string_view newName, bool html) {
  std::string out;
  size_t from = 0;
  for (const auto field : FieldsOf(text)) {
    if (!EqualNoCase(html ? DecodeEntities(field) : std::string(field), oldName)) continue;
    // Counted from the start of the whole text. Only what lies between the braces is replaced, so
    // these are copied with the text around them.
    const auto at = static_cast<size_t>(field.data() - text.data());
    out.append(text.substr(from, at - from)).append(html ? HtmlToText(newName) : newName);
    from = at + field.size();
  }
  return out.append(text.substr(from));
}

bool IsOfRecipient(SystemVariable variable) {
  switch (variable) {
  case SystemVariable::MessageId:
  case SystemVariable::MessageProof:
  case SystemVariable::WebCopyDataNum:
  case SystemVariable::WebCopyKey:
  case SystemVariable::CalcLng:
  case SystemVariable::ListUnsubscribe: return true;
  default: return false;
  }
}

// Without "$" or "*" a field must name a column or a reference. Behind either sign every name
// counts that is no system variable, so "{*name}" passes and "{$date}" doesn't; of the system
// variables only "{$calclng}" passes.
bool CheckTovarellePersoField(std::string_view written, const TMessageSnapshot &campaign) {
  const std::string field = DecodeEntities(written);
  if (field.size() < 2 || (field[0] != '$' && field[0] != '*'))
    return ColumnNamed(campaign, field) >= 0 || (campaign.References && campaign.References->GetReferenceWithID(field));
  const SystemVariable variable = SystemVariableNamed(std::string_view(field).substr(1));
  return variable == SystemVariable::None || (variable == SystemVariable::CalcLng && field[0] == '$');
}

std::vector<std::string_view> MergeFieldsOf(std::string_view text, const TMessageSnapshot &campaign) {
  auto fields = FieldsOf(text);
  std::erase_if(fields, [&](std::string_view field) { return !CheckTovarellePersoField(field, campaign); });
  return fields;
}

std::vector<std::string> FieldsWithoutValue(const TMessageSnapshot &campaign) {
  std::vector<std::string> names;
  // Tells at once whether a name was met before, while `names` keeps the order in which they
  // appear.
  std::unordered_set<std::string> known; // a stranger's page may have any number
  const auto add = [&](const std::string &name) {
    if (known.insert(name).second) names.push_back(name);
  };
  const auto look = [&](std::string_view text) {
    for (const std::string &field : UnfinishedFieldsOf(text)) add(field);
    for (const std::string_view written : FieldsOf(text)) {
      const std::string name = DecodeEntities(written);
      // Variables have their values elsewhere; braces around code, such as styles in a comment, are no fields.
      const bool isField = !TrimView(name).empty() && name[0] != '$' && name[0] != '*' &&
                           name.find_first_of(":;<>=\r\n") == std::string::npos;
      // Gets the field as it is written, because the check decodes it itself: decoding twice would
      // turn "&amp;lt;" into "<".
      if (isField && !CheckTovarellePersoField(written, campaign)) add("{" + name + "}");
    }
  };
  for (const auto &line : campaign.HeaderLines) look(line.second);
  ForEachShownPart(campaign, look);
  for (const TReference *reference : UsedReferences(campaign))
    for (const TContenu &content : reference->Contents) ForEachShown(content.Text, look);
  return names;
}

std::vector<std::string> ReferencesWithoutReaders(const TMessageSnapshot &campaign) {
  // As TCompiledReferences finds them, by nothing but their captions.
  const auto isGone = [&](const TRegle &rule) { return rule.Field.empty() || campaign.Columns.Named(rule.Field) < 0; };
  // A single rule without its column is enough, even if the other rules of that content still
  // hold.
  const auto isFaulty = [&](const TContenu &content) {
    return content.Rules.empty() || std::any_of(content.Rules.begin(), content.Rules.end(), isGone);
  };
  std::vector<std::string> names;
  for (const TReference *reference : UsedReferences(campaign))
    if (std::any_of(reference->Contents.begin(), reference->Contents.end(), isFaulty)) names.push_back(reference->Name);
  return names;
}

TMessageColumns::TMessageColumns(std::vector<TMessageColumn> columns) : items_(std::move(columns)) {
  // try_emplace keeps the first of several columns with one caption, as Named promises.
  for (size_t i = 0; i < items_.size(); ++i) byName_.try_emplace(LowerText(items_[i].Caption), static_cast<int>(i));
}

int TMessageColumns::Named(std::string_view caption) const {
  const auto found = byName_.find(LowerText(caption));
  return found == byName_.end() ? -1 : found->second;
}

// A column that really bears the caption goes first. Only then does a name that FromHeader takes
// for one of addresses lead to the list's first column of that kind.
int ColumnNamed(const TMessageSnapshot &campaign, std::string_view caption) {
  if (caption.empty()) return -1;
  if (const int column = campaign.Columns.Named(caption); column >= 0) return column;
  return TDataContents::FromHeader(caption) == ContentKind::Email ? ColumnOfContent(campaign, ContentKind::Email) : -1;
}

std::string LikelyField(const TMessageSnapshot &campaign, std::string_view field) {
  const auto lettersOf = [](std::string_view name) {
    std::string letters = FoldText(name);
    std::erase_if(letters,
                  [](char letter) { return std::string_view(" _-{}").find(letter) != std::string_view::npos; });
    return letters;
  };
  if (!field.ends_with('}')) return ""; // it is unfinished
  const std::string letters = lettersOf(field);
  const auto column = std::ranges::find_if(
      campaign.Columns, [&](const TMessageColumn &each) { return lettersOf(each.Caption) == letters; });
  // Without the test for empty letters, a field such as "{-}" would match a column whose caption
  // is "_".
  return column == campaign.Columns.end() || letters.empty() ? "" : "{" + column->Caption + "}";
}

int ColumnOfContent(const TMessageSnapshot &campaign, ContentKind content) {
  for (size_t i = 0; i < campaign.Columns.size(); ++i)
    if (campaign.Columns[i].Content == content) return static_cast<int>(i);
  return -1;
}
