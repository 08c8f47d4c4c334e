// The page of the recipients: the list of the open campaign, filled from a file, looked through, mended and marked.
#pragma once
#include "data/CustomDataList.h"
#include "exchange/sheets/ListSources.h"
#include "recipients/windows/RecipientWindows.h"
#include "shared/Loc.h"
#include "workspace/windows/MainPage.h"
#include <QTimer>

class QStackedWidget;
class QToolButton;
class TDrawHintZone;
class TEmptyList;
class TFormDock;
class TImportFileName;
class TRecipientCommands;
class TRecipientsView;

class TRecipientsPage : public TMainPage, private TTableListener {
  Q_OBJECT
public:
  explicit TRecipientsPage(TWorkspace &workspace);
  ~TRecipientsPage() override;

  /// Fills the list or adds to it, from the given file or from what the person chooses.
  void DestImportAddOrReplace(RecipientSource source, const std::string &path = "");
  /// Opens the contact manager; set by the room that has it.
  std::function<void()> ShowCRMModule;

  std::vector<QMenu *> Menus() override;
  std::vector<QAction *> EditActions() override;
  void Entered() override;
  void KeepState() override;

protected:
  void dragEnterEvent(QDragEnterEvent *event) override;
  void dragLeaveEvent(QDragLeaveEvent *event) override;
  void dropEvent(QDropEvent *event) override;

private:
  void MakeMenus();
  QWidget *MakeToolBar();
  QToolButton *MenuButton(const char *name, QMenu *menu);
  QMenu *MakeSourceMenu();
  void AddSqlActions(QMenu &menu);
  Offer OfferOf(RecipientSource source) const;
  /// Lets the person choose where the list comes from.
  void DestSrcButClick();
  /// People come and go by other ways too: a colleague saves, a send takes some out.
  void RowsChanged() override { changed_.start(); }
  void ListChanged();
  void ShowHint();
  void ShowCounts();

  TRecipientWindows dialogs_;
  TDrawHintZone *hint_;
  TRecipientsView *view_;
  TRecipientCommands *commands_;
  TEmptyList *empty_;
  QStackedWidget *stack_;
  TFormDock *dock_;
  TImportFileName *source_;
  QTimer changed_;
  TLanguageObserver language_{[this] { ShowHint(); }};
  QMenu *sourceMenu_, *markMenu_, *columnMenu_, *indexMenu_, *mainMenu_;
};
