/*
 * Gathers what there is to tell about a campaign before it is sent, and decides which sections of
 * the checklist page appear and what their marks say. The constructor asks the session, the list
 * and the message once and keeps the answers, so a checklist describes the moment at which it was
 * made. ShowSection settles the sections of the page as a whole and hands the finer ones on by the
 * beginning of their name. ReplaceText then fills the marks in the texts from the same stored
 * answers. FieldToMend and PlaceOfLink serve the links of the page, which lead to the place where
 * something can be mended.
 */
#include "sending/Checklist.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/QualityCache.h"
#include "data/RowsWhere.h"
#include "message/HeaderFolding.h"
#include "message/HtmlParser.h"
#include "message/HtmlReferences.h"
#include "message/LinkPlaces.h"
#include "message/MsgBuilder.h"
#include "message/ObjectCache.h"
#include "message/PhysicalUrl.h"
#include "online/AccountTexts.h"
#include "online/LocalServers.h"
#include "recipients/Recipients.h"
#include "sending/DeadLinks.h"
#include "sending/FailedProviders.h"
#include "sending/MistypedContact.h"
#include "sending/RecipientWalk.h"
#include "sending/UnheardPeople.h"
#include "sending/UnsubscribeLine.h"
#include "sending/UsedServers.h"
#include "sending/smtp/SPAM.h"
#include "session/Senders.h"
#include "session/WebCopyLink.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Html.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Services.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace {

/// The bits of the menu that chooses what is looked at.
struct CheckFlag {
  // Each value is a bit of its own, because checks_ holds them together: 3 stands for recipients
  // and content.
  enum : int { Recipients = 1, Content = 2, Header = 4, SendParams = 8, Links = 16 };
};

// A message is light below the first limit and heavy from the second on. One of exactly 81,920
// bytes is therefore no longer light, while pictures of exactly that size don't yet bring the
// advice about them, which asks for more.
constexpr int64_t MediumSize = 81'920, LargeSize = 307'200; // bytes
constexpr int64_t SlowConnection = 5'600;                   // bytes a second
// All four are compared strictly: a timeout of 2 is accepted, 100 people are not yet many, and a
// pause count from 20 to 100 brings no advice.
constexpr int ShortestTimeout = 2, ManyPeople = 100, ShortPause = 20, LongPause = 100;
/// Mail servers listen there, the last two for people's mail programs.
constexpr int MailPorts[] = {25, 465, 587};

/// The page gives them the colours of the look.
constexpr std::string_view Good = "#008000", Careful = "#FF8000", Bad = "#FF0000";

// The text goes between the tags as it is, so it must already be fit for HTML. ReplaceText passes
// only numbers and a size.
std::string Marked(std::string_view colour, std::string_view text) {
  return fmt::format("<b><font color=\"{}\">{}</font></b>", colour, text);
}

/// Fields of the list stand for an address that the checks of a send judge for each recipient.
bool IsEmailOrField(const std::string &address) { return IsEmail(address) || address.find('{') != std::string::npos; }

bool IsMailPort(int port) { return std::find(std::begin(MailPorts), std::end(MailPorts), port) != std::end(MailPorts); }

// Fractions of a second are dropped: 307,200 bytes give 54 seconds, and less than 5,600 bytes give
// none. The hours aren't wrapped into days.
std::string DownloadTime(int64_t size) {
  const int64_t seconds = size / SlowConnection;
  return fmt::format("{:02} h {:02} m {:02} s", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

/// The texts for some that the message shows and that have links.
std::string TextsWithLinks(const TMessageSnapshot &message) {
  std::string names;
  // A snapshot may come without references, and the next line follows the pointer.
  if (!message.References) return names;
  for (const TReference *reference : ReferencesIn({message.Html}, *message.References))
    if (std::ranges::any_of(reference->Contents, [](const TContenu &content) {
          // One version with a link is enough, so each reference is named once, however many of
          // its versions have links.
          return PosFromNoCase("href=", content.Text) != std::string_view::npos;
        }))
      names += (names.empty() ? "" : ", ") + reference->Name;
  return names;
}

/// Adds the invented texts of a template that are still in the message: a whole text, or all that is between commas, as the
/// name of a company is before its address.
void AddInventedTexts(const std::string &html, std::vector<std::string> &found) {
  // Read at the first call and kept while the program runs. Without the file the list has nothing
  // to find, and that isn't an error.
  static const std::vector<std::string> invented =
      ParseTokens(ReadFileIfExists(AssetsFolder() + "Invented.txt").value_or(""), "\n");
  // Each piece of text between two tags is judged by itself, so an invented text that is divided
  // by a tag isn't recognised as a whole.
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) {
    if (item.Kind != HtmlItemKind::Text) return;
    // A full stop or comma at the end doesn't make the text another one: "Your company." is still
    // "Your company".
    const std::string text = TrimRightChars(Trim(item.Text()), ",.");
    const auto isIt = [&](const std::string &known) {
      // In "Your company, 12 Market Street" the name is found at 0 and ends at 12, where the comma
      // stands; the street starts at 14, after ", ". When nothing is found, end has wrapped round
      // and means nothing, so the test for npos has to come first.
      const size_t at = text.find(known), end = at + known.size();
      return at != std::string::npos && (at == 0 || text.substr(0, at).ends_with(", ")) &&
             (end == text.size() || text[end] == ',');
    };
    // The longest: "Your company, 12 Market Street" says more than "Your company".
    const std::string *longest = nullptr;
    // Of two with the same length the earlier in the file stays, since only a longer one takes its
    // place.
    for (const std::string &known : invented)
      if (isIt(known) && (!longest || known.size() > longest->size())) longest = &known;
    // A text gives one find at most, and what is already in the list isn't added again, so a name
    // that is repeated in the message is told once.
    if (longest && std::ranges::find(found, *longest) == found.end()) found.push_back(*longest);
  });
}

/// The grey pictures of the layouts, which stand where people put their own.
bool IsPlaceholder(const std::string &picture) {
  // Loaded once, with all their bytes, because pictures are compared by content: a placeholder
  // that was copied under another name is still recognised, and one that was edited no longer is.
  static const std::vector<std::string> placeholders = [] {
    std::vector<std::string> pictures;
    for (const std::string &file : GetFiles(AssetsFolder() + "Templates/Layouts/", "*.png", true))
      if (file.find("/Files/") != std::string::npos) pictures.push_back(ReadFile(file));
    return pictures;
  }();
  // A picture that can't be read counts as empty and so equals no placeholder that has any bytes.
  return std::ranges::count(placeholders, ReadFileIfExists(picture).value_or("")) > 0;
}

/// The bytes of those that travel with the message and that the program hasn't made smaller yet.
int64_t UntouchedPictures(const TCampaign &campaign) {
  TObjectCache copies(campaign.Folder);
  copies.ReadNames();
  const TQualityCache made(campaign.Folder);
  int64_t size = 0;
  for (const std::string &address : campaign.Content.EmbedList()) {
    // An address that stands for a file is measured there; for the others the copy in the
    // campaign's folder is taken.
    const auto path = PathOfReference(address);
    const std::string file = path ? *path : copies.FileOf(address);
    // A width above zero means that a smaller version was made, and such a picture no longer
    // counts. Files that don't exist are passed over before their size is asked.
    if (FileExists(file) && made.SizeOf(file).Width <= 0) size += FileSize(file);
  }
  return size;
}

// WithoutSelector takes the address out again by the first and the last quotation mark, so the two
// must change together.
std::string SelectorOf(const std::string &link) { return "a[href=\"" + link + "\"]"; }

/// What templates and the example campaign have for people to replace.
std::vector<std::string> SamplesIn(const TMessageContent &content) {
  // The order matters: FieldToMend leads to the first sample, so links come before pictures and
  // pictures before texts. Links and pictures are kept as selectors, invented texts as plain
  // words.
  std::vector<std::string> samples;
  for (const std::string &link : SampleLinks(content)) samples.push_back(SelectorOf(link));
  for (const std::string &picture : content.ObjList())
    if (const auto file = PathOfReference(picture); file && IsPlaceholder(*file))
      samples.push_back("img[src=\"" + picture + "\"]");
  AddInventedTexts(content.GetSource(), samples);
  return samples;
}

/// For the person: the text, where the link leads, or the picture's name.
std::string WithoutSelector(const std::string &sample) {
  // In a[href="sample"] the first quotation mark is at 7 and the last at 14, so 6 characters are
  // taken from 8 on. For a plain text without quotation marks these numbers mean nothing, but it
  // is returned before they are used.
  const size_t begin = sample.find('"') + 1, length = sample.rfind('"') - begin;
  if (!sample.starts_with("img[") && !sample.starts_with("a[")) return sample;
  const std::string address = sample.substr(begin, length);
  // Only pictures are shortened to the name of their file; a link is shown whole, even if it leads
  // to a file.
  const auto file = sample.starts_with("img[") ? PathOfReference(address) : std::nullopt;
  return file ? FileNameOf(*file) : address;
}

/// Inboxes show the first words of a message, whether it does or not.
std::string HiddenLine(const std::string &html) {
  // Blank or invisible characters that pad the line in the inbox. If they stayed, padding alone
  // would count as visible text and end the search, or would be reported as a hidden line.
  constexpr std::string_view Fillers[] = {"\u00A0", "\u034F", "\u200B", "\u200C", "\u00AD"};
  std::string line;
  HtmlTag around = HtmlTag::UNKNOWN;
  // Counts how deep the walk is inside a hidden element, by tags of the same name only. With a
  // hidden div that holds A, then an inner div with B, then C, the depth goes 1, 2, 1, 0 and the
  // line is "ABC"; other tags inside don't change it.
  int depth = 0;
  bool isSeen = false, isTitle = false;
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) {
    const bool opens = item.Kind == HtmlItemKind::OpeningTag, closes = item.Kind == HtmlItemKind::ClosingTag;
    // Once visible text has come, what is hidden further down no longer stands at the beginning,
    // so the rest is passed over.
    if (isSeen) return;
    // The title of the page is neither hidden text nor the first visible text, though the parser
    // reports it as text.
    if (item.Tag == HtmlTag::TITLE && (opens || closes)) isTitle = opens;
    // Lower case and without spaces, so that "Display: None" is found as well. Only the outermost
    // hidden element starts the count.
    if (opens && depth == 0 &&
        Replace(LowerText(item.StringbyName("style")), " ", "").find("display:none") != std::string::npos)
      around = item.Tag, depth = 1;
    else if (depth > 0 && item.Tag == around) depth += opens ? 1 : closes ? -1 : 0;
    // The tags had to be counted first; from here on only text matters.
    if (item.Kind != HtmlItemKind::Text || isTitle) return;
    std::string text = item.Text();
    for (const std::string_view filler : Fillers) text = Replace(text, filler, "");
    // Hidden pieces are put together as they come. Outside, a piece that is blank without its
    // fillers doesn't end the search, or the line breaks between tags would.
    if (depth > 0) line += text;
    else isSeen = !TrimView(text).empty();
  });
  return Trim(line);
}

std::string Joined(const std::vector<std::string> &texts) {
  std::string all;
  for (const std::string &text : texts) all += (all.empty() ? "" : ", ") + text;
  return all;
}

// Keeps the order, and adds from the others only what isn't there yet. Repeats within the first
// list stay: a, a with a, b, b gives a, a, b. Passing an empty first list therefore removes the
// repeats of the second.
std::vector<std::string> BothOf(std::vector<std::string> texts, const std::vector<std::string> &others) {
  std::set<std::string> known(texts.begin(), texts.end());
  for (const std::string &other : others)
    if (known.insert(other).second) texts.push_back(other);
  return texts;
}

// The person knows own files by their names, so "%20" becomes a space again in these, while
// addresses on the web stay as they are written. Decoding comes before the lists are joined,
// because BothOf compares the texts exactly.
std::vector<std::string> PicturesNotThere(const TMessageContent &content) {
  std::vector<std::string> missing = content.MissingObjects();
  for (std::string &address : missing)
    if (!IsExternal(address)) address = HTTPDecode(address, true);
  return BothOf(std::move(missing), {content.LostPictures().begin(), content.LostPictures().end()});
}

// The mark of omission comes on top of the allowed number: four texts with a limit of 3 give the
// first three and "…", and three texts are shown as they are.
std::string FirstOf(std::vector<std::string> texts, size_t most) {
  if (texts.size() > most) texts.resize(most), texts.emplace_back("…");
  return Joined(texts);
}

// Used only to walk over the addresses: the function proposes no change, and the result is
// dropped. Everything that isn't a link counts, and an address that occurs twice is listed twice.
std::vector<std::string> ObjectsIn(const std::string &html) {
  std::vector<std::string> objects;
  ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    if (!IsLink(place)) objects.emplace_back(address);
    return {};
  });
  return objects;
}

/// Who was asked about that mailbox just now knows it.
std::string UnheardToTell(const TSession &session) {
  // Empty also when there is a contact but the person was already asked about that mailbox, so the
  // sections on it stay away then. Capitals make no difference in the comparison.
  const std::string contact = UnheardContact(session);
  const std::vector<std::string> asked = UnreadMailboxes(session);
  return std::ranges::any_of(asked, [&](const auto &each) { return EqualNoCase(each, contact); }) ? "" : contact;
}

/// Links and pictures that nobody outside the sender's own network can open, as SelectInMessage finds them.
std::vector<std::string> OpenOnlyHere(const TMessageContent &content) {
  // Addresses without "http", such as mail links, can't lead to a server of the own network. The
  // placeholder for unsubscribing isn't a real address yet and is left out.
  const auto isHere = [](const std::string &address) {
    return BeginsNoCase(address, "http") && !BeginsNoCase(address, UnsubscribePlaceholder) &&
           LeadsToOwnNetwork(address);
  };
  // One more than is named, so that FirstOf can show that there are others.
  constexpr size_t enough = 4; // the page names three
  std::vector<std::string> found;
  for (const std::string &link : content.ContentLinks())
    if (found.size() < enough && isHere(link)) found.push_back(SelectorOf(link));
  // Embedded pictures travel with the message, so it doesn't matter where they came from.
  const auto &embedded = content.EmbedList();
  for (const std::string &picture : BothOf({}, ObjectsIn(content.GetSource())))
    if (found.size() < enough && isHere(picture) && !embedded.contains(picture))
      found.push_back("img[src=\"" + picture + "\"]");
  return found;
}

/// The unsubscribe link is followed too, but tells nothing of what people like.
bool HasFollowedLinks(const TMessageContent &content) {
  // The mark on a link counts only while tracking is active. The entry for the opening is kept
  // among the links but isn't one that people click, so it is left out.
  return content.TrackingActive && std::ranges::any_of(content.Links.Items(), [](const TTrackedLink &link) {
           return link.Tracked && !link.Unsubscribe && link.LinkId != TTrackedLinks::OpeningId;
         });
}

/// A send asks for the link then.
bool BringsWayOut(const TCampaign &campaign) {
  // Both are needed: the chosen kind of link has no effect here while tracking is off.
  return campaign.Content.TrackingActive &&
         campaign.Preferences.Tracking.UnsubscribeKind != static_cast<int>(UnsubscribeKind::None);
}

/// As people write it in the languages of the program, and addresses in English.
bool HasWayToUnsubscribe(const TMessageContent &content) {
  // Both versions are searched at once, and one hit in either is enough. The words are pieces
  // without accents, so that several forms fit: "sabonn" is in "désabonner" and "sinscri" in
  // "désinscrire", however the é is written.
  const std::string text = LowerText(content.GetSource() + content.GetText());
  return std::ranges::any_of(std::array{"unsub", "opt-out", "optout", "opt out", "sinscri", "sabonn", "abmeld",
                                        "abbestell", "austrag", "de baja", "cancelar la suscrip", "mailto:",
                                        // as the checklist itself proposes
                                        "no more messages", "ne plus recevoir", "keine nachrichten mehr",
                                        "no desea recibir"},
                             [&](const char *word) { return text.find(word) != text.npos; });
}

} // namespace

// Compares with the example header of every language, since a campaign may have begun as an
// example in another language than the present one. The values are returned as they stand in the
// campaign, not trimmed.
std::vector<std::string> SampleHeaderTexts(const THeaderInfos &header, bool usesOrganization) {
  std::vector<std::string> found;
  for (const std::string_view language : Languages) {
    const TIni sample = TIni::FromFile(AssetsFolder() + "Demo/" + std::string(language) + "/Header.ini");
    const auto compare = [&](const std::string &value, const char *section, const char *key) {
      // An empty field is no sample; a missing subject or sender has a section of its own. Blanks
      // at either end don't count as a change.
      const bool isSample = !value.empty() && Trim(value) == Trim(sample.ReadString(section, key));
      // A value may be the same in several languages, or in two fields, and is told once.
      if (isSample && std::find(found.begin(), found.end(), value) == found.end()) found.push_back(value);
    };
    compare(header.FromName, "From", "Name");
    compare(header.FromMail, "From", "Email");
    // An organization that the header doesn't use reaches nobody, so it isn't reported.
    if (usesOrganization) compare(header.Organization, "Others", "Organization");
    compare(header.Subject, "Others", "Subject");
  }
  return found;
}

/// Those that its present readers may get.
static std::vector<std::string> TextsForSomeIn(const TCampaign &campaign) {
  std::vector<std::string> names;
  for (const TReference *text : campaign.UsedTexts()) names.push_back(text->Name);
  return names;
}

/// The link of the message that leads to one of them; empty when they stand in its header.
static std::string LinkTo(const std::string &answers, const TMessageContent &content) {
  const THeaderInfos &header = content.HeaderInfos;
  // The addresses come as the one line that the page shows, and are taken apart again here.
  const std::vector<std::string> all = ParseTokens(answers, ", ");
  const auto isIn = [&](const std::string &text) {
    // It is enough that the address is somewhere in the text, so a mail link that goes on with a
    // subject is found too.
    return std::ranges::any_of(all, [&](const std::string &each) { return PosFromNoCase(each, text) != text.npos; });
  };
  // The header goes first: if one of the addresses stands there, the answer is empty, even when a
  // link has it as well. A campaign without HTML has no link to select.
  if (!content.HasHtml() || isIn(header.ReplyToMail) || isIn(header.CcMail) || isIn(header.ConfirmMail)) return "";
  const auto link = std::ranges::find_if(content.ContentLinks(), isIn);
  return link == content.ContentLinks().end() ? "" : SelectorOf(*link);
}

// Unlike HasFollowedLinks this counts the unsubscribe link too, since it also leads through the
// service.
bool HasLinksOfService(const TMessageContent &content) {
  return content.TrackingActive && std::ranges::any_of(content.Links.Items(), [](const TTrackedLink &link) {
           return link.Tracked && link.LinkId != TTrackedLinks::OpeningId;
         });
}

/// Whom pictures tell, and by which values of the list.
std::vector<std::string> WithFields(const TGivenMessage &given) {
  // Works on a copy, so the servers stay as they were found; only those that a field of the list
  // brought get its name in brackets.
  std::vector<std::string> servers = given.Told;
  for (std::string &server : servers)
    if (const auto field = given.ToldBy.find(server); field != given.ToldBy.end()) server += " (" + field->second + ")";
  return servers;
}

// Answers without making a whole checklist. The same causes keep their sections visible in
// ShowSection when the person has switched the checks off; a new cause here needs its section
// there, or the page would open without saying why.
bool TChecklist::MustShow(const TSession &session) {
  if (!OtherOwnersOfMessage(session.Campaign).empty() && !session.Campaign.UsedTexts().empty()) return true;
  // A contact that looks mistyped no longer counts once the person has agreed to it.
  if (const std::string contact = MistypedContact(session); !contact.empty() && !TAgreedAddresses(session).Has(contact))
    return true;
  // Looks at the message alone, without the HTML from the values of the list that the constructor
  // passes to given_.
  const TGivenMessage given(session);
  return !given.Told.empty() || !given.Clicked.empty() || !given.Answers.empty();
}

// Members are filled in the order of their declaration in the class, not of this list, and several
// read others: unsent_ needs unaddressed_, textsOf_ needs messageOf_, clicked_ needs given_, which
// needs values_, and linkForAnswers_ needs strangeAnswers_. The declarations must keep that order.
// unsent_ takes the rows without an address from the unlocked recipients: 10 and 3 give 7, and it
// stays at 0 where the difference would be negative. For a text message what concerns only HTML
// stays empty.
TChecklist::TChecklist(const TSession &session, const TRecipients &recipients, bool html, const TRowFaults &faults)
    : built_(Build(session, html)), added_(FindAdded(session, html)), header_(session.Campaign.Content.HeaderInfos),
      mistyped_(MistypedContact(session)),
      sampleHeader_(Joined(SampleHeaderTexts(header_, session.Campaign.Content.HeaderUse.Organization))),
      smtp_(FitOwnServer(MailServerOf(session.Campaign))), faults_(faults), checks_(session.Program.CheckList),
      pauseCount_(session.Campaign.Preferences.PauseCount), isTest_(session.Flags.GetAppFlag(AppFlag::TestSend)),
      isRouted_(session.Campaign.Preferences.Routing.Use), usesTo_(session.Campaign.Content.HeaderUse.To), html_(html),
      hasText_(!TrimView(session.Campaign.Content.GetText()).empty()),
      isTextOlder_(session.Campaign.Content.IsTextOlder()),
      hasTrackedLinks_(HasFollowedLinks(session.Campaign.Content)),
      seesClicks_(hasTrackedLinks_ && session.Account.CanTrack && LinksWarning(session.Account).empty()),
      hasWayOut_(BringsWayOut(session.Campaign) || HasWayToUnsubscribe(session.Campaign.Content)),
      isUntracked_(!html || !session.Campaign.Content.TrackingActive),
      mayBeUntracked_(!isUntracked_ && !LinksWarning(session.Account).empty() && !IsRightLinksAddress(session)),
      unheard_(UnheardToTell(session)),
      falseWaysOut_(html && hasWayOut_ ? FirstOf(WhatUnsubscribesNobody(session.Campaign.Content), 3) : ""),
      unaddressed_(recipients.List(), TTestAddresses(session.Campaign.Preferences.TestEmails)),
      objects_(static_cast<int>(session.Campaign.Content.ObjList().size())),
      embedded_(static_cast<int>(session.Campaign.Content.EmbedList().size())),
      heavyPictures_(UntouchedPictures(session.Campaign)), people_(recipients.List().GetCount()),
      unsent_(std::max(recipients.UnlockedDestCount() - unaddressed_.Rows, 0)),
      peopleOf_(OtherOwnersOfPeople(session.Campaign)), messageOf_(OtherOwnersOfMessage(session.Campaign)),
      textsOf_(messageOf_.empty() ? "" : Joined(TextsForSomeIn(session.Campaign))),
      textsForNobody_(FirstOf(TextsForNobody(session.Campaign), 5)),
      providersOut_(FirstOf(FailedProviders(recipients.List(), session), 5)),
      tests_(static_cast<int>(TTestAddresses(session.Campaign.Preferences.TestEmails).Items().size())),
      isStrangeServer_(HasStrangeServer(session)), hasStrangeBounces_(HasStrangeBounces(session)),
      values_(html ? TValuesInMessage(session, recipients.List()) : TValuesInMessage()),
      given_(session, values_.GivenHtml), clicked_(FirstOf(given_.Clicked, MostStrangersNamed)),
      strangeAnswers_(FirstOf(BothOf(StrangeAnswerAddresses(session), given_.Answers), MostStrangersNamed)),
      linkForAnswers_(LinkTo(strangeAnswers_, session.Campaign.Content)),
      missing_(html ? FirstOf(PicturesNotThere(session.Campaign.Content), 3) : ""),
      nowhere_(html ? LinksWithoutBeginning(session.Campaign) : std::vector<std::string>()),
      onlyHere_(html ? OpenOnlyHere(session.Campaign.Content) : std::vector<std::string>()),
      told_(FirstOf(WithFields(given_), MostStrangersNamed)) {}

/// Readers differ by what they read, whatever addresses and links the message has.
static bool HasValues(TMessageSnapshot message, bool html) {
  // The message is a copy, because all that differs between recipients by itself is taken out
  // here: tracking, attachments and each header line but the subject. What is still personal after
  // that comes from the text or the subject.
  message.Tracking.Active = false;
  message.Purpose = BuildPurpose::Measure; // links to unsubscribe stay as they are
  message.Attachments.clear();
  std::erase_if(message.HeaderLines,
                [](const auto &line) { return HeaderIndex(line.first) != static_cast<int>(HeaderKind::Subject); });
  return TMsgBuilder(message, {.Html = html}).IsPersonal();
}

// Builds the message as for a send, so that its size and its faults are those of the real one.
TChecklist::TBuilt TChecklist::Build(const TSession &session, bool html) {
  const TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  try {
    TMsgBuilder builder(message, {.Html = html});
    // The second build in HasValues happens only when the first was personal. The values are given
    // by position, so they must follow the order of the fields in TBuilt.
    return {builder.IsPersonal() && HasValues(message, html),
            builder.Size(),
            "",
            message.Tracking.Active ? TextsWithLinks(message) : "",
            html ? SamplesIn(session.Campaign.Content) : std::vector<std::string>(),
            html ? HiddenLine(message.Html) : ""};
  } catch (const ETovarelle &error) {
    // A message that can't be built is itself something to tell: the sections for its size and its
    // personal texts give way to the problem. Other kinds of exceptions pass through.
    return {.Problem = error.what()};
  }
}

// Looks for what the campaign adds to the message and whether it belongs to another sender than
// the address in From. An empty owner means that there is nothing to tell, and the sections whose
// names end in "Of" depend on that.
TChecklist::TAdded TChecklist::FindAdded(const TSession &session, bool html) {
  const TCampaignPreferences &settings = session.Campaign.Preferences;
  const std::string &sender = session.Campaign.Content.HeaderInfos.FromMail;
  const TSenders senders(session);
  TAdded found;
  std::vector<std::string> files;
  for (const std::string &file : session.Campaign.Content.Attachments) {
    files.push_back(FileNameOf(file));
    // All files are listed, but only the first owner that is found is named.
    if (found.FilesOf.empty()) found.FilesOf = senders.OwnerOfAttachment(file, sender);
  }
  found.Files = Joined(files);
  // No signature gives a null pointer, and then both texts stay empty.
  if (const TSignature *signature = session.Signatures.GetSignatureInfos(settings.SignatureId)) {
    found.Signature = signature->Name;
    found.SignatureOf = senders.OwnerOf(SenderPart::Signature, settings.SignatureId, sender);
  }
  if (const TUploadFtpSite *site = session.WebCopySite()) {
    found.WebCopy = site->HostWebFolder; // as the person knows it
    found.IsWebCopyHere = LeadsToOwnNetwork(WebAddressOf(*site));
    found.WebCopyOf = senders.OwnerOf(SenderPart::WebCopy, settings.WebCopyId, sender);
    // The copy's own settings are asked first, and the site that it goes to only if they name
    // nobody.
    if (found.WebCopyOf.empty()) found.WebCopyOf = senders.OwnerOf(*site, sender);
  }
  std::vector<std::string> lists;
  // Only lists that have another owner are named, each with that owner in brackets.
  for (const std::string &list : settings.Blacklists)
    if (const std::string owner = senders.OwnerOfBlacklist(list, sender); !owner.empty())
      lists.push_back(ExtractFilenameNoExt(list) + " (" + owner + ")");
  found.BlocklistsOf = Joined(lists);
  found.LoginOf = senders.OwnerOf(settings.Smtp, sender);
  std::vector<std::string> pictures = html ? ObjectsIn(session.Campaign.WholeHtml()) : std::vector<std::string>();
  const auto &embedded = session.Campaign.Content.EmbedList();
  // What travels with the message isn't fetched from a site, so only the other pictures can show
  // whose site is used.
  std::erase_if(pictures, [&](const std::string &picture) { return embedded.contains(picture); });
  for (const TUploadFtpSite &site : session.UploadSites.Sites) {
    const std::string folder = WebAddressOf(site);
    const auto isThere = [&](const std::string &picture) { return BeginsNoCase(picture, folder); };
    // An empty folder would be the beginning of every address and must not count. After the first
    // owner has been found the remaining sites are passed over.
    if (folder.empty() || !found.PicturesOf.empty() || std::ranges::none_of(pictures, isThere)) continue;
    // May name a site without an owner until a later one replaces it; this isn't seen, because the
    // section appears only when PicturesOf is filled.
    found.Pictures = site.HostWebFolder;
    found.PicturesOf = senders.OwnerOf(site, sender);
  }
  return found;
}

// Zero hides a section and anything else shows it; some answers are counts. Capitals in the name
// make no difference, and an unknown name is hidden.
int TChecklist::ShowSection(std::string_view name) const {
  const auto is = [&](std::string_view section) { return EqualNoCase(name, section); };
  // The person's choice of checks can hide the section, but not when the recipients have other
  // owners. A test goes to other people and has a section of its own.
  if (is("SectionDestinataires")) return ((checks_ & CheckFlag::Recipients) || !peopleOf_.empty()) && !isTest_;
  if (is("SectionDestinatairesTest")) return (checks_ & CheckFlag::Recipients) && isTest_;
  // Someone else's texts, clicks or pictures are told even if the check of the content is switched
  // off.
  if (is("SectionContent"))
    return (checks_ & CheckFlag::Content) || !textsOf_.empty() || !clicked_.empty() || !told_.empty();
  if (is("SectionHeader"))
    return (checks_ & CheckFlag::Header) || !mistyped_.empty() || !given_.Answers.empty() ||
           (!messageOf_.empty() && !strangeAnswers_.empty());
  if (is("SectionSendParams") || is("SectionAdded")) return (checks_ & CheckFlag::SendParams) != 0;
  if (is("SectionTracking")) return (checks_ & CheckFlag::Links) != 0;
  if (is("SectionTrackingNone")) return !hasTrackedLinks_;
  if (is("SectionTrackingSome")) return seesClicks_;
  // This and the next section exclude each other, since false ways out are sought only where there
  // seems to be a way out.
  if (is("SectionTrackingNoWayOut")) return !hasWayOut_ && !isTest_;
  if (is("SectionTrackingFalseWayOut")) return !falseWaysOut_.empty();
  // At most one of these three appears: surely untracked, perhaps untracked, or tracked.
  // mayBeUntracked_ is true only if isUntracked_ is false.
  if (is("SectionTrackingUnheard")) return isUntracked_ && !unheard_.empty() && !isTest_;
  if (is("SectionTrackingPerhapsUnheard")) return mayBeUntracked_ && !unheard_.empty() && !isTest_;
  if (is("SectionTrackingUnreadAnswers")) return !isUntracked_ && !mayBeUntracked_ && !unheard_.empty() && !isTest_;
  if (is("SectionTrackingUnfollowed")) return !built_.Unfollowed.empty();
  // Only now by the beginning of the name: the whole sections above begin with the same words, and
  // asked earlier these functions would answer false for them.
  if (BeginsNoCase(name, "SectionDestinataires")) return Recipients(name);
  if (BeginsNoCase(name, "SectionContent")) return Content(name);
  if (BeginsNoCase(name, "SectionHeader")) return Header(name);
  if (BeginsNoCase(name, "SectionSendParams")) return SendParams(name);
  if (BeginsNoCase(name, "SectionAdded")) return Added(name);
  return 0;
}

int TChecklist::Recipients(std::string_view section) const {
  const auto is = [&](std::string_view name) { return EqualNoCase(section, name); };
  if (is("SectionDestinatairesEmpty")) return people_ == 0;
  if (is("SectionDestinatairesCount") || is("SectionDestinatairesOK")) return people_ > 0;
  if (is("SectionDestinatairesPeopleOf")) return !peopleOf_.empty();
  // This and the next answer the number itself, and nobody is the same as hidden.
  if (is("SectionDestinatairesUnaddressed")) return unaddressed_.Faulty.Count;
  if (is("SectionDestinatairesNoted")) return unaddressed_.Noted.Count;
  if (is("SectionDestinatairesProvidersOut")) return !providersOut_.empty();
  if (is("SectionDestinatairesDuplicates")) return !faults_.FirstDuplicates.empty();
  if (is("SectionDestinatairesFormer")) return !faults_.FirstFormer.empty();
  if (is("SectionDestinatairesBlocklistsOf")) return !added_.BlocklistsOf.empty();
  if (is("SectionDestinatairesEmptyTest")) return tests_ == 0;
  if (is("SectionDestinatairesCountTest") || is("SectionDestinatairesOKTest")) return tests_ > 0;
  return false;
}

int TChecklist::Content(std::string_view section) const {
  const auto is = [&](std::string_view name) { return EqualNoCase(section, name); };
  if (is("SectionContentAdviceImageSize")) return heavyPictures_ > MediumSize;
  if (is("SectionContentAdviceSizeImagesOpt")) return objects_;
  if (is("SectionContentAdviceSizeImagesDist")) return embedded_;
  if (is("SectionContentHTMLFormat") || is("SectionContentAdviceHTMLTextOK")) return html_;
  if (is("SectionContentTEXTFormat")) return !html_;
  // Together these lines divide the cases: a text message without text, HTML without a text
  // version, and a text message that has its text.
  if (is("SectionContentAdviceNoText")) return !html_ && !hasText_;
  if (is("SectionContentAdviceNoTextVersion")) return html_ && !hasText_;
  if (is("SectionContentAdviceHTMLImpact") || is("SectionContentNoTrackingForTEXT")) return !html_ && hasText_;
  if (is("SectionContentSample")) return !built_.Samples.empty();
  if (is("SectionContentNowhere")) return !nowhere_.empty();
  if (is("SectionContentOnlyHere")) return !onlyHere_.empty();
  if (is("SectionContentHidden")) return !built_.Hidden.empty();
  if (is("SectionContentMissing")) return !missing_.empty();
  if (is("SectionContentTold")) return !told_.empty();
  if (is("SectionContentClicked")) return !clicked_.empty();
  if (is("SectionContentTextsOf")) return !textsOf_.empty();
  if (is("SectionContentForNobody")) return !textsForNobody_.empty();
  if (is("SectionContentNoAddress")) return !values_.WithoutAddress.empty();
  if (is("SectionContentBrought")) return !values_.WithLinks.empty();
  if (is("SectionContentPicturesOf")) return !added_.PicturesOf.empty();
  // A problem excludes the sections for personal and not personal and that for the size, because
  // none of these was found out when the build failed.
  if (is("SectionContentPerso")) return built_.Problem.empty() && built_.IsPersonal;
  if (is("SectionContentNotPerso")) return built_.Problem.empty() && !built_.IsPersonal;
  if (is("SectionContentProblem")) return !built_.Problem.empty();
  if (is("SectionContentSize")) return built_.Problem.empty();
  if (is("SectionContentAdviceTextOlder")) return html_ && isTextOlder_;
  // Needs a text in either format, and with HTML also one that isn't older than it.
  if (is("SectionContentIsOk")) return hasText_ && !(html_ && isTextOlder_);
  return false;
}

int TChecklist::Header(std::string_view section) const {
  const auto is = [&](std::string_view name) { return EqualNoCase(section, name); };
  // Either a name or an address is enough here; an address that is filled in but wrong belongs to
  // the next section, so the two don't appear together.
  if (is("SectionHeaderSender")) return header_.FromName.empty() && header_.FromMail.empty();
  if (is("SectionHeaderSenderMail")) return !header_.FromMail.empty() && !IsEmailOrField(header_.FromMail);
  if (is("SectionHeaderMistyped")) return !mistyped_.empty();
  if (is("SectionHeaderRecipient")) return usesTo_ && header_.ToName.empty() && header_.ToMail.empty();
  if (is("SectionHeaderReplyTo")) return !header_.ReplyToMail.empty() && !IsEmailOrField(header_.ReplyToMail);
  if (is("SectionHeaderAnswers")) return !strangeAnswers_.empty();
  if (is("SectionHeaderSubject")) return header_.Subject.empty();
  // The last section of the list below, which asks for all the others again. One that is added
  // must be named there too, or the page would report a fault and say that all is well.
  if (is("SectionHeaderSample")) return !sampleHeader_.empty();
  // The date is that of the sending.
  if (is("SectionHeaderOK"))
    return !Header("SectionHeaderSender") && !Header("SectionHeaderSenderMail") && !Header("SectionHeaderMistyped") &&
           !Header("SectionHeaderRecipient") && !Header("SectionHeaderReplyTo") && !Header("SectionHeaderAnswers") &&
           !Header("SectionHeaderSubject") && !Header("SectionHeaderSample");
  return false;
}

int TChecklist::SendParams(std::string_view section) const {
  const auto is = [&](std::string_view name) { return EqualNoCase(section, name); };
  if (is("SectionSendParamsServer")) return isStrangeServer_ && !isRouted_;
  if (is("SectionSendParamsLoginOf")) return !added_.LoginOf.empty() && !isRouted_;
  if (is("SectionSendParamsBounces")) return hasStrangeBounces_ && !isRouted_;
  // The function asks itself about other names than its own here, so this ends at once. With
  // routing the three are false and the next lines decide.
  if (is("SectionSendParamsOK") && (SendParams("SectionSendParamsServer") || SendParams("SectionSendParamsLoginOf") ||
                                    SendParams("SectionSendParamsBounces")))
    return false;
  if (is("SectionSendParamsOK"))
    return isRouted_ || (!SendParams("SectionSendParamsPORT") && !SendParams("SectionSendParamsTimeout") &&
                         !SendParams("SectionSendParamsSMTPEmpty") && !SendParams("SectionSendParamsSender") &&
                         !SendParams("SectionSendParamsLogin"));
  // With routing, the faults of the campaign's own server and its pauses aren't told.
  if (isRouted_) return false;
  if (is("SectionSendParamsPORT")) return !IsMailPort(smtp_.Port);
  if (is("SectionSendParamsTimeout")) return smtp_.Timeout < ShortestTimeout;
  if (is("SectionSendParamsSMTPEmpty")) return TrimView(smtp_.Server).empty();
  // One test serves two sections, which therefore appear together.
  if (is("SectionSendParamsSender") || is("SectionSendParamsSenderInfo")) return !IsEmail(smtp_.Sender);
  // A user name of blanks counts as missing, a password of blanks doesn't. Without authentication
  // neither is needed.
  if (is("SectionSendParamsLogin"))
    return smtp_.Authentification && (TrimView(smtp_.UserName).empty() || smtp_.Password.empty());
  // Without a pause there is none that comes too soon or too late.
  if (pauseCount_ == 0 || people_ <= ManyPeople) return false;
  // With 500 people a pause count of 10 shows this section, 150 shows the next, and 50 shows
  // neither.
  if (is("SectionSendParamsSuspendCountMore")) return pauseCount_ < ShortPause;
  if (is("SectionSendParamsSuspendCountLess")) return pauseCount_ > LongPause;
  return false;
}

// Each thing is told once: in the plain section when it has no other owner, otherwise in the one
// that names the owner.
int TChecklist::Added(std::string_view section) const {
  const auto is = [&](std::string_view name) { return EqualNoCase(section, name); };
  if (is("SectionAddedSignature")) return !added_.Signature.empty() && added_.SignatureOf.empty();
  if (is("SectionAddedSignatureOf")) return !added_.SignatureOf.empty();
  if (is("SectionAddedFiles")) return !added_.Files.empty() && added_.FilesOf.empty() && CanBeBuilt();
  if (is("SectionAddedFilesOf")) return !added_.FilesOf.empty();
  if (is("SectionAddedWebCopy")) return !added_.WebCopy.empty() && added_.WebCopyOf.empty() && !added_.IsWebCopyHere;
  // Appears beside the section about the owner when both are true, while the plain one above gives
  // way to either.
  if (is("SectionAddedWebCopyHere")) return added_.IsWebCopyHere;
  if (is("SectionAddedWebCopyOf")) return !added_.WebCopyOf.empty();
  return false;
}

std::string TChecklist::ReplaceText(std::string_view text) const {
  std::string shown(text);
  // Values from the campaign go through HtmlToText before they are put in. Numbers and the result
  // of Marked don't, as the latter brings tags that have to stay.
  const auto put = [&](std::string_view mark, const std::string &value) { shown = Replace(shown, mark, value); };
  put("%UNLOCKEDDESTCOUNT%", NumberText(unsent_));
  put("%DESTCOUNTTEST%", NumberText(tests_));
  // The per cent signs belong to the mark, so this one doesn't touch the two above, though they
  // contain the same word.
  put("%DESTCOUNT%", NumberText(people_));
  // Nobody is left: those who were taken out are the reason.
  const std::string_view colour = people_ == 0 && faults_.All() > 0 ? Bad : Careful;
  put("%FLT%", Marked(colour, NumberText(faults_.Filtered)));
  put("%DOB%", Marked(colour, NumberText(faults_.Duplicates)));
  put("%DUPLICATES%", HtmlToText(NamesInLine(faults_.FirstDuplicates)));
  put("%FORMER%", HtmlToText(NamesInLine(faults_.FirstFormer)));
  put("%NPAI%", Marked(colour, NumberText(faults_.Bounces)));
  put("%ABUSES%", Marked(colour, NumberText(faults_.Abuses)));
  // A message of 100,000 bytes lies between the limits and gets the colour for careful.
  const std::string_view weight = built_.Size < MediumSize ? Good : built_.Size < LargeSize ? Careful : Bad;
  put("%SERVER%", HtmlToText(Trim(smtp_.Server)));
  put("%LOGIN%", HtmlToText(smtp_.UserName));
  put("%LOGINOF%", HtmlToText(added_.LoginOf));
  put("%SENDER%", HtmlToText(Trim(header_.FromMail)));
  put("%MISTYPED%", HtmlToText(mistyped_));
  put("%BOUNCES%", HtmlToText(Trim(smtp_.Sender)));
  put("%SIGNATURE%", HtmlToText(added_.Signature));
  put("%SIGNATUREOF%", HtmlToText(added_.SignatureOf));
  const auto putOwners = [&](std::string_view mark, const std::vector<std::string> &owners) {
    // Without a name the mark is replaced by nothing, brackets included, so the sentence around it
    // must read well without it.
    const bool areNamed = !owners.empty() && owners != std::vector<std::string>{"?"}; // not by an archive
    put(mark, areNamed ? " (" + HtmlToText(Joined(owners)) + ")" : "");
  };
  putOwners("%PEOPLEOF%", peopleOf_);
  putOwners("%MESSAGEOF%", messageOf_);
  put("%TEXTSOF%", HtmlToText(textsOf_));
  put("%FORNOBODY%", HtmlToText(textsForNobody_));
  put("%BLOCKLISTSOF%", HtmlToText(added_.BlocklistsOf));
  put("%FILES%", HtmlToText(added_.Files));
  put("%FILESOF%", HtmlToText(added_.FilesOf));
  put("%WEBCOPY%", HtmlToText(added_.WebCopy));
  put("%WEBCOPYOF%", HtmlToText(added_.WebCopyOf));
  put("%PICTURES%", HtmlToText(added_.Pictures));
  put("%PICTURESOF%", HtmlToText(added_.PicturesOf));
  put("%MSGSIZE%", Marked(weight, GetStrSize(built_.Size)));
  put("%UNADDRESSED%", HtmlToText(unaddressed_.TextOfFaulty()));
  put("%NOTED%", HtmlToText(unaddressed_.TextOfNoted()));
  put("%PROVIDERSOUT%", HtmlToText(providersOut_));
  put("%PROBLEM%", HtmlToText(built_.Problem));
  std::string samples;
  // French sets a no-break space before a semicolon, so that the sign can't begin a line.
  const char *const next = InterfaceLanguage() == "fr" ? "\u00A0; " : "; ";
  for (const std::string &sample : built_.Samples) samples += (samples.empty() ? "" : next) + WithoutSelector(sample);
  std::vector<std::string> onlyHere;
  for (const std::string &each : onlyHere_) onlyHere.push_back(WithoutSelector(each));
  put("%SAMPLE%", HtmlToText(samples));
  put("%HIDDEN%", HtmlToText(built_.Hidden));
  put("%UNHEARD%", HtmlToText(unheard_));
  put("%FALSEWAYOUT%", HtmlToText(falseWaysOut_));
  put("%ANSWERS%", HtmlToText(strangeAnswers_));
  put("%MISSING%", HtmlToText(missing_));
  // Shortened only here, as are those that open only here, because FieldToMend needs the full
  // entries. Most other lists were already shortened in the constructor.
  put("%NOWHERE%", HtmlToText(FirstOf(nowhere_, 3)));
  put("%ONLYHERE%", HtmlToText(FirstOf(onlyHere, 3)));
  put("%TOLD%", HtmlToText(told_));
  put("%CLICKED%", HtmlToText(clicked_));
  put("%NOADDRESS%", HtmlToText(NamesInLine(values_.WithoutAddress)));
  put("%BROUGHT%", HtmlToText(NamesInLine(values_.WithLinks)));
  put("%BROUGHTBY%", HtmlToText(NamesInLine(values_.FieldsWithLinks)));
  put("%SAMPLEHEADER%", HtmlToText(sampleHeader_));
  put("%UNFOLLOWED%", HtmlToText(built_.Unfollowed));
  put("%MSGDNLTIME%", DownloadTime(built_.Size));
  return shown;
}

// Gives what is to be selected in the message for a word of the page: a selector, or the plain
// text of an invented sample. Only the first find is taken, so the next one comes up after that is
// mended and a new checklist is made. Empty means that there is nothing to select.
std::string TChecklist::FieldToMend(std::string_view word) const {
  if (word == "sample" && !built_.Samples.empty()) return built_.Samples[0];
  // Empty if the address stands in the header, where no link has to be selected.
  if (word == "headeranswers") return linkForAnswers_;
  if (word == "onlyhere" && !onlyHere_.empty()) return onlyHere_[0];
  return word == "nowhere" && !nowhere_.empty() ? SelectorOf(nowhere_[0]) : "";
}

SendPlace PlaceOfLink(std::string_view address) {
  struct TWord {
    const char *word;
    SendPlace place;
  };
  // The first word that occurs anywhere in the address decides, so the order counts: "testandsend"
  // contains "send" and has to come before it. In the same way "headeranswers" leads to the
  // header.
  constexpr TWord words[] = {{"dest", SendPlace::Recipients},       {"src", SendPlace::Html},
                             {"header", SendPlace::Header},         {"text", SendPlace::Text},
                             {"content", SendPlace::Source},        {"obj", SendPlace::Objects},
                             {"files", SendPlace::Attachments},     {"testandsend", SendPlace::TestOrSend},
                             {"blocklists", SendPlace::Blocklists}, {"bounces", SendPlace::Bounces},
                             {"send", SendPlace::SendProperties},   {"links", SendPlace::Links}};
  for (const auto &[word, place] : words)
    if (PosFromNoCase(word, address) != std::string_view::npos) return place;
  // An address without any of the words leads nowhere in the program, and the caller has to expect
  // that.
  return SendPlace::None;
}
