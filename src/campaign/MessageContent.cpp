/*
 * Holds the HTML and the text version of a message and keeps in step what follows from them: the
 * objects it shows, which of these are embedded, and the links that are tracked. New HTML goes
 * through Commit: HtmlParse rewrites its addresses and collects them in a TFound, from which text,
 * objects and links are brought up to date. Change does the like for edits of the records, and
 * both report what differs to OnChange as flags. Load fills the lists before it commits the page,
 * so that stored choices meet the addresses found; SaveIncludedIni writes these lists.
 */
#include "campaign/MessageContent.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/FormerLinks.h"
#include "campaign/StoredText.h"
#include "engine/blocks/Md5.h"
#include "message/HtmlCharacters.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/ObjectCache.h"
#include "message/PhysicalUrl.h"
#include "message/ReceivedMessage.h"
#include "message/TextOfHtml.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <utility>

namespace {

constexpr const char *LeftTrackedKey = "LeftTracked"; // ids of links, with "," between

std::string EntryKey(size_t index) { return "N" + std::to_string(index); }

template <class TValues, class TWrite>
void SaveList(TIni &ini, std::string_view count, std::string_view section, const TValues &values, TWrite write) {
  ini.WriteInteger("General", count, static_cast<int64_t>(values.size()));
  // Entries of a longer former list would otherwise stay behind the new ones.
  ini.EraseSection(section);
  size_t index = 0;
  for (const auto &value : values) ini.WriteString(section, EntryKey(index++), write(value));
}

/// The values that aren't empty. A count beyond what the section holds can't make this long.
std::vector<std::string> LoadList(const TIni &ini, std::string_view count, std::string_view section) {
  std::vector<std::string> values;
  // With a count of 1000000 and three values in the section, N0 to N2 are read.
  const int64_t entries =
      std::min<int64_t>(ini.ReadInteger("General", count), static_cast<int64_t>(ini.Values(section).size()));
  for (int64_t i = 0; i < entries; ++i)
    if (std::string value = Trim(ini.ReadString(section, EntryKey(static_cast<size_t>(i)))); !value.empty())
      values.push_back(std::move(value));
  return values;
}

/// Pages that older versions edited hold such elements, one more with each edit.
std::string WithoutEmptySounds(std::string_view html) {
  constexpr std::string_view Empty = "<bgsound></bgsound>", Indent = "    ";
  if (html.find(Empty) == std::string_view::npos) return std::string(html);
  std::string text;
  // The end of the result is looked at after each ">", so a row of such elements goes one by one,
  // each with the four blanks of indent before it.
  for (char c : html) {
    text += c;
    if (c != '>' || !text.ends_with(Empty)) continue;
    text.resize(text.size() - Empty.size());
    if (text.ends_with(Indent)) text.resize(text.size() - Indent.size());
  }
  return text;
}

/// A page that names its charset names that of the message.
void CorrectCharset(THTMLITEM &meta, const std::string &charset) {
  constexpr std::string_view Name = "charset=";
  if (const auto *own = meta.Find("charset"); own && !EqualNoCase(TrimView(own->Value), charset))
    meta.ChangeParam("charset", charset);
  const std::string content(meta.StringbyName("content"));
  const size_t at = PosFromNoCase(Name, content);
  if (!EqualNoCase(meta.StringbyName("http-equiv"), "content-type") || at == std::string::npos) return;
  // Only the name is exchanged. In "text/html; charset=latin1" it begins at 19 and reaches to the
  // end; a semicolon or blank would end it earlier, and what follows stays.
  const size_t from = at + Name.size(), end = std::min(content.find_first_of("; ", from), content.size());
  if (!EqualNoCase(std::string_view(content).substr(from, end - from), charset))
    meta.ChangeParam("content", AddressInHtml(content.substr(0, from) + charset + content.substr(end), true));
}

/// Stands for the digest when the HTML was emptied. The next one gives a text again.
constexpr const char *MadeOfNothing = "made";

/// Nobody has written in it since it was made from the HTML: `textOf` is the digest of that.
bool IsMade(const std::string &text, const std::string &textOf) {
  // An empty `textOf` fits neither form. So a text of which nothing is known counts as written by
  // a person and isn't made anew.
  return (text.empty() ? MadeOfNothing : StringToMD5(text)) == textOf;
}

bool HasPlaceholder(std::string_view text) {
  return PosFromNoCase("http://yourunsubscribelink", text) != std::string_view::npos;
}

constexpr std::string_view Blank = "about:blank", LostPicture = "about:blank#"; // with its name

bool HaveSubstTokens(std::string_view address) { return !FieldsOf(address).empty(); }

/// Whether a page shows anything: text, a picture, a link or a background.
class TShownContent {
public:
  bool IsThere = false;
  void Add(const THTMLITEM &item) {
    if (item.Kind == HtmlItemKind::Text) {
      // Words in a title, script or style don't show; a text item elsewhere counts, whatever it
      // holds.
      IsThere |= hidden_ == HtmlTag::UNKNOWN;
    } else if (item.Kind == HtmlItemKind::ClosingTag) {
      // Only the end of the same element ends the hiding, not some other closing tag within it.
      if (item.Tag == hidden_) hidden_ = HtmlTag::UNKNOWN;
    } else if (item.Kind == HtmlItemKind::OpeningTag) {
      if (item.Tag == HtmlTag::TITLE || item.Tag == HtmlTag::SCRIPT || item.Tag == HtmlTag::STYLE) hidden_ = item.Tag;
      IsThere |= item.Tag == HtmlTag::IMG ||
                 ((item.Tag == HtmlTag::A || item.Tag == HtmlTag::AREA) && item.Find("href")) ||
                 (item.Tag == HtmlTag::BODY && !item.StringbyName("background").empty());
    }
  }

private:
  HtmlTag hidden_ = HtmlTag::UNKNOWN; // the element that is open and shows no text
};

} // namespace

bool TMessageContent::TLess::operator()(std::string_view a, std::string_view b) const {
  // Upper and lower case sort together, but addresses that differ in nothing else remain two
  // entries: on many servers they are two files.
  const std::string lowerA = LowerText(a), lowerB = LowerText(b);
  return lowerA == lowerB ? a < b : lowerA < lowerB;
}

void TMessageContent::Change(const std::function<void(TMessageRecords &)> &edit) {
  // The copy tells what `edit` has really changed. Setting the same values again reports nothing,
  // and several changes give one call with their flags together.
  const TMessageRecords before = records_;
  edit(records_);
  unsigned changes = 0;
  if (!(before.HeaderInfos == HeaderInfos && before.HeaderUse == HeaderUse)) changes |= HeaderChanged;
  if (before.Attachments != Attachments) changes |= AttachmentsChanged;
  if (!(before.Links == Links)) changes |= LinksChanged;
  if (before.TrackingActive != TrackingActive || before.OpenTracking != OpenTracking) changes |= TrackingChanged;
  if (changes && OnChange) OnChange(changes);
}

void TMessageContent::SetSource(std::string_view html) { Commit(html, false); }

/// `changes`: what the caller has changed already. True when a stored path was mended.
bool TMessageContent::Commit(std::string_view html, bool mendPaths, unsigned changes) {
  std::string text = WithoutEmptySounds(html);
  // ISO-8859-1 has no euro sign. It may stand here as itself or as the character 0x80, where
  // Windows-1252 has it; the entity can be written in either charset.
  if (EqualNoCase(charset_, "iso-8859-1")) text = Replace(Replace(text, "\xC2\x80", "&euro;"), "€", "&euro;");
  if (CorrectHtmlLinksSep) text = CorrectAmpersands(text);

  TFound found;
  text = HtmlParse(text, mendPaths, found);
  // Compared after the rewriting, so a page that differs merely in how its addresses were written
  // is no change.
  const bool isOther = text != source_;
  if (isOther) changes |= HtmlChanged;
  source_ = std::move(text);
  hasHtml_ = found.hasHtml;
  // The two entries of replaced_ are states of HTML and text. When the HTML turns into that of one
  // while the text is still that of the other, as by an undo, the text follows. A text that was
  // changed since then matches neither and stays.
  for (size_t i = 0; isOther && !mendPaths && i < std::size(replaced_); ++i)
    if (source_ == replaced_[i].Source && text_ == replaced_[1 - i].Text) {
      text_ = replaced_[i].Text;
      textOf_ = replaced_[i].TextOf;
      changes |= TextChanged;
      break;
    }
  // People don't see a text version that they haven't written: it says what the HTML says.
  if (isOther && !mendPaths && IsMade(text_, textOf_)) {
    const std::string made = EditorHtml2Text(source_, true);
    if (made != text_) changes |= TextChanged;
    text_ = made;
    // The digest changes together with the text. Otherwise the next commit would take this text
    // for one that somebody has written, and leave it alone.
    textOf_ = made.empty() ? MadeOfNothing : StringToMD5(made);
  }
  lost_ = std::move(found.lost);
  // Copies from before the update, as both lists are worked over at each commit and only a real
  // difference is reported.
  const TAddresses objects = objects_, embedded = embedded_;
  const TTrackedLinks links = Links;
  UpdateObjectList(found.objects);
  // Of a message in text only this is the one link that is followed.
  if (!hasHtml_ && HasPlaceholder(text_)) found.links.insert(std::string(UnsubscribePlaceholder));
  // Comes after the placeholder was added to the links found, else that link would be taken for
  // one that has left the message.
  CheckTrackedLinks(found);
  if (objects != objects_ || embedded != embedded_) changes |= ObjectsChanged;
  if (!(links == Links)) changes |= LinksChanged;
  // Told last, when HTML, text, objects and links belong together, since a listener may read them
  // at once.
  if (changes && OnChange) OnChange(changes);
  return found.mended;
}

/// What a message that was taken out of a mailbox says of him beside its addresses, and who else would hear of his clicks.
static void ForgetReader(THTMLITEM &item) {
  if (item.Opens(HtmlTag::A) ||
      item.Opens(HtmlTag::AREA)) // mail programs that change a link keep its own address there
    for (const char *copy : {"originalsrc", "data-saferedirecturl", "ping"})
      if (!item.StringbyName(copy).empty()) item.ChangeParam(copy, "");
  // The search spares other text the decoding. Even here an item is replaced only when its words
  // change, so the rest keeps its entities as they were written.
  if (item.Kind != HtmlItemKind::Text || item.Source.find("/qv/") == std::string_view::npos) return;
  const std::string words = DecodeEntities(item.Source), forAll = TextForAll(words); // of a mail as plain text
  if (forAll != words) item.Replace(HtmlToText(Replace(forAll, UnsubscribePlaceholder, "")));
}

/// Makes every reference absolute and tells what there is. A <base> has done its work then.
std::string TMessageContent::HtmlParse(std::string_view html, bool mendPaths, TFound &found) {
  // Must come before the rewriting: Resolve uses the base for the first address already.
  if (PosFromNoCase("<base", html) != std::string_view::npos) TakeBase(html);
  bool inNoScript = false;
  TShownContent shown;
  // Gives nothing for an address that stays as written, so its place in the page isn't touched.
  // Collecting works on the resolved form, and the lists therefore hold absolute addresses where
  // the page had relative ones.
  const auto change = [&](std::string_view written, AddressPlace place) -> std::optional<std::string> {
    std::string address = Resolve(written, mendPaths, found);
    if (IsInStyle(place) && address != written) address = AddressInStyle(address);
    const ReferenceKind kind = KindOfReference(address);
    // Parts of the message itself, anchors and the like are nothing to fetch or embed, so they
    // don't become objects.
    const bool isOwnPart = kind == ReferenceKind::Cid || kind == ReferenceKind::Other ||
                           kind == ReferenceKind::Anchor || kind == ReferenceKind::Empty;
    // Fonts and imported style sheets are left where they are, unless that is this machine.
    const bool isObject = place != AddressPlace::StyleSource || kind == ReferenceKind::LocalFile;
    if (IsLink(place)) {
      const bool leads =
          kind != ReferenceKind::Anchor && kind != ReferenceKind::Empty && place != AddressPlace::OutlookLink;
      // Actions of forms and such places are kept apart: CheckTrackedLinks counts them as present
      // but gives them no new id.
      if (leads && place != AddressPlace::Link) found.formActions.insert(address);
      // The set answers whether a link is there; the list keeps the order of the page, with an
      // address that occurs twice entered once.
      if (leads && place == AddressPlace::Link && found.links.insert(address).second)
        found.linksInOrder.push_back(address);
    } else if (BeginsNoCase(address, LostPicture) && address.size() > LostPicture.size()) {
      found.lost.insert(HTTPDecode(std::string_view(address).substr(LostPicture.size()), true));
    } else if (!inNoScript && !isOwnPart && isObject) {
      found.objects.insert(address);
    }
    if (address == written) return {};
    return IsInStyle(place) ? address : AddressInHtml(address, CorrectHtmlLinksSep);
  };
  std::string result = THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    shown.Add(item);
    // Addresses within <noscript> are made absolute like the others, but what is shown there isn't
    // collected as an object.
    if (item.Tag == HtmlTag::NOSCRIPT) inNoScript = item.Kind == HtmlItemKind::OpeningTag;
    if (item.Opens(HtmlTag::META)) CorrectCharset(item, charset_);
    if (item.Opens(HtmlTag::IMG) && EqualNoCase(TrimView(item.StringbyName("src")), Blank)) {
      const std::string_view words = TrimView(item.StringbyName("alt"));
      found.lost.emplace(words.empty() ? Blank : words);
    }
    ForgetReader(item);
    // A blank, lest what stands around it become a tag.
    if (item.Opens(HtmlTag::BASE) && !item.StringbyName("href").empty()) item.Replace(" ");
    else ChangeAddresses(item, change);
  });
  found.hasHtml = shown.IsThere;
  return result;
}

/// As in browsers the first base with an address holds for the whole page, also for what stands before it.
void TMessageContent::TakeBase(std::string_view html) {
  std::string address;
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) {
    if (address.empty() && item.Opens(HtmlTag::BASE)) address = item.StringbyName("href");
  });
  // The address of a base may itself be relative: "img/" on a page from the folder "a/" gives
  // "a/img/".
  if (!address.empty()) SetHtmlBase(PhysicalUrl(TrimView(address), base_));
}

// Makes one reference absolute, then mends a stored path or undoes what was meant for one reader
// or an earlier letter. Apart from the note in `found` that something was mended it changes
// nothing, so HtmlParse can call it for each address.
std::string TMessageContent::Resolve(std::string_view reference, bool mendPaths, TFound &found) const {
  reference = TrimView(reference);
  std::string address = PhysicalUrl(reference, base_);
  const ReferenceKind kind = KindOfReference(address);
  if (mendPaths && kind == ReferenceKind::LocalFile) {
    std::string here = FileUrl(ResolveStoredPath(address, CampaignFolder));
    found.mended |= here != address;
    // The new address is a file as well, so `kind` still holds.
    address = std::move(here);
  }
  if (kind == ReferenceKind::Web) address = AddressForAll(address);
  // An address that leads through a link of a former letter is exchanged for the one behind it.
  // When that isn't known the address stays.
  if (const auto link = kind == ReferenceKind::Web ? FormerLinkOf(address) : std::nullopt)
    if (std::string own = AddressOfFormerLink(FolderAbove(CampaignFolder), link->Letter, link->Link); !own.empty())
      address = std::move(own);
  while (DeleteFinalSlash && kind == ReferenceKind::Web && address.ends_with('/') && !address.ends_with("://"))
    address.pop_back();
  return address;
}

void TMessageContent::UpdateObjectList(const TAddresses &found) {
  for (const auto &address : found) {
    const bool isNew = objects_.insert(address).second, isLocal = KindOfReference(address) == ReferenceKind::LocalFile;
    // New objects begin as embedded. A web picture that is known already keeps the person's
    // choice, while a local file is embedded again at each commit, since readers can't reach it.
    // An address with merge fields differs from reader to reader and isn't added.
    if ((isNew || isLocal) && !HaveSubstTokens(address)) embedded_.insert(address);
  }
  const auto isGone = [&](const std::string &address) { return !found.contains(address); };
  // What has left the page leaves both lists, so a web picture that returns later counts as new
  // and is embedded again.
  std::erase_if(objects_, isGone);
  std::erase_if(embedded_, isGone);
}

void TMessageContent::CheckTrackedLinks(const TFound &found) {
  std::vector<std::string> added;
  // Goes by the order of the page, since the ids are given in that order.
  for (const auto &address : found.linksInOrder)
    if (SupportedTrackingProtocol(address) && !Links.Find(address)) {
      // Older versions kept addresses without their escapes: such a link keeps its id.
      if (const std::string older = WebString(address); older != address && !found.links.contains(older))
        records_.Links.ChangeAddress(older, address);
      if (!Links.Find(address)) added.push_back(address);
    }
  records_.Links.AddNewLinks(added); // people know links by their ids as the first, the second ...
  TAddresses all = found.links;
  all.insert(found.formActions.begin(), found.formActions.end());
  contentLinks_.assign(all.begin(), all.end());
  // A link that was cut comes back by a paste, an undo or a later letter, with the marks that it had.
  std::set<int32_t> present;
  // Finds the ids that the page still uses. A link that was tracked when it was cut is tracked
  // again here, with its mark for unsubscribing.
  for (const std::string &address : contentLinks_)
    if (const TTrackedLink *link = Links.Find(address)) {
      present.insert(link->LinkId);
      if (leftTracked_.erase(link->LinkId)) records_.Links.AddTrackedLink(address, link->Unsubscribe);
    }
  // Has to come before UntrackAllBut, which takes away the marks that are looked for here. If link
  // 3 is tracked and gets cut, 3 is remembered and comes back tracked; one that the person had
  // switched off isn't remembered and comes back switched off. The entry for openings doesn't
  // stand in the page and is left out.
  for (const TTrackedLink &link : Links.Items())
    if (link.Tracked && link.LinkId != TTrackedLinks::OpeningId && !present.contains(link.LinkId))
      leftTracked_.insert(link.LinkId);
  // Links that are gone are no longer tracked, yet their entries stay findable by address, which
  // is what lets a returning link keep its id.
  records_.Links.UntrackAllBut(contentLinks_);
}

void TMessageContent::ForgetSentLinks() {
  leftTracked_.clear();
  Change([this](TMessageRecords &message) {
    // Taken before the list is cleared. Links that are tracked or still in the page go back with
    // their ids and no hits, as does the entry for openings; the others are dropped.
    const std::vector<TTrackedLink> all = message.Links.Items();
    message.Links.TrackedLinksClear(false, true);
    for (TTrackedLink link : all) {
      const auto isIt = [&](const std::string &address) { return IsSameLink(address, link.Url); };
      link.Hits = 0;
      if (link.Tracked || link.LinkId == TTrackedLinks::OpeningId || std::ranges::any_of(contentLinks_, isIt))
        message.Links.Add(std::move(link));
    }
  });
}

void TMessageContent::SetOpenTracking(bool on) {
  Change([on](TMessageRecords &message) {
    // The switch and the entry in the list of links stand for the same thing and change in one
    // edit, so a listener hears of both together.
    message.OpenTracking = on;
    if (on) message.Links.AddTrackedLink(TTrackedLinks::OpeningUrl, false);
    else message.Links.RemoveTrackedLink(TTrackedLinks::OpeningUrl);
  });
}

bool TMessageContent::HaveYourUnsubscribeLink(UnsubscribeKind kind) const {
  const bool byService = kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed;
  // The placeholder isn't reported while tracking is active and the service handles unsubscribing.
  // For the other kinds it means that the person's own address is still to be filled in.
  return hasHtml_ && !(TrackingActive && byService) &&
         std::any_of(contentLinks_.begin(), contentLinks_.end(), HasPlaceholder);
}

bool TMessageContent::HaveYourUnsubscribeLinkInText() const { return HasPlaceholder(text_); }

void TMessageContent::SetSourceUrl(std::string_view url) {
  sourceUrl_ = url;
  SetHtmlBase(url);
}

void TMessageContent::SetHtmlBase(std::string_view url) {
  // For a file the base is its folder, for a web page its address without the part behind "#".
  if (const auto path = PathOfReference(url)) base_ = FileUrl(FolderOf(*path));
  else base_ = UrlAbsolute(url.substr(0, url.find('#')), "");
  constexpr size_t longest = 500; // of the part that stands before each relative address of the page
  // Measures up to the last slash before the query, as a slash behind "?" belongs to no folder.
  // Without a slash the length is 0.
  if (!IsHtmlLocal() && base_.substr(0, base_.find('?')).rfind('/') + 1 > longest) base_.clear();
}

bool TMessageContent::IsHtmlLocal() const { return KindOfReference(base_) == ReferenceKind::LocalFile; }

// Replaces an address or a merge field in the HTML, the text, the lists and the header. The lists
// come first and the page last, so that Commit finds the new addresses known: a picture keeps its
// choice about embedding, and a link its id.
void TMessageContent::ReplaceEverywhere(std::string_view oldText, std::string_view newText) {
  std::string_view oldField = oldText, newField = newText;
  // "{Name}" is a field, "{A} {B}" isn't, as its first "}" isn't at the end. For a field `newText`
  // has to stand in braces too, since its first and last characters are cut off.
  const bool isField =
      oldText.size() > 2 && newText.size() > 2 && oldText.starts_with('{') && oldText.find('}') == oldText.size() - 1;
  if (isField) {
    oldField = oldField.substr(1, oldField.size() - 2);
    newField = newField.substr(1, newField.size() - 2);
  }
  const auto replaced = [&](std::string_view text) {
    return isField ? RenameField(text, oldField, newField, false) : ReplaceAddress(text, oldText, newText);
  };
  const auto replaceIn = [&](TAddresses &addresses) {
    // Entries of a set can't be changed in place, as their order depends on them. Two addresses
    // that become the same end up as one.
    TAddresses result;
    for (const auto &address : addresses) result.insert(replaced(address));
    addresses = std::move(result);
  };
  replaceIn(objects_);
  replaceIn(embedded_);
  for (auto &attachment : records_.Attachments) attachment = replaced(attachment);
  // Goes through a copy, because ChangeAddress alters the list meanwhile.
  for (const auto &link : std::vector<TTrackedLink>(Links.Items()))
    if (const std::string url = replaced(link.Url); url != link.Url) records_.Links.ChangeAddress(link.Url, url);
  for (auto field :
       {&THeaderInfos::FromName, &THeaderInfos::FromMail, &THeaderInfos::ReplyToName, &THeaderInfos::ReplyToMail,
        &THeaderInfos::ToName, &THeaderInfos::ToMail, &THeaderInfos::CcName, &THeaderInfos::CcMail,
        &THeaderInfos::ConfirmName, &THeaderInfos::ConfirmMail, &THeaderInfos::Subject, &THeaderInfos::Organization})
    records_.HeaderInfos.*field = replaced(HeaderInfos.*field);
  const auto replacedInText = [&] {
    // Text may hold an address as AddressInText writes it or in its raw form, so both are looked
    // for, and the new one goes in as AddressInText writes it.
    const std::string address = AddressInText(newText);
    return isField ? replaced(text_)
                   : ReplaceAddress(ReplaceAddress(text_, AddressInText(oldText), address), oldText, address);
  };
  // A text that was made from the HTML is left to Commit, which makes it anew from the changed
  // page. Replaced here, it would no longer fit its digest and would pass for a written one.
  const std::string text = IsMade(text_, textOf_) ? text_ : replacedInText();
  // The lists are changed already, and Commit compares them only with their state at its own
  // start. So these flags are handed to it.
  const unsigned changes =
      LinksChanged | ObjectsChanged | (text == text_ ? 0u : TextChanged) | (isField ? NoWayBack : 0u);
  text_ = text;
  Commit(isField ? RenameField(source_, oldField, newField, true)
                 : ReplaceAddressInHtml(source_, oldText, newText, CorrectHtmlLinksSep),
         false, changes);
}

void TMessageContent::SetText(std::string_view written) {
  const std::string text = TextForAll(written);
  if (text == text_) return;
  text_ = text;
  // Remembers what the HTML says at this moment. IsTextOlder later compares this with the page to
  // see whether the text has fallen behind.
  textOf_ = DigestOfText(source_);
  if (OnChange) OnChange(TextChanged);
}

// With an empty text this makes IsMade true, so the next commit that changes the HTML writes the
// text from it.
void TMessageContent::BeginText() { textOf_ = MadeOfNothing; }

void TMessageContent::SetBoth(std::string_view html, std::string_view text) {
  // All three are found out before SetSource, which changes the page that they depend on and
  // perhaps the text. A made text stays a made one, unless the HTML had been emptied and the new
  // text has words.
  const bool isKnown = !textOf_.empty(), isOlder = IsTextOlder(),
             isMade = IsMade(text_, textOf_) && (textOf_ != MadeOfNothing || TrimView(text).empty());
  SetSource(html);
  if (isMade) return;
  SetText(text);
  // SetText does nothing for an unchanged text, so the digest is set here in either case. Unknown
  // stays unknown; "older" can't equal a digest, so a text that had fallen behind still counts as
  // such beside the new page; else both are taken as belonging together.
  textOf_ = !isKnown ? "" : isOlder ? "older" : DigestOfText(source_);
}

bool TMessageContent::IsTextOlder() const {
  if (!hasHtml_ || TrimView(text_).empty() || textOf_.empty()) return false;
  // One match is enough: the HTML still says what it said when the text was written, or its words
  // are by now those of the text itself.
  return std::ranges::none_of(TextsOfHtml(source_), [&](const std::string &now) {
    return StringToMD5(now) == textOf_ || TrimView(now) == TrimView(text_);
  });
}

void TMessageContent::SetProjectCharset(std::string_view name) {
  // No name and "-1" both mean the default; if that says nothing either, UTF-8 is taken.
  if (name.empty() || name == "-1") name = DefaultCharset;
  if (name.empty() || name == "-1") name = "UTF-8";
  if (name == charset_) return;
  charset_ = DefaultCharset = std::string(name);
  if (OnChange) OnChange(CharsetChanged);
  // The page is committed again because its charset in <meta> and the writing of the euro sign
  // depend on the name just set.
  Commit(std::string(source_), false);
}

void TMessageContent::SetEmbedded(std::string_view address, bool embedded) {
  const auto object = objects_.find(address);
  // Addresses that aren't objects of the page are ignored, as are those that IsExternal denies and
  // those with merge fields, which have no single content to embed.
  if (object == objects_.end() || !IsExternal(address) || HaveSubstTokens(address)) return;
  const bool changed = embedded ? embedded_.insert(*object).second : embedded_.erase(*object) > 0;
  if (changed && OnChange) OnChange(ObjectsChanged);
}

void TMessageContent::SetAllEmbedded(bool embedded) {
  // The listener is put aside during the loop, so it hears of the change once rather than for each
  // object, and only when the choice differs in the end.
  const auto tell = std::exchange(OnChange, nullptr);
  const TAddresses before = embedded_;
  for (const std::string &address : objects_) SetEmbedded(address, embedded);
  OnChange = tell;
  if (OnChange && embedded_ != before) OnChange(ObjectsChanged);
}

std::string TMessageContent::CacheFile(std::string_view address) const {
  return TObjectCache(CampaignFolder).FileOf(address);
}

std::vector<std::string> TMessageContent::OwnFiles() const {
  std::vector<std::string> names;
  const auto add = [&](const std::string &path) {
    // The folder ends with a slash, so the rest is a name relative to it, such as
    // "pictures/a.png".
    if (IsInside(path, CampaignFolder)) names.push_back(path.substr(CampaignFolder.size()));
  };
  // An address with merge fields names another file for each reader, so it gives no name here.
  for (const std::string &address : objects_)
    if (const auto path = HaveSubstTokens(address) ? std::nullopt : PathOfReference(address)) add(*path);
  std::ranges::for_each(Attachments, add);
  return names;
}

std::string TMessageContent::AddressOfLost(std::string_view name) {
  // Drops the first eight characters of the file address and puts the rest behind "about:blank#".
  // HtmlParse goes the other way with HTTPDecode to get the name of the lost picture.
  return std::string(LostPicture) + FileUrl(name).substr(std::string_view("file:///").size());
}

std::vector<std::string> TMessageContent::MissingObjects() const {
  TObjectCache cache(CampaignFolder);
  cache.ReadNames();
  std::vector<std::string> missing;
  // Local files don't come from the cache, and addresses with merge fields can't be fetched before
  // the reader is known; neither counts as missing.
  for (const auto &address : objects_)
    if (KindOfReference(address) != ReferenceKind::LocalFile && !HaveSubstTokens(address) && !cache.Has(address) &&
        UrlToExt(address) != "js") // no mail program runs it
      missing.push_back(address);
  return missing;
}

bool TMessageContent::Load(std::string_view html, const TIni &ini, int version) {
  // The charset must be set before this call, as the stored addresses are decoded by it.
  const int codePage = GetCodepageFromCharset(charset_);
  textOf_ = ini.ReadString("General", "TextOf");
  bool mended = false;
  const auto mendedPath = [&](const std::string &path) {
    std::string found = ResolveStoredPath(path, CampaignFolder);
    mended |= found != path;
    return found;
  };
  const auto load = [&](std::string_view count, std::string_view section) {
    TAddresses addresses;
    for (const auto &stored : LoadList(ini, count, section)) {
      const std::string address = DecodeStored(stored, codePage);
      // File addresses are brought to the present folder here just as Resolve does it in the page.
      // Otherwise the two would differ, and the files would be taken for new ones.
      if (const auto path = PathOfReference(address)) addresses.insert(FileUrl(mendedPath(*path)));
      else addresses.insert(address);
    }
    return addresses;
  };
  embedded_ = load("EmbedCount", "EmbedEntries");
  std::erase_if(embedded_, HaveSubstTokens);
  // These have to be there before the commit. UpdateObjectList would take a missing one for new
  // and embed it, against what the person had chosen.
  objects_ = load("ObjCount", "ObjEntries");
  records_.Attachments.clear();
  for (const auto &stored : LoadList(ini, "FileCount", "FileEntries"))
    records_.Attachments.push_back(mendedPath(DecodeStored(stored, codePage)));
  if (version > 1) LoadTrackedLinks(ini);
  // Commit stands first, so that it runs even when a path was mended above. With true for
  // `mendPaths` it also leaves the loaded text version alone.
  return Commit(html, true) || mended;
}

void TMessageContent::LoadTrackedLinks(const TIni &ini) {
  const int codePage = GetCodepageFromCharset(charset_);
  records_.Links.TrackedLinksClear(OpenTracking, true);
  // The settings tell which character parts the fields of an entry; without that it is a tab.
  const auto separator = static_cast<char>(ini.ReadInteger("General", "TrackedLinksSep", '\t'));
  for (const auto &value : LoadList(ini, "TrackedLinksCount", "TrackedLinksEntries")) {
    TTrackedLink link;
    if (!TTrackedLinks::TextToEntry(value, separator, link)) continue;
    link.Url = DecodeStored(link.Url, codePage);
    records_.Links.Add(std::move(link));
  }
  // The entry for openings has an id of its own and is added when the settings lack it, in accord
  // with the switch.
  if (!Links.FindId(TTrackedLinks::OpeningId))
    records_.Links.Add({std::string(TTrackedLinks::OpeningUrl), OpenTracking, false, TTrackedLinks::OpeningId, 0});
  // Settings that don't count tracked links may still list the links of the page, which then go in
  // without a mark for unsubscribing.
  if (!ini.Find("General", "TrackedLinksCount"))
    for (const auto &value : LoadList(ini, "LinksCount", "LinksEntries"))
      records_.Links.AddTrackedLink(DecodeStored(value, codePage), false);
  // Needs the links and their ids, so it comes after they were read.
  LoadLeftTracked(ini);
}

void TMessageContent::LoadLeftTracked(const TIni &ini) {
  leftTracked_.clear();
  // A key that is there decides, even an empty one, which means that no link waits to be tracked
  // again.
  if (const std::optional<std::string> ids = ini.Find("General", LeftTrackedKey)) {
    for (const std::string &id : ParseTokens(*ids, ",")) leftTracked_.insert(static_cast<int32_t>(converttoint(id)));
    return;
  }
  // Earlier versions didn't write down why a link isn't followed: who had it in his page and switched it off is believed.
  for (const TTrackedLink &link : Links.Items())
    if (!link.Tracked && link.LinkId != TTrackedLinks::OpeningId) leftTracked_.insert(link.LinkId);
  // Example: links 4 and 5 aren't tracked, and the saved page had 4 alone. 4 was switched off on
  // purpose and is taken out; 5 had been cut and will be tracked when it comes back.
  for (const auto &value : LoadList(ini, "LinksCount", "LinksEntries"))
    if (const TTrackedLink *link = Links.Find(DecodeStored(value, GetCodepageFromCharset(charset_))))
      leftTracked_.erase(link->LinkId);
}

void TMessageContent::SaveIncludedIni(TIni &ini) const {
  const int codePage = GetCodepageFromCharset(charset_);
  const auto write = [codePage](const std::string &value) { return EncodeStored(value, codePage); };
  ini.WriteString("General", "TextOf", textOf_);
  SaveList(ini, "EmbedCount", "EmbedEntries", embedded_, write);
  SaveList(ini, "ObjCount", "ObjEntries", objects_, write);
  SaveList(ini, "FileCount", "FileEntries", Attachments, write);
  ini.WriteInteger("General", "TrackedLinksSep", 0xA4);
  // Takes the link by value, as its address is encoded for the file while the one in memory must
  // stay as it is.
  SaveList(ini, "TrackedLinksCount", "TrackedLinksEntries", Links.Items(), [codePage](TTrackedLink link) {
    link.Url = EncodeStored(link.Url, codePage);
    return TTrackedLinks::EntryToText(link);
  });
  // LoadLeftTracked needs the links of the page when the ids below aren't there.
  SaveList(ini, "LinksCount", "LinksEntries", contentLinks_, write);
  std::string left;
  for (const int32_t id : leftTracked_) left += (left.empty() ? "" : ",") + std::to_string(id);
  // Called without ids as well: when LoadLeftTracked doesn't find the key it infers them from the
  // other lists.
  ini.WriteString("General", LeftTrackedKey, left);
}
