/*
 * Sees to it that a tracked message has a link by which people unsubscribe. PrepareUnsubscribing
 * works on the open campaign, asks where a person must decide, and has AddUnsubscribeLine write
 * the line into it; MessageToSend does the same to a snapshot without asking and leaves the
 * campaign alone. Both go through HtmlWithLine and TextWithLine, where UnsubscribePlaceholder
 * stands for the address of the page. WordsWithoutLine goes the other way and takes the line out
 * of a message.
 */
#include "sending/UnsubscribeLine.h"
#include "message/HtmlCharacters.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/TextOfHtml.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>
#include <utility>

namespace {

bool IsByService(UnsubscribeKind kind) {
  return kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed;
}

// Nothing is lacking without tracking, in a message with neither HTML nor text, or where the
// campaign wants no unsubscribing at all.
bool LacksLink(const TMessageSnapshot &message) {
  return message.Tracking.Active && (message.HasHtml || !TrimView(message.Text).empty()) &&
         message.Tracking.UsbKind != UnsubscribeKind::None && !message.Links.IsLinkForUSB();
}

/// A message that was once sent without tracking has a link to a mail in its place.
std::string WithPage(const std::string &text) {
  return WithMailsToUnsubscribe(text, [](const std::string &) { return std::string(UnsubscribePlaceholder); });
}

/// Templates bring it. Then it only lacks the page that it leads to.
bool HasLine(const std::string &text) {
  // A link to a mail counts as the line too, since WithPage puts the placeholder in its place
  // before the search.
  return PosFromNoCase(UnsubscribePlaceholder, WithPage(text)) != std::string::npos;
}

// FollowPages and WordsWithoutLine find the line again by these very characters. When the style
// changes, lines already written into campaigns are no longer recognised.
constexpr std::string_view
    LineStart = "<p align=\"center\" style=\"font-family: Arial, Helvetica, sans-serif; font-size: 12px\"><a href=\"",
    LineEnd = "</a></p>\r\n";
const std::string LineBegin = std::string(LineStart) + std::string(UnsubscribePlaceholder) + "\">";

/// In whatever language; else a person has written them.
bool AreOwnWords(std::string_view words) {
  // The words come out of HTML, so entities are decoded before they are compared. The whole must
  // be equal: a single word added by a person makes the line his own, and FollowPages leaves it as
  // it is.
  return std::ranges::any_of(Languages, [said = DecodeEntities(Trim(words))](std::string_view language) {
    return said == LocIn(language, "qsUnsubscribeLine");
  });
}

/// The line was added for other pages: a copy may be for another customer, whose people read another language.
void FollowPages(const TAutoLanguage &pages, std::string &html, std::string &text) {
  if (pages.Mode == DetectLanguage) return; // each colleague's program would say something else
  const std::string words = UnsubscribeWords(pages);
  // A miss is handed on: when start is npos, so are address and end. That is why checking end
  // alone is enough below, though begin is then a meaningless number.
  const size_t start = html.find(LineStart),
               address = start == html.npos ? start : html.find("\">", start + LineStart.size()),
               end = html.find("</a></p>", address);
  const size_t begin = address + 2;
  const bool isInHtml = end != html.npos && AreOwnWords(std::string_view(html).substr(begin, end - begin));
  if (isInHtml) html.replace(begin, end - begin, HtmlToText(words));
  // The next line is sought only after the replacement, so words of another length don't upset the
  // walk. At the last line the minimum is the size, and one more ends the loop.
  for (size_t at = 0; at < text.size(); at = std::min(text.find('\n', at), text.size()) + 1) {
    const std::string line = text.substr(at, text.find('\n', at) - at);
    const size_t link = line.find_first_of(isInHtml ? ":(" : ":"); // "(" when the text was made of the HTML
    // In "Unsubscribe: " with the placeholder behind it, link is 11 and these 11 letters are
    // exchanged. Before a "(" the blank stays, because only the trimmed length is replaced.
    if (link != line.npos && AreOwnWords(line.substr(0, link)) && HasLine(line))
      text.replace(at, Trim(line.substr(0, link)).size(), words);
  }
}

std::string HtmlWithLine(const std::string &html, const std::string &words) {
  if (HasLine(html)) return WithPage(html);
  const std::string line = LineBegin + HtmlToText(words) + std::string(LineEnd);
  const std::string lower = LowerText(html);
  // The line goes before the last closing body tag, else before the last closing html tag, else to
  // the end. The position is found in the lower-case copy but used in html, so LowerText must keep
  // the length.
  const size_t end =
      lower.rfind(lower.find("</body") == lower.npos ? "</html" : "</body"); // a page may have lost the first
  return end == std::string::npos ? html + "\r\n" + line : html.substr(0, end) + line + html.substr(end);
}

std::string TextWithLine(const std::string &text, const std::string &words) {
  // An empty text version stays empty: a line alone would make it look like a message of its own.
  if (TrimView(text).empty() || HasLine(text)) return WithPage(text);
  return TrimRightChars(text, "\r\n") + "\r\n\r\n" + words + ": " + std::string(UnsubscribePlaceholder) + "\r\n";
}

/// What people read where they would unsubscribe, and where else it leads: a banner can call itself "Unsubscribe".
std::vector<std::string> WordsThatUnsubscribe(const TMessageContent &content, const std::vector<TLinkPlace> &places) {
  std::vector<std::string> words;
  // The keys are the addresses of the records in content.Links, so the links must not change while
  // this map is in use. Places without a record gather under null, for which the loop below never
  // asks.
  std::map<const TTrackedLink *, std::vector<const TLinkPlace *>> placesOf;
  for (const TLinkPlace &place : places)
    if (!place.Text.empty()) placesOf[content.Links.Find(place.Address)].push_back(&place);
  for (const TTrackedLink &link : content.Links.Items()) {
    if (!link.Tracked || !link.Unsubscribe) continue;
    for (const TLinkPlace *place : placesOf[&link])
      words.push_back(place->IsPicture ? LocFormat("qsPictureCalled", place->Text) : place->Text);
    // The placeholder tells people nothing, so it is named only if no words were found so far. Any
    // other address is named along with its words.
    if (!IsSameLink(link.Url, UnsubscribePlaceholder) || words.empty()) words.push_back(link.Url);
  }
  return words;
}

/// "To unsubscribe, click here": the link that such a line means, with the line. One that says it itself is found by that.
std::vector<std::pair<std::string, const TLinkPlace *>> LinksOfLines(const std::string &html,
                                                                     const std::vector<TLinkPlace> &places) {
  // The text made from the HTML has the address of a link in this form, so the position found is
  // that of the address, not of the words that are clicked.
  const auto begin = [](const TLinkPlace &place) { return "( \"" + AddressInText(place.Address) + "\""; };
  std::vector<std::pair<std::string, const TLinkPlace *>> found;
  for (const std::string &line : StringToList(Replace(EditorHtml2Text(html, true), "\r", ""), '\n')) {
    if (!SaysUnsubscribe(line)) continue;
    std::vector<std::pair<size_t, const TLinkPlace *>> links; // by where they stand
    for (const TLinkPlace &place : places)
      if (const size_t at = place.Address.empty() ? line.npos : line.find(begin(place)); at != line.npos)
        links.emplace_back(at, &place);
    if (links.empty() ||
        std::ranges::any_of(links, [](const auto &link) { return SaysUnsubscribe(link.second->Text); }))
      continue;
    std::ranges::sort(links);
    // Takes the first link that has unsubscribing words before it. In "Read more (A), to
    // unsubscribe click here (B)" only "Read more" stands before A, so B is meant. In "Click here
    // (A) to unsubscribe" no link has them before it, and the last one is taken.
    const auto behind = std::ranges::find_if(
        links, [&](const auto &link) { return SaysUnsubscribe(std::string_view(line).substr(0, link.first)); });
    const TLinkPlace *meant = (behind == links.end() ? links.back() : *behind).second;
    found.emplace_back(Trim(std::string_view(line).substr(0, line.find(begin(*meant)))), meant);
  }
  return found;
}

/// By mail he does.
std::vector<std::string> WordsThatOnlySaySo(const TMessageContent &content, const std::vector<TLinkPlace> &places) {
  std::vector<std::string> words;
  const auto add = [&](const std::string &text, const TLinkPlace &place) {
    const TTrackedLink *link = content.Links.Find(place.Address);
    const bool unsubscribes =
        (link && link->Tracked && link->Unsubscribe) || IsSameLink(place.Address, UnsubscribePlaceholder);
    if (!unsubscribes && !IsMailToUnsubscribe(place.Address)) words.push_back(text + " (" + place.Address + ")");
  };
  for (const TLinkPlace &place : places)
    if (SaysUnsubscribe(place.Text)) add(place.Text, place);
  for (const auto &[line, place] : LinksOfLines(content.GetSource(), places)) add(line, *place);
  return words;
}

/// What the others are about stays with whoever wrote it.
bool MayUnsubscribe(const TLinkPlace &place) {
  // Only the link's own words count here. Links that LinksOfLines infers from the words around
  // them are warned of, but never changed.
  return SaysUnsubscribe(place.Text) && !IsSameLink(place.Address, UnsubscribePlaceholder) &&
         !IsMailToUnsubscribe(place.Address);
}

/// They do what they say from now on.
void LetLinksUnsubscribe(TMessageContent &content) {
  std::string html = content.GetSource();
  const std::vector<TLinkPlace> places = LinkPlaces(html);
  // Places are addressed by their number, not by their position in the text: each new address
  // shifts what follows, but the numbers hold as long as the count of links does.
  for (size_t i = 0; i < places.size(); ++i)
    if (MayUnsubscribe(places[i])) html = WithAddressAt(html, i, UnsubscribePlaceholder, content.CorrectHtmlLinksSep);
  content.SetSource(html); // a text version of its own gets the line: other links there may have the same address
}

/// Warns of them; empty without any.
std::string NamesWithoutDeed(const TMessageContent &content) {
  const std::vector<std::string> words = WhatUnsubscribesNobody(content);
  return words.empty() ? "" : LocFormat("qsUnsubscribesNobody", NamesOf(words)) + "||";
}

/// Whom a click blocks is for this person to say, not for whoever wrote the campaign.
bool ConfirmGivenLink(TSession &session, TSendDialogs &dialogs) {
  TCampaign &campaign = session.Campaign;
  const std::vector<TLinkPlace> places = LinkPlaces(campaign.Content.GetSource());
  // Empty when no tracked link is marked for unsubscribing; then there is nothing to confirm.
  // Otherwise only a clear yes lets the send go on, and a closed dialog stops it like a no.
  if (const std::vector<std::string> words = WordsThatUnsubscribe(campaign.Content, places); !words.empty()) {
    const TAct act = AskAct(session.Ask, {.text = NamesWithoutDeed(campaign.Content) +
                                                  LocFormat("qsGivenUnsubscribeLink", AllNamesOf(words)),
                                          .caption = Loc("qsDialogCaptionAttention"),
                                          .acts = {"qsGivenUnsubscribeLinkYes", "qsAddUnsubscribeLineNo"},
                                          .enterLeaves = true});
    if (act == "qsAddUnsubscribeLineNo") dialogs.ShowPlace(SendPlace::Links);
    if (act != "qsGivenUnsubscribeLinkYes") return false;
  }
  return true;
}

void KeepChosenLink(TCampaign &campaign) {
  campaign.Content.Change([](TMessageRecords &message) { // others may come into the message one day
    // The loop runs over a copy, because its body changes the records that it would otherwise be
    // walking through.
    for (const TTrackedLink &link : std::vector<TTrackedLink>(message.Links.Items()))
      if (!link.Tracked) message.Links.UnsubscribeTrackedLink(link.Url, false);
  });
  // With this the matter is settled: PrepareUnsubscribing asks again only if
  // OwnerOfUnsubscribePage names somebody.
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.IsLinkGiven = false; });
}

} // namespace

bool SaysUnsubscribe(std::string_view words) {
  // Stems, so that one sign covers many forms: "abmeld" is in "abmelden" and in "Abmeldung", "no
  // longer w" in "no longer want" and in "no longer wish". They are sought in folded text, so a
  // new sign must be written like these, in small letters without accents.
  constexpr std::string_view signs[] = {
      "unsubscri",           "opt out",         "opt-out",         "abmeld",
      "abbestell",           "desinscri",       "desabo",          "de baja",
      "plus recevoir",       "plus etre",       "no longer w",     "not wish to rec",
      "not want to rec",     "stop receiving",  "leave this list", "remove me",
      "nicht mehr erhalten", "keine weiteren",  "austragen",       "desea recibir mas",
      "no desea recibir",    "dejar de recibir"};
  const std::string said = FoldText(words);
  return std::ranges::any_of(signs, [&](std::string_view sign) { return said.find(sign) != said.npos; });
}

std::vector<std::string> WhatUnsubscribesNobody(const TMessageContent &content) {
  return WordsThatOnlySaySo(content, LinkPlaces(content.GetSource()));
}

TMessageSnapshot MessageToSend(const TSession &session) {
  TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  // Comes before the check for a link, because a message that already has its line must follow the
  // language of the pages as well.
  FollowPages(message.Language, message.Html, message.Text);
  if (!LacksLink(message)) return message;
  // LacksLink has ruled out None, so what is changed here is a kind that works without the
  // service; ServiceConfirmed stays.
  if (!IsByService(message.Tracking.UsbKind)) message.Tracking.UsbKind = UnsubscribeKind::Service;
  const std::string words = UnsubscribeWords(message.Language);
  if (message.HasHtml) message.Html = HtmlWithLine(message.Html, words);
  message.Text = TextWithLine(message.Text, words);
  message.Links.AddTrackedLink(UnsubscribePlaceholder, true);
  return message;
}

/// Where people unsubscribe by mail, as without tracking, the placeholder stands again, in whatever language that was.
static std::string WithPlaceholder(std::string_view text) {
  std::string changed;
  // Each turn copies what stands before the address, then the placeholder or the address itself,
  // and cuts both off the front. Only a mail link with "?subject=" is exchanged; a plain contact
  // address stays. As end is at least seven characters behind at, the loop always moves on.
  for (size_t at = text.find("mailto:"); at != text.npos; at = text.find("mailto:")) {
    const size_t end = std::min(text.find_first_of("\"'<> \r\n", at), text.size());
    const bool unsubscribes = text.substr(at, end - at).find("?subject=") != text.npos;
    changed.append(text.substr(0, unsubscribes ? at : end)) += unsubscribes ? UnsubscribePlaceholder : "";
    text.remove_prefix(end);
  }
  return changed.append(text);
}

std::string WordsWithoutLine(const TMessageSnapshot &message) {
  std::string html = WithPlaceholder(message.Html), text = WithPlaceholder(TrimRightChars(message.Text, "\r\n"));
  const std::string words = WithoutColumns(text);
  // Compared while both versions still have the line. Were it cut from the HTML first, a text made
  // of that HTML would no longer be equal to it.
  if (std::ranges::any_of(TextsOfHtml(html),
                          [&](const std::string &own) { return TrimView(words) == TrimView(WithoutColumns(own)); }))
    text.clear(); // it says the same
  // LineBegin contains the placeholder, so this finds a line that led to a mail only because
  // WithPlaceholder ran before. Without a begin, end is npos too and nothing is erased.
  if (const size_t begin = html.find(LineBegin), end = html.find(LineEnd, begin); end != html.npos)
    html.erase(begin, end + LineEnd.size() - begin);
  if (text.ends_with(UnsubscribePlaceholder)) text.erase(text.rfind('\n') + 1); // npos + 1 is 0
  // The null character keeps the versions apart: "ab" with "c" must not give the same as "a" with
  // "bc".
  return TrimRightChars(html, "\r\n") + '\0' + TrimRightChars(text, "\r\n");
}

void AddUnsubscribeLine(TCampaign &campaign) {
  TMessageContent &content = campaign.Content;
  campaign.ChangePreferences([](TCampaignPreferences &settings) {
    int &kind = settings.Tracking.UnsubscribeKind;
    if (!IsByService(static_cast<UnsubscribeKind>(kind))) kind = static_cast<int>(UnsubscribeKind::Service);
  });
  const std::string words = UnsubscribeWords(campaign.Preferences.Language);
  content.SetBoth(content.HasHtml() ? HtmlWithLine(content.GetSource(), words) : content.GetSource(),
                  TextWithLine(content.GetText(), words));
  content.Change([](TMessageRecords &message) { message.Links.AddTrackedLink(UnsubscribePlaceholder, true); });
}

// False means that the send must not go on. First the line follows the language of the pages, then
// a missing link is added or asked for, and at last a link that came with the campaign is
// confirmed. The snapshot for LacksLink is taken after the first step, so it sees the changed
// message.
bool PrepareUnsubscribing(TSession &session, TSendDialogs &dialogs) {
  TCampaign &campaign = session.Campaign;
  std::string html = campaign.Content.GetSource(), text = campaign.Content.GetText();
  FollowPages(campaign.Preferences.Language, html, text);
  if (html != campaign.Content.GetSource() || text != campaign.Content.GetText()) campaign.Content.SetBoth(html, text);
  bool isOwnLine = false;
  if (LacksLink(session.Snapshot(BuildPurpose::Send))) {
    const bool isTextOnly = !campaign.Content.HasHtml();
    // A line from a template needs no question: AddUnsubscribeLine below then only gives it the
    // page and registers the link.
    if (!HasLine(isTextOnly ? campaign.Content.GetText() : campaign.Content.GetSource())) {
      TActQuestion question{.text = NamesWithoutDeed(campaign.Content) +
                                    LocFormat("qsAddUnsubscribeLine", UnsubscribeWords(campaign.Preferences.Language)),
                            .caption = Loc("qsDialogCaptionAttention"),
                            .acts = {"qsAddUnsubscribeLineYes"}};
      if (!isTextOnly) question.acts.push_back("qsAddUnsubscribeLineNo");
      if (std::ranges::any_of(LinkPlaces(campaign.Content.GetSource()), MayUnsubscribe))
        question.acts.insert(question.acts.begin(), "qsLetLinksUnsubscribe");
      const TAct act = AskAct(session.Ask, question);
      // Afterwards the HTML contains the placeholder, so AddUnsubscribeLine adds no second line
      // there; a text version without one still gets its own.
      if (act == "qsLetLinksUnsubscribe") LetLinksUnsubscribe(campaign.Content);
      else if (act != "qsAddUnsubscribeLineYes") {
        // An empty answer means that the dialog was closed, and then nobody is led to the links.
        if (act) dialogs.ShowPlace(SendPlace::Links);
        return false;
      }
      // The person has just decided about the link, so ConfirmGivenLink needn't ask a second time.
      // A line that a template brought doesn't set this.
      isOwnLine = true;
    }
    AddUnsubscribeLine(campaign);
  }
  if (!campaign.Content.TrackingActive) return true;
  if (!campaign.Preferences.Tracking.IsLinkGiven && TSenders(session).OwnerOfUnsubscribePage(campaign.Content).empty())
    return true;
  if (!isOwnLine && !ConfirmGivenLink(session, dialogs)) return false;
  KeepChosenLink(campaign);
  return true;
}
