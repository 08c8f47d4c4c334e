/*
 * Holds the open campaign beside a copy of what its files held last, and tells views by signals
 * what changes. Settings report through ChangePreferences, list and content through the callbacks
 * of Watch, and all end in SetDirty; Saved renews the copy and clears the mark. BeginLetter and
 * ClearHtml change the document only, so results of the former letter may lie in the folder until
 * the save.
 */
#include "campaign/Campaign.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "campaign/FormerMessages.h"
#include "shared/Ini.h"

TCampaign::TCampaign() {
  connect(this, &TCampaign::FlushEdits, this, &TCampaign::EndCellEdits); // the first connection is served first
  Watch();
}

void TCampaign::ChangePreferences(const std::function<void(TCampaignPreferences &)> &edit) {
  // A copy, since Preferences refers to the very settings that are edited. An edit without effect
  // marks and tells nothing.
  const TCampaignPreferences before = Preferences;
  edit(TCampaignDocument::Preferences);
  if (before == Preferences) return;
  SetDirty(true);
  emit PreferencesChanged(before);
}

void TCampaign::BeginLetter() {
  // Asked before the letter's number rises, after which ResultsFolder is empty and files on the
  // disk no longer count.
  const bool wasFollowed = HasResults();
  if (IsOpen() && BeforeResultsGo) BeforeResultsGo(Folder);
  ChangePreferences([&](TCampaignPreferences &settings) { // while the links are still there
    settings.Tracking.FormerIds =
        AddFormerMessage(settings.Tracking.FormerIds, settings.Tracking.Id, Content.Links.Items());
    settings.ForgetTracking();
    ++settings.Tracking.Letter;
    settings.Routing.TestIds = CleanUpRoutIDs(settings.Routing.TestIds + ";" + settings.Routing.Ids);
    if (!wasFollowed) return;
    ForgetFirstSending(settings);
    settings.Tracking.ReachedBefore = Reached.Count();
  });
  if (wasFollowed && Record) Record->ForgetLetter();
  // The result columns themselves stay, with empty cells; ClearHtml deletes them afterwards.
  std::vector<int> columns;
  for (int column = 0; column < Recipients.GetfieldCount(); ++column)
    if (Recipients.Fields()[column].InContent(ResultKinds)) columns.push_back(column);
  Recipients.BeginUpdate();
  for (const TRow row : Recipients.Rows())
    for (const int column : columns)
      if (!row.IsEmptyField(column)) row.SetField(column, "");
  Recipients.EndUpdate();
  Content.Change([](TMessageRecords &message) {
    for (const TTrackedLink &link : message.Links.Items()) message.Links.SetHits(link.LinkId, 0);
  });
}

void TCampaign::ClearHtml() {
  BeginLetter();
  // Backwards, since a deletion moves the columns behind it: going up, with results in 2 and 3,
  // the former 3 would slip into place 2 and be missed.
  for (int column = Recipients.GetfieldCount() - 1; column >= 0; --column)
    if (Recipients.Fields()[column].InContent(ResultKinds)) Recipients.DeleteColumn(column);
  Content.SetSource("");
  Content.Change([&](TMessageRecords &message) { message.Links.TrackedLinksClear(message.OpenTracking); });
}

/// An archive names the people of every letter, followed or not.
static bool WasFollowedElsewhere(const std::string &folder) {
  return FileExists(folder + CampaignFile::LetterPeople) &&
         !TIni::FromFile(folder + CampaignFile::SentElsewhere).ReadString("Tracking", "IDCMP").empty();
}

bool TCampaign::HasResults() const {
  if (!IsOpen()) return false;
  // An id is enough even without any file. The files are asked only when they belong to the
  // present letter.
  if (!Preferences.Tracking.Id.empty()) return true;
  const std::string folder = ResultsFolder();
  return !folder.empty() && (FileExists(folder + CampaignFile::TrackingResults) || WasFollowedElsewhere(folder));
}

std::string TCampaign::ResultsFolder() const {
  // With 2 stored and 3 in the document the files are still those of letter 2; Saved makes both
  // equal again.
  return Preferences.Tracking.Letter == stored_.Preferences.Tracking.Letter ? Folder : "";
}

void TCampaign::Watch() {
  Recipients.OnDirty = [this] {
    if (Recipients.IsDirty()) SetDirty(true);
  };
  Content.OnChange = [this](unsigned changes) {
    SetDirty(true);
    emit ContentChanged(changes);
  };
}

std::string TCampaign::Name() const { return LastFolder(Folder); }

TCampaignDocument TCampaign::Copy() const {
  TCampaignDocument copy = *this;
  // The callback holds this campaign's pointer: left in place, it would mark the campaign dirty
  // when the copy changes.
  copy.Content.OnChange = nullptr;
  return copy;
}

void TCampaign::Open(TCampaignDocument document, bool changed, std::unique_ptr<TOpenFolder> place) {
  TCampaignDocument::operator=(std::move(document));
  if (place) place_ = std::move(place);
  else Hold();
  // After the assignment, which may have replaced the callbacks.
  Watch();
  // Also when `changed` is true: document and copy are equal then, and the mark alone tells that
  // something is unsaved.
  stored_ = Copy();
  TakenTexts.clear();
  MailsGoTo.clear();
  SetDirty(changed);
  emit Opened();
}

void TCampaign::SetStored(TCampaignDocument stored) {
  // Before the move, after which `stored` can't be relied on.
  Seen = stored.Seen;
  stored_ = std::move(stored);
}

// The new place is made before the assignment gives up the old one.
void TCampaign::Hold() { place_ = IsOpen() ? std::make_unique<TOpenFolder>(Folder) : nullptr; }

void TCampaign::SetDirty(bool changed) {
  // The list has a mark of its own, which IsDirty asks too. It must go even when dirty_ is false
  // already, hence before the return below.
  if (!changed) Recipients.SetDirtyQev(false);
  if (changed == dirty_) return;
  dirty_ = changed;
  emit DirtyChanged(changed);
}

void TCampaign::Saved() {
  // First, so that the copy below gets the list with its new code page and file.
  RecipientsSaved();
  stored_ = Copy();
  SetDirty(false);
}

void TCampaign::RecipientsSaved() {
  Recipients.SetCodePage(CodePage());
  Recipients.Saved(Folder + CampaignFile::Recipients);
  // Only what belongs to the list is renewed. Other differences from the stored copy remain, and
  // dirty_ isn't cleared for them.
  stored_.Recipients = Recipients;
  stored_.Reached = Reached;
  stored_.Renewed = Renewed;
}
