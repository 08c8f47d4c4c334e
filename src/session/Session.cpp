/*
 * Gathers what the pages share into one message and remembers what the account service answered.
 * The constructor reads only the program's settings; options and folders follow in
 * ReadOptionsAffichage, which has to run before a snapshot can reflect them. TakeAccount stores
 * answers, TrackingInfos chooses among them for a given campaign, and Snapshot adds the result to
 * the campaign's own snapshot, together with signature, web copy, folders and options.
 */
#include "session/Session.h"
#include "base/Disks.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "message/MergeFields.h"
#include "session/ChosenSettings.h"
#include "session/Senders.h"
#include <algorithm>
#include <filesystem>
#include <memory>
#include <system_error>

namespace {

constexpr const char *languageRulesFile = "lngrules.dat";

std::shared_ptr<const TLanguageRules> ReadLanguageRules(const std::string &applicationData) {
  return std::make_shared<TLanguageRules>(
      TLanguageRules::FromText(ReadFileIfExists(applicationData + languageRulesFile).value_or("")));
}

} // namespace

TSession::TSession(TSettings &settings, TAsk &ask) : Settings(settings), Ask(ask), Folders(settings) {
  Program.ReadRegisters(settings);
}

void TSession::ReadOptionsAffichage() {
  Options.ReadOptionsAffichage(Folders.ApplicationData());
  Folders.Load();
}

// The first folder goes in unchecked, the others only when their disk and directory are there.
// `isOneAway` is set to true but never to false, so the caller has to start it at false.
std::vector<std::string> TSession::CampaignPlaces(bool *isOneAway) const {
  std::vector<std::string> places{FolderAbove(Campaign.Folder)}, others = Campaign.Preferences.PlacesOfOriginals();
  others.insert(others.begin(), Folders.Campaigns);
  for (const std::string &other : others) {
    std::error_code error;
    // Compares the folders themselves and not their spelling, so one folder reached by two paths
    // is listed once. With `error` it reports failure without throwing, and a failed comparison
    // counts as different.
    const auto isSame = [&](const std::string &place) { return std::filesystem::equivalent(place, other, error); };
    const bool isThere = StateOfDisk(other) == DiskState::There && DirectoryExists(other);
    if (!isThere && isOneAway) *isOneAway = true;
    if (isThere && std::ranges::none_of(places, isSame)) places.push_back(other);
  }
  return places;
}

void TSession::WriteRegisters() {
  // Without an open campaign, LastCampaign keeps the value it had.
  if (Campaign.IsOpen()) {
    TakeChosenSettings(Program, Campaign.Stored(), Campaign);
    Program.LastCampaign = Campaign.Folder;
  }
  Program.WriteRegisters(Settings);
}

TMessageSnapshot TSession::Snapshot(const TCampaignDocument &campaign, BuildPurpose purpose, SendMode mode) const {
  TMessageSnapshot snapshot = campaign.Snapshot(purpose, mode);
  if (const TSignature *signature = Signatures.GetSignatureInfos(campaign.Preferences.SignatureId))
    snapshot.Signature = TSignatureText{WithWholeFields(WithoutMarks(signature->Html)), WithoutMarks(signature->Text)};
  // Needs both the copy and its site: if either is gone, the snapshot keeps what the campaign gave
  // it.
  if (const TWebCopyInfos *copy = WebCopies.GetItemByID(campaign.Preferences.WebCopyId))
    if (const TUploadFtpSite *site = UploadSites.Find(copy->FTPNickName))
      snapshot.WebCopy =
          copy->GetContent(*site, campaign.Preferences.CampaignId, Options.CorrectHTMLLinksSep ? "&amp;" : "&");
  snapshot.SharedFolders = {Folders.Sub, TSignatures::PicturesFolder(Folders.ApplicationData()),
                            campaign.Folder + CampaignFolder::TextsForSome};
  // Read anew for each snapshot, so a changed rules file counts from the next message on. A
  // missing file gives the rules of an empty text.
  snapshot.LanguageRules = ReadLanguageRules(Folders.ApplicationData());
  snapshot.Tracking = TrackingInfos(campaign);
  for (std::string *text : {&snapshot.Html, &snapshot.Text}) *text = WithOwnMails(*this, std::move(*text), campaign);
  snapshot.NewContentIds = Options.NewCidEmbeded;
  snapshot.EncodeLinkValues = Options.substlnkEncparams;
  snapshot.CorrectLinkSeparator = Options.CorrectHTMLLinksSep;
  snapshot.EncodeMoreThan127 = Options.EncMoreThan127;
  return snapshot;
}

TTrackingInfos TSession::TrackingInfos(const TCampaignDocument &campaign) const {
  TTrackingInfos tracking = campaign.TrackingInfos();
  tracking.UsbAdmin = UnsubscribeContact(campaign);
  // After a failure the last accepted answer stands in for the latest one.
  const TAccountAnswer &account = Account.Failure.empty() ? Account : accepted_;
  tracking.Suspended = account.ForceNoTrk;
  tracking.HitUrl = account.HitUrl;
  tracking.UsbUrl = account.UsbUrl;
  tracking.wwwRoot = account.wwwRoot;
  // Looked up by campaign: an answer about campaign B leaves the links of campaign A as they were.
  if (const auto links = links_.find(tracking.CampaignId); links != links_.end()) {
    tracking.LinksId = links->second.Id;
    tracking.PersonKey = links->second.PersonKey;
  }
  return tracking;
}

void TSession::TakeAccount(const TAccountAnswer &answer) {
  Account = answer;
  // An answer without HitUrl never replaces the accepted one, so the fallback in TrackingInfos
  // keeps its addresses.
  if (!answer.HitUrl.empty()) accepted_ = answer;
  if (!answer.CampaignID.empty()) links_[answer.CampaignID] = {answer.LinksID, answer.PersonKey};
}
