// The page of the message: its header fields, the message as it looks, its HTML source and its text version. The campaign's
// content is the master; each view takes it when it comes into sight and gives back what was edited there.
//
// Who builds the work behind a command connects it:
//   page.Commands().Connect("TBXImage", ...);
#pragma once
#include "recipients/windows/FieldMenus.h"
#include "workspace/windows/MainPage.h"
#include <map>

class TDesignView;
class TEditView;
class TEditorCommands;
class TEditorSeekBar;
class TEditorToolBar;
class THeaderView;
class TMissingObjects;
class TSourceView;
class TTextView;

class TMessagePage : public TMainPage {
  Q_OBJECT
public:
  explicit TMessagePage(TWorkspace &workspace);

  TEditorCommands &Commands() const { return *commands_; }
  TDesignView &Design() const { return *design_; }
  /// The view that commands go to; none on a tab that edits nothing.
  TEditView *View() const;
  /// The message as it looks, or its source.
  bool IsHtmlShown() const;
  /// What was edited in any view is in the campaign afterwards.
  void Commit();

  /// Tabs of other rooms, such as the links. Whoever adds them calls FillTexts at the end.
  using TMainPage::AddTab;
  void FillTexts() { TradControls(); }
  /// The pop-up menus of the message and of its source and text, for entries of other rooms.
  QMenu &Previews() const { return *previews_; }
  QMenu &HtmlPopup() const { return *popup_; }
  QMenu &TextPopup() const { return *textPopup_; }
  /// The menu of conditional contents, filled anew before it opens.
  QMenu &References() const { return *references_; }

  std::vector<QMenu *> Menus() override { return {message_, html_}; }
  /// Brings the page itself into view too: its menu is there on every page.
  void Show(const std::string &tab);
  std::vector<QAction *> EditActions() override;
  void Entered() override;
  bool MayLeave() override;

protected:
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  struct TTab {
    TEditView *view = nullptr;
    TEditorSeekBar *seek = nullptr;
  };
  void AddView(const char *tab, QWidget *content, TEditView &view, const std::vector<TEditorToolBar *> &bars,
               const char *seekField = nullptr);
  void RememberCopied();
  void MakeMenus();
  void MakeTabs();
  void FillFieldMenus();
  void ConnectCommands();
  void ConnectSeek();
  void ShowKeys();
  void ContentChanged(unsigned changes);
  void ConvertToText();
  void Clear();
  TEditorSeekBar *Seek() const;

  TEditorCommands *commands_;
  THeaderView *header_;
  TDesignView *design_;
  TSourceView *source_;
  TTextView *text_;
  TMissingObjects *missing_;
  std::map<std::string, TTab> tabs_;
  QMenu *message_, *html_, *fields_, *references_, *previews_, *popup_, *textPopup_;
};
