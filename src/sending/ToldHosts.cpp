/*
 * Finds the servers that learn something about a recipient when his message is shown. TToldHosts
 * walks through the HTML and hands attributes, styles and odd pieces of source to LookInto, which
 * fills hosts_. In a campaign's message only a text with a value of the recipient counts;
 * LookAtBuilt asks for no fields and takes the addresses as they are. HostsIn cuts the servers out
 * of a text. The result may also hold a whole address, where its server depends on a field.
 */
#include "sending/ToldHosts.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlParser.h"
#include "message/MergeFields.h"
#include "shared/Charsets.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>

namespace {

/// Pages and pictures begin with names of the languages that they are written in. Nobody loads them.
const std::string LanguageNames = "www.w3.org";

/// Style sheets may write "u\72l" or "u\rl" for "url".
std::string WithoutEscapes(std::string_view style) {
  constexpr size_t mostDigits = 6;
  std::string text;
  for (size_t i = 0; i < style.size(); ++i) {
    if (style[i] != '\\') {
      text += style[i];
      continue;
    }
    // Six digits at most, so the number fits an int. In "u\72l" they are "72", which gives "r",
    // and the "l" is left for the next round; in "u\72 l" the blank belongs to the escape and is
    // skipped.
    std::string_view digits = style.substr(i + 1, mostDigits);
    digits = digits.substr(0, digits.find_first_not_of("0123456789abcdefABCDEF"));
    i += digits.size();
    const std::string_view next = style.substr(std::min(i + 1, style.size()), 1);
    const bool isBlank = !next.empty() && std::string_view(" \t\r\n\f").find(next[0]) != std::string_view::npos;
    if (!digits.empty()) text += static_cast<char>(std::stoi(std::string(digits), nullptr, 16));
    else if (!isBlank) text += next; // itself
    if (digits.empty() || isBlank) ++i;
  }
  return text;
}

/// Pictures within the page are letters by chance, "//" too. Only those are taken out: whatever stands around may be a style.
std::string WithoutData(std::string_view text) {
  constexpr std::string_view mark = "base64,",
                             letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
  std::string rest;
  size_t from = 0;
  // The mark goes along with its letters: "data:x;base64,AB//C) b" becomes "data:x;) b".
  for (size_t at = PosFromNoCase(mark, text); at != text.npos; at = PosFromNoCase(mark, text, from)) {
    rest.append(text.substr(from, at - from));
    from = std::min(text.find_first_not_of(letters, at + mark.size()), text.size());
  }
  return rest.append(text.substr(from));
}

class TToldHosts {
public:
  explicit TToldHosts(const TMessageSnapshot &campaign) : campaign_(campaign) {
    // Of two texts with the same id the first counts. These pointers, like campaign_, need the
    // snapshot to outlive this object.
    if (campaign.References)
      for (const TReference &text : campaign.References->Items) texts_.try_emplace(LowerText(text.ID()), &text);
  }

  /// What some mail programs read in a comment is HTML as well, but for comments within.
  void LookAt(std::string_view html, bool isComment = false) {
    THTMLPARSER::Parse(html, [&](const THTMLITEM &item) {
      const std::string_view source = item.Source;
      // Behind <noembed>, say, browsers read no tags, and may see others within this one.
      const bool isTag = item.Kind == HtmlItemKind::OpeningTag;
      if (isTag) LookAtTag(item);
      if (isTag ? source.find('<', 1) != source.npos
                : item.Kind == HtmlItemKind::ClosingTag && source.find_first_of("{:/\\", 2) != source.npos)
        LookInto(WithoutData(source));
      if (item.Kind == HtmlItemKind::StyleText) {
        LookAtStyle(source);
        if (source.find('&') != source.npos) LookAtStyle(DecodeEntities(source)); // as within a drawing
      } else if (item.Kind == HtmlItemKind::Comment && isComment) {
        // A comment within a comment is searched as plain text, so LookAt goes no deeper than one
        // level.
        LookInto(source);
      } else if (item.Kind == HtmlItemKind::Comment) {
        // Starts behind the first ">", which ends a condition such as "[if mso]". Without one,
        // npos + 1 is 0 and the whole comment is read.
        LookAt(source.substr(std::min(source.find('>') + 1, source.size())), true);
      }
    });
  }
  void LookAtBuilt(std::string_view html) {
    isBuilt_ = true;
    LookAt(html);
  }
  const std::set<std::string> &Hosts() const { return hosts_; }

private:
  void LookAtTag(const THTMLITEM &tag) {
    const bool isLink = tag.Tag == HtmlTag::A || tag.Tag == HtmlTag::AREA;
    for (const TTAGPARAM &attribute : tag.Params()) {
      const auto is = [&](std::string_view name) { return EqualNoCase(attribute.Name, name); };
      if (is("alt") || is("title") || (isLink && is("href"))) continue; // tells something only about who follows it
      if (isBuilt_ && (BeginsNoCase(attribute.Name, "xmlns") || BeginsNoCase(attribute.Name, "data-"))) continue;
      constexpr std::string_view addresses[] = {"src",  "srcset", "background", "poster",  "data",
                                                "href", "lowsrc", "dynsrc",     "content", "xlink:href"};
      const bool isAddress = std::ranges::any_of(addresses, is);
      // A "data:" address asks no server, but srcset may list others behind it and is looked into
      // all the same. Attributes that hold no address are searched too, for hosts that they name.
      if (is("style")) LookAtStyle(attribute.Value);
      else if (!isAddress || is("srcset") || !BeginsNoCase(TrimView(attribute.Value), "data:"))
        LookInto(attribute.Value, isAddress);
    }
  }
  void LookAtStyle(std::string_view style) {
    // Escapes go first, else an escaped "base64," or "url" would not be found.
    const std::string text = WithoutData(WithoutEscapes(style));
    LookInto(text, PosFromNoCase("url", text) != text.npos || PosFromNoCase("@import", text) != text.npos);
  }

  /// Texts for some people and their values may be any part of an address.
  void LookInto(std::string_view value, bool isAddress = false) {
    // Without a brace a campaign's text has no field, and tells nothing about a recipient whatever
    // server it names.
    if (value.find_first_of(isBuilt_ ? "/\\:" : "{") == value.npos) return;
    std::string all(value);
    const std::vector<const TReference *> texts = TextsIn(value);
    // Put behind the value, not into it: that is enough to find fields and hosts, though it isn't
    // the address as sent.
    for (const TReference *text : texts)
      for (const TContenu &content : text->Contents) all += content.Text;
    if (!isBuilt_ && !HasValueOfRecipient(all)) return;
    std::set<std::string> named = HostsIn(all);
    // Asked before LanguageNames is taken out: a value that names only that one isn't unknown, and
    // must not be added below.
    const bool isNamed = !named.empty();
    named.erase(LanguageNames);
    hosts_.merge(named);
    const bool isOwn = BeginsNoCase(TrimView(value), "file:") || BeginsNoCase(TrimView(value), "cid:");
    // A recipient's field with "/a.png" behind it names no host and goes in whole. With "//pics/"
    // before the field only "pics" goes in, unless a text for some people is part of it.
    if (isAddress && !isOwn && !isBuilt_ && (!isNamed || !texts.empty()))
      hosts_.emplace(Trim(value)); // nobody knows where it leads
  }

  /// And those that their words name: a stranger's message may have ten thousands.
  std::vector<const TReference *> TextsIn(std::string_view value) const {
    constexpr size_t enough = 100;
    std::vector<const TReference *> found;
    const auto find = [&](std::string_view text) {
      for (const std::string_view field : FieldsOf(text))
        if (const auto known = texts_.find(LowerText(DecodeEntities(field)));
            known != texts_.end() && found.size() < enough && std::ranges::find(found, known->second) == found.end())
          found.push_back(known->second);
    };
    find(value);
    // By index, since `found` grows meanwhile with the texts named in texts. Each is taken once,
    // so two that name each other don't go round for ever.
    for (size_t i = 0; i < found.size(); ++i)
      for (const TContenu &content : found[i]->Contents) find(content.Text);
    return found;
  }

  bool HasValueOfRecipient(std::string_view text) const {
    return std::ranges::any_of(FieldsOf(text), [&](std::string_view field) {
      const std::string name = DecodeEntities(field);
      // A text is no value itself: LookInto has added its contents, and their fields are asked
      // here as well.
      const bool isText = texts_.contains(LowerText(name));
      const bool isVariable = name.size() > 1 && (name[0] == '$' || name[0] == '*');
      return !isText && ((isVariable && IsOfRecipient(SystemVariableNamed(name.substr(1)))) ||
                         CheckTovarellePersoField(field, campaign_));
    });
  }

  const TMessageSnapshot &campaign_;
  std::unordered_map<std::string, const TReference *> texts_; // for some, by their ids
  std::set<std::string> hosts_;
  bool isBuilt_ = false;
};

} // namespace

std::vector<std::string> HostsThatAreTold(std::string_view html, const TMessageSnapshot &campaign) {
  TToldHosts told(campaign);
  told.LookAt(html);
  for (const auto &added : {campaign.Signature, campaign.WebCopy}) // somebody else may have made them, too
    if (added) told.LookAt(added->Html);
  return {told.Hosts().begin(), told.Hosts().end()};
}

std::set<std::string> HostsIn(std::string_view address) {
  std::string all(address);
  std::erase_if(all, [](char c) { return c == '\t' || c == '\r' || c == '\n'; });
  // A scheme becomes "//", and the loop passes over any run of slashes: "https:\\host\a" turns
  // into "////host/a" and gives "host".
  for (const char *scheme : {"https:", "http:"}) all = ReplaceNoCase(all, scheme, "//");
  std::ranges::replace(all, '\\', '/');
  all = ReplaceNoCase(all, "file:///", "file:/"); // a path, which has no server
  std::set<std::string> hosts;
  for (size_t at = all.find("//"); at != all.npos; at = all.find("//", at)) {
    at = std::min(all.find_first_not_of('/', at), all.size());
    const std::string server = all.substr(at, std::min(all.find_first_of("/?#\"' <>()", at), all.size()) - at);
    // Here `at` is behind the slashes, so the next search finds a later pair or none.
    if (server.empty()) continue;
    const std::string host = ParseURL("http://" + server).Host;
    // What ParseURL finds no host in is kept as it stands, so that it still shows up in the
    // result.
    hosts.insert(host.empty() ? server : host);
  }
  return hosts;
}

std::set<std::string> ServersOf(std::string_view html) {
  // Declared first because `loaded` keeps a reference to it.
  const TMessageSnapshot none;
  TToldHosts loaded(none);
  loaded.LookAtBuilt(html);
  return loaded.Hosts();
}
