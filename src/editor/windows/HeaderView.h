// The tab "Header": who the message is from, its subject and its other header fields, as a page of the program.
#pragma once
#include "editor/HeaderFields.h"
#include "editor/windows/EarlyInput.h"
#include "editor/windows/EditView.h"
#include "online/CheckDNS.h"
#include "shared/Loc.h"
#include "ui/web/IE4WebBrowser.h"
#include <map>

// Joins a web page with the interface of an edited view, so that the commands and bars of the
// editor can work on the header form as on a message. The page tells of focus and typing, the view
// keeps that as state, and CanDo and its kin answer from the state without waiting for the page.
class TWorkspace;

class THeaderView : public TIE4WebBrowser, public TEditView {
  Q_OBJECT
public:
  explicit THeaderView(TWorkspace &workspace);

  void DoEditAction(EditItem item) override;
  bool CanDo(EditItem item) const override;
  void Redo() override { triggerPageAction(QWebEnginePage::Redo); }
  // Tells only that the keyboard is in a text field, not that there is something to redo.
  bool CanRedo() const override { return isInText_; }
  void InsertField(const std::string &field) override;
  // This keeps the buttons of a search bar disabled for this view. Find still answers, with false
  // and at once, so a caller that waits for the callback isn't left waiting.
  bool CanFind() const override { return false; }
  void Find(const std::string &, bool, bool, std::function<void(bool)> then) override { then(false); }
  void FocusView() override { setFocus(); }
  void ShowContent() override;
  void Commit() override;
  void TBXClearHeaderClick();
  /// The keyboard is in a text field.
  bool IsInText() const { return isInText_; }

signals:
  void StateChanged();
  void PageWanted(const std::string &page, const std::string &tab);

protected:
  void showEvent(QShowEvent *event) override;
  void hideEvent(QHideEvent *event) override;
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  void AddMethods();
  void LoadAnew();
  void PrepareHeaderWebView();
  void CheckSenderDomain();
  void ShowSenderDomain(TPageChanges &page) const;
  void ShowEnabled(TPageChanges &page) const;
  void ShowLists(TPageChanges &page) const;
  void SelectChange(const std::string &id, const std::string &value);
  void CheckClick(const std::string &id, bool checked);
  void CheckUseTo(bool checked);
  void NewMailer();
  void NewCharset();

  TWorkspace &workspace_;
  THeaderFields fields_;
  TCheckDNSEvents senderDomain_;
  TLanguageObserver language_;
  // isInText_ follows what the page reports about focus. isAwaited_ holds from LoadAnew until that
  // load has ended.
  bool isInText_ = false, isAwaited_ = false;
  TEarlyInput early_{*this};
  // An id that is missing here is written at the next PrepareHeaderWebView.
  std::map<std::string, std::string> texts_; // as the page has them
};
