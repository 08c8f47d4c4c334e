// The open campaign: its document, whether it has changes that no file holds yet, and who wants to know of them.
// There is one for the whole run; another campaign is put into it, so that views stay connected.
//
// Views change the document's members directly and call SetDirty; the list and the message report by themselves.
#pragma once
#include "campaign/CampaignDocument.h"
#include <QObject>

class TCampaign : public QObject, public TCampaignDocument {
  Q_OBJECT
public:
  TCampaign();

  bool IsOpen() const { return !Folder.empty(); }
  /// The name that people know it by: that of its folder.
  std::string Name() const;
  /// Changes of the copy are nobody's matter.
  TCampaignDocument Copy() const;
  /// Puts another campaign in the place of this one.
  void Open(TCampaignDocument document, bool changed);

  bool IsDirty() const { return dirty_ || Recipients.IsDirty(); }
  void SetDirty(bool changed);
  /// All files of the folder fit the document now.
  void Saved();
  /// The files of the list fit it, whatever else has changed.
  void RecipientsSaved();

signals:
  void Opened();
  void DirtyChanged(bool dirty);
  /// `changes` are those of TMessageContent::TChange.
  void ContentChanged(unsigned changes);
  /// Editors that hold what isn't in the document yet put it there now.
  void FlushEdits();

private:
  void Watch();
  bool dirty_ = false;
};
