/*
 * Brings a page, a template, another campaign's message or a text into the open campaign. The work
 * runs inside Try, which flushes edits before it, rebuilds the message after it and turns known
 * errors into a false result. HTML is prepared in a copy of the content, and the questions about
 * text, results and texts for some come before Take puts it into the campaign. Owners, links and
 * the text version follow, until EndReplacing closes what Take began.
 */
#include "exchange/MessageImport.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/AnotherMessage.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/HeaderFile.h"
#include "campaign/KeptTexts.h"
#include "campaign/PageImport.h"
#include "campaign/QualityCache.h"
#include "editor/IncludedPictures.h"
#include "editor/RulesOfTexts.h"
#include "message/LinkPlaces.h"
#include "message/ObjectCache.h"
#include "message/PhysicalUrl.h"
#include "message/ReferenceFiles.h"
#include "message/TextOfHtml.h"
#include "online/LocalServers.h"
#include "online/PageObjects.h"
#include "sending/CampaignChecks.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/TextImport.h"
#include "templates/files/TemplateFiles.h"
#include <QScopedValueRollback>
#include <chrono>

namespace {

/// The HTML of another campaign with its own files copied into this one. It may come from a stranger: what it names beside
/// them stays where it is.
std::string WithItsFiles(const TMessageContent &from, const std::string &campaignFolder) {
  // Nothing returned leaves an address as it is, which is the case for those that name no local
  // file. A local file outside the other campaign's Html folder, or one that is gone, becomes
  // "about:blank".
  return ChangeAddressesOf(from.GetSource(), [&](std::string_view address, AddressPlace) -> std::optional<std::string> {
    const auto path = PathOfReference(address);
    if (!path) return {};
    const std::string file = FindWhateverCase(*path);
    if (!IsInside(file, from.CampaignFolder + "Html/") || !FileExists(file)) return "about:blank";
    const std::string copy = CopyFile2Campaign(campaignFolder, CampaignPart::Included, file);
    TQualityCache(campaignFolder).CopyToQualityCache(copy);
    return FileUrl(copy);
  });
}

void CopyOutsideObjects(const TMessageContent &from, const std::string &campaignFolder) {
  const TObjectCache cache(campaignFolder);
  for (const std::string &address : from.ObjList()) {
    const std::string file = from.CacheFile(address);
    // An address this campaign has already cached keeps its present copy.
    if (IsExternal(address) && FileExists(file) && !cache.Has(address)) cache.Put(address, ReadFile(file));
  }
}

} // namespace

/// Tells why something could not be read or copied.
bool TMessageImport::Try(const std::function<bool()> &import) {
  try {
    // Comes first, so that the import sees what was typed last and no pending edit arrives on top
    // of the new message.
    emit session_.Campaign.FlushEdits();
    const bool isDone = import();
    // The message is rebuilt even when the import returns false, but not when it throws.
    session_.MessageBuilds.BuildMessage(true);
    // A stopped download ends up here: the person knows of it, so nothing is told.
    return isDone;
  } catch (const EAbort &) {
    return false;
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Stopped);
    return false;
  }
}

bool TMessageImport::HtmlFromFile() {
  std::string &lastFolder = session_.Program.Folder(DefaultFolder::Html);
  const auto file = session_.Ask.AskFile({.kinds = "htm,all", .start = lastFolder});
  if (!file) return false;
  lastFolder = FolderOf(*file);
  return HtmlFrom(FileUrl(*file));
}

bool TMessageImport::HtmlFromWeb(const std::string &address) { return HtmlFrom(address); }

bool TMessageImport::HtmlFromTemplate(const std::string &page, const std::string &folder) {
  return HtmlFrom(FileUrl(page), folder);
}

bool TMessageImport::HtmlFrom(const std::string &address, const std::string &templateFolder) {
  return Try([&] {
    TPageObjects objects(session_, internet_);
    objects.SkipCache = true;
    objects.Page = PathOfReference(address) ? "" : IsExternal(address) ? address : "http://" + address;
    // With a local page nothing of the web was asked for by the person, so its first download
    // already counts as unasked.
    objects.IsUnasked = objects.Page.empty();
    bool isMissing = false;
    using TClock = std::chrono::steady_clock;
    TClock::duration waited{}; // for style sheets, of which a page may name thousands that never come
    const auto download = [&](const std::string &url) -> std::optional<std::string> {
      // With a timeout of 30000 ms, no download starts once more than 120 seconds were spent on
      // unasked ones. One begun just before still runs to its end.
      if (waited > std::chrono::milliseconds(4 * session_.Options.TimeOut_Get)) return std::nullopt;
      std::vector<TGetUrl> page{{url}};
      const auto start = TClock::now();
      objects.MultipleGetUrl(page);
      // The exception leaves GetHtmlMessage and the import at once and is caught in Try.
      if (objects.WasStopped()) throw EAbort();
      // Time spent on the page the person named isn't counted.
      if (objects.IsUnasked) waited += TClock::now() - start;
      // The downloads of one import draw on the same room, each taking away its size in bytes.
      objects.Room -= std::ssize(page[0].Content);
      isMissing = page[0].Content.empty();
      // The person has named the page alone. All that follows is the page's wish, its own address too.
      objects.IsUnasked |= !isMissing;
      return isMissing ? std::nullopt : std::optional(std::move(page[0].Content));
    };
    // A copy without OnChange: the campaign hears of nothing until Take, and giving up before that
    // leaves its page as it was.
    TMessageContent page = session_.Campaign.Content;
    page.OnChange = nullptr;
    TAct act;
    std::optional<OldResults> results;
    // Fills act and results, which are read after GetHtmlMessage. A true result from there must
    // therefore mean that this ran and agreed, or *results would be empty.
    const auto agrees = [&] {
      const std::string &text = session_.Campaign.Content.GetText();
      const bool isOwn = !TrimView(text).empty() && TextVersionIsCorrect(text);
      // Who begins with a template has written nothing yet: no text of another message may stay behind its back.
      const bool isReplaced = !HasWrittenText() || (!templateFolder.empty() && !isOwn);
      // With nothing of the person's own to lose the text is replaced unasked. A question given up
      // leaves act empty, then results too, and so refuses the import.
      act = isReplaced ? "qsReplace" : AskAboutText("qsImportHtmlConvertToText");
      if (act) results = AskAboutResults(session_.Campaign, session_.Ask);
      return results.has_value();
    };
    if (!GetHtmlMessage(page, address, download, session_.Ask, templateFolder, agrees)) {
      if (isMissing) session_.Ask.Tell(LocFormat("qsObjectNotFetched", address), Picture::Stopped);
      return false;
    }
    // Only a template has a folder of kept texts and owners. Its address was made by FileUrl in
    // HtmlFromTemplate, hence the path is taken without a test.
    const std::string kept = templateFolder.empty() ? "" : FolderOf(*PathOfReference(address));
    // Has to come before Take, as it may rename fields in the page and may still be given up.
    if (!kept.empty() && FileExists(kept + CampaignFile::TextsForSome) && !TakeTexts(page, kept)) return false;
    NoteTakenPage(page.SourceUrl()); // a campaign says of itself where its page was, and perhaps isn't this person's
    page.SetSource(TIncludedPictures(session_.Campaign.Folder).TakeData(page.GetSource()));
    Take(page, *results);
    const auto owners = kept.empty() ? "" : ReadFileIfExists(kept + std::string(GivenTemplate));
    // A missing file gives "", an empty one "?", and another its content.
    TakeOwners(owners && owners->empty() ? "?" : owners.value_or(""), act == "qsReplace"); // anybody may have made it
    KnowUnsubscribeLinks();
    KnowUnsubscribeKind();
    if (act == "qsReplace")
      SetText(EditorHtml2Text(session_.Campaign.Content.GetSource(), session_.Options.CorrectHTMLLinksSep));
    // Closes the replacement begun in Take. The returns of false stand before Take; one added
    // after it would leave the replacement open.
    session_.Campaign.Content.EndReplacing();
    return true;
  });
}

/// A text that says what the message says goes with it.
bool TMessageImport::HasWrittenText() const {
  // Emptying the page in a copy takes along a text that only repeats it. What GetText still gives
  // there was written by itself.
  TMessageContent without = session_.Campaign.Content;
  without.OnChange = nullptr;
  without.SetSource("");
  return !TrimView(without.GetText()).empty();
}

static void TakeSender(TCampaignDocument &other) {
  // Both imports from a campaign do this right after LoadMessage, so the sender is there before
  // the owners are worked out.
  const THeaderInfos header = THeaderFile::LoadHeaderIni(TIni::FromFile(other.Folder + CampaignFile::Header), "").Infos;
  other.Content.Change([&](TMessageRecords &message) { message.HeaderInfos = header; });
}

std::string TMessageImport::OwnersOf(const TCampaignDocument &other) const {
  // A campaign outside the program's own folder counts as given by somebody, whatever it says of
  // itself.
  return session_.Folders.IsInCampaignFolder(other.Folder) ? OwnersOfMessage(other) : "?";
}

/// `isWhole`: nothing of the former message is left.
void TMessageImport::TakeOwners(const std::string &owners, bool isWhole) {
  const bool isGiven = owners == "?", areOthers = AreOthers(owners, session_.Campaign);
  session_.Campaign.ChangePreferences([&](TCampaignPreferences &own) {
    // Once set, the mark stays: a later import of the person's own message doesn't clear it here.
    own.IsMessageGiven |= isGiven;
    // For a whole replacement the owners are overwritten, with "" when they are "?" or none. For a
    // partial one only known others replace them; "?" sets the mark above and leaves them alone.
    if (isWhole || (areOthers && !isGiven)) own.MessageOf = isGiven ? "" : owners;
  });
}

TAct TMessageImport::AskAboutText(const char *question) {
  // Giving up returns an empty act, which both callers take as a refusal.
  return AskAct(session_.Ask, {.text = Loc(question), .acts = {"qsReplace", "qsKeepTextVersion"}});
}

void TMessageImport::Take(const TMessageContent &page, OldResults results) {
  TCampaign &campaign = session_.Campaign;
  // Left open on return: the caller goes on with links and text and then calls EndReplacing.
  campaign.Content.BeginReplacing();
  unsigned changes = 0;
  {
    // An undo would bring the empty page between the two.
    const QScopedValueRollback collecting(campaign.Content.OnChange, {[&](unsigned each) { changes |= each; }});
    BeginAnotherMessage(campaign, results);
    campaign.Content.SetSourceUrl(page.SourceUrl());
    campaign.Content.SetSource(page.GetSource());
    campaign.Content.SetAllEmbedded(false); // no effect on the campaign's own files, which have to travel
  }
  // Must stay behind the block, or the call would reach the collector and nobody would hear of the
  // new message.
  campaign.Content.OnChange(changes);
}

/// A link of the person's own goes with the message that had it, and comes with it.
void TMessageImport::KnowUnsubscribeKind(const TCampaignDocument *other) {
  const TCampaign &campaign = session_.Campaign;
  const TTrackedLink *link = campaign.Content.Links.IsLinkForUSB();
  const bool hasOwn = link && !IsSameLink(link->Url, UnsubscribePlaceholder);
  const auto own = static_cast<int>(UnsubscribeKind::Own);
  int kind = campaign.Preferences.Tracking.UnsubscribeKind;
  // The other campaign's setting is taken only when the message brings a link of its own. A page
  // or template has no such campaign, so it can at most turn Own into Service.
  if (hasOwn && other) kind = other->Preferences.Tracking.UnsubscribeKind;
  else if (kind == own && campaign.Content.HaveYourUnsubscribeLink(UnsubscribeKind::Own))
    kind = static_cast<int>(UnsubscribeKind::Service);
  // Preferences aren't touched when the kind stays the same.
  if (kind != campaign.Preferences.Tracking.UnsubscribeKind)
    session_.Campaign.ChangePreferences(
        [&](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = kind; });
}

/// A template says in the addresses which links were to unsubscribe. Whether they are to do so here is asked before a send.
void TMessageImport::KnowUnsubscribeLinks() {
  // Collected first, because adding links while walking through the same list could upset the
  // loop.
  std::vector<std::string> found;
  for (const TTrackedLink &link : session_.Campaign.Content.Links.Items())
    if (IsAddressToUnsubscribe(link.Url) && !link.Unsubscribe) found.push_back(link.Url);
  if (found.empty()) return;
  session_.Campaign.Content.Change([&](TMessageRecords &message) {
    for (const std::string &url : found) message.Links.AddTrackedLink(url, true);
  });
  session_.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.IsLinkGiven = true; });
}

void TMessageImport::SetText(const std::string &text) { session_.Campaign.Content.SetText(text); }

/// False when the person gave up.
bool TMessageImport::TakeTexts(TMessageContent &message, const std::string &folder) {
  // Starts from a copy of this campaign's texts, to which the folder's texts and rules are added.
  // The campaign's own list is not changed by these two loads.
  TReferences theirs = session_.Campaign.References;
  TakeKeptTexts(theirs, folder);
  LoadRuleFromFile(theirs, folder + CampaignFile::Rules);
  const auto fields = TakeTextsForSome({message.GetSource(), message.GetText()}, theirs, LastFolder(folder), session_);
  if (!fields) return false;
  // A text called "City" there and "City2" here turns "{City}" into "{City2}" throughout the
  // message.
  for (const auto &[there, here] : *fields) message.ReplaceEverywhere("{" + there + "}", "{" + here + "}");
  return true;
}

bool TMessageImport::HtmlFromCampaign(const std::string &folder) {
  return Try([&] {
    TCampaignDocument other;
    other.LoadMessage(folder);
    TakeSender(other);
    if (!other.Content.HasHtml()) throw ETovarelle(Loc("qsCampaignWithoutMessage"));
    // Without a text there the present one is kept, as there is nothing to replace it with. The
    // question is asked only when both sides have a text worth keeping.
    const TAct act = other.Content.GetText().empty() ? "qsKeepTextVersion"
                     : HasWrittenText()              ? AskAboutText("qsImportHtmlConvertToTextFromArchive")
                                                     : "qsReplace";
    const std::optional<OldResults> results = act ? AskAboutResults(session_.Campaign, session_.Ask) : std::nullopt;
    // Changes other.Content in place, so it stands before the copy to `page` and before its text
    // is read below.
    if (!results || !TakeTexts(other.Content, folder)) return false;
    TMessageContent page = other.Content;
    // The copy now belongs to this campaign. WithItsFiles still gets other.Content, whose folder
    // tells which files were its own.
    page.CampaignFolder = session_.Campaign.Folder;
    page.SetSource(WithItsFiles(other.Content, session_.Campaign.Folder));
    CopyOutsideObjects(other.Content, session_.Campaign.Folder);
    Take(page, *results);
    // Comes after Take, since it works on the links of the new page. The choice of tracking is
    // carried over for links found there; the one that counts openings is left out.
    session_.Campaign.Content.Change([&](TMessageRecords &message) {
      for (const TTrackedLink &link : other.Content.Links.Items()) {
        if (link.LinkId == TTrackedLinks::OpeningId || !message.Links.Find(link.Url)) continue;
        if (link.Tracked) message.Links.AddTrackedLink(link.Url, link.Unsubscribe);
        else message.Links.RemoveTrackedLink(link.Url);
      }
    });
    KnowUnsubscribeKind(&other);
    TakeOwners(OwnersOf(other), act == "qsReplace");
    // Links of a campaign from elsewhere are marked as given, and a mark the other campaign
    // already had is passed on.
    if (other.Preferences.Tracking.IsLinkGiven || !session_.Folders.IsInCampaignFolder(folder))
      session_.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Tracking.IsLinkGiven = true; });
    if (act == "qsReplace") SetText(other.Content.GetText());
    TakeMailsOf(session_.Campaign, other);
    session_.Campaign.Content.EndReplacing();
    return true;
  });
}

bool TMessageImport::TextFromFile() {
  std::string &lastFile = session_.Program.TextImport;
  const auto file = session_.Ask.AskFile({.kinds = "txt,all", .start = lastFile});
  if (!file) return false;
  lastFile = *file;
  session_.Program.Folder(DefaultFolder::Text) = FolderOf(*file);
  return Try([&] {
    const auto text = TextFileImport(*file, session_.Ask);
    // Without a text the campaign keeps its own, and the import returns false.
    if (text) SetText(*text);
    return text.has_value();
  });
}

bool TMessageImport::TextFromCampaign(const std::string &folder) {
  return Try([&] {
    TCampaignDocument other;
    other.LoadMessage(folder);
    TakeSender(other);
    if (other.Content.GetText().empty()) throw ETovarelle(Loc("qsCampaignWithoutText"));
    // Fields may get other names here, so the text is set only afterwards.
    if (!TakeTexts(other.Content, folder)) return false;
    SetText(other.Content.GetText());
    // In a campaign without HTML the text is the whole message, so its owners replace the former
    // ones entirely.
    TakeOwners(OwnersOf(other), !session_.Campaign.Content.HasHtml());
    TakeMailsOf(session_.Campaign, other);
    return true;
  });
}
