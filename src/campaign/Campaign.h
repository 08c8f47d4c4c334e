// The open campaign: its document, whether it has changes that no file holds yet, and who wants to know of them.
// There is one for the whole run; another campaign is put into it, so that views stay connected.
//
// No change goes unnoticed: the list and the message report by themselves, settings change through ChangePreferences.
// Who changes other members of the document (References, History) calls SetDirty.
#pragma once
#include "campaign/CampaignDocument.h"
#include "campaign/OpenFolder.h"
#include <QObject>
#include <memory>

class TCampaign : public QObject, public TCampaignDocument {
  Q_OBJECT
public:
  TCampaign();

  /// For reading; see ChangePreferences.
  const TCampaignPreferences &Preferences = TCampaignDocument::Preferences;
  /// The one way to change the open campaign's settings. What differs afterwards makes it dirty and is told:
  ///   campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.SignatureId = id; });
  void ChangePreferences(const std::function<void(TCampaignPreferences &)> &edit);

  /// What leaves from now on is another letter, with people, results and dates of its own. What the former one brought
  /// goes, from the disk with the next save, and the service knows the campaign by a new id, since clicks in mails that were
  /// sent already name the old one. Who was reached stays. Throws ETovarelle when somebody who has unsubscribed couldn't be
  /// written down; then nothing has changed.
  void BeginLetter();
  /// The same with another message, whose links are counted from 0.
  void ClearHtml();
  /// There is something that this would delete, or may soon come.
  bool HasResults() const;
  /// For who reads results: the campaign's folder, or nothing while those of the former letter lie there.
  std::string ResultsFolder() const;
  /// Who has unsubscribed is heard before the results go: given by the workspace, since blacklists lie outside.
  std::function<void(const std::string &folder)> BeforeResultsGo;

  bool IsOpen() const { return !Folder.empty(); }
  /// Where it lies, and who else has it open; none while no campaign is open.
  TOpenFolder *Place() const { return place_.get(); }
  /// The folder is about to go on this program's own account: others aren't told any more that it is open here.
  void LetGo() { place_.reset(); }
  /// It stayed after all, or lies elsewhere.
  void Hold();
  /// The name that people know it by: that of its folder.
  std::string Name() const;
  /// Changes of the copy are nobody's matter.
  TCampaignDocument Copy() const;
  /// Puts another campaign in the place of this one.
  void Open(TCampaignDocument document, bool changed, std::unique_ptr<TOpenFolder> place = nullptr);

  bool IsDirty() const { return dirty_ || Recipients.IsDirty(); }
  void SetDirty(bool changed);
  /// The campaign as its folder held it when this program read or wrote it last: what others have done since, and what was
  /// done here, are the differences from it.
  const TCampaignDocument &Stored() const { return stored_; }
  /// Whose address the program has put into the links by which people unsubscribe: a sender who is half typed has none.
  std::string MailsGoTo;
  /// As others' messages brought them: for whom a text is there is no habit of this person.
  std::vector<TReference> TakenTexts;
  /// That is `stored` now, which others have written.
  void SetStored(TCampaignDocument stored);
  /// All files of the folder fit the document now.
  void Saved();
  /// The files of the list fit it, whatever else has changed.
  void RecipientsSaved();

signals:
  void Opened();
  void DirtyChanged(bool dirty);
  /// `changes` are those of TMessageContent::TChange.
  void ContentChanged(unsigned changes);
  /// A view that shows a part of the settings compares that part.
  void PreferencesChanged(const TCampaignPreferences &before);
  /// Editors that hold what isn't in the document yet put it there now. Emitted before anything reads the document as
  /// a whole: a save, a build, a send, the question whether to save.
  void FlushEdits();
  /// Comes first at each FlushEdits: cells of grids that are being edited are committed, since other editors may
  /// read what they change. TMainPage does so for all grids of its page.
  void EndCellEdits();

private:
  void Watch();
  std::unique_ptr<TOpenFolder> place_;
  TCampaignDocument stored_;
  bool dirty_ = false;
};
