// Edits a text that the message takes in: as it looks, as HTML and, for a signature, its text version too. The views are
// those of the message page, so that all that people know from there works here.
#pragma once
#include "editor/windows/EditView.h"
#include <QWidget>
#include <map>
#include <memory>
#include <string>

class TDesignView;
class TDrawTab;
class TEditorCommands;
class TEditorSeekBar;
class TEditorToolBar;
class TSourceView;
class TTextView;
class TWorkspace;
class QMenu;

class TContentTabs : public QWidget {
  Q_OBJECT
public:
  enum class Kind { Content, Signature };
  TContentTabs(TWorkspace &workspace, Kind kind);
  ~TContentTabs() override;

  void Show(const std::string &html, const std::string &text = "");
  // With what was typed last. They may wait for the page: only from posted code.
  std::string Html();
  std::string Text();

  // For those who add to the views, such as a spell checker.
  TDesignView &Design() const { return *design_; }
  TSourceView &Source() const { return *source_; }
  TTextView *TextVersion() const { return text_; }
  TEditorCommands &Commands() const { return *commands_; }
  TDrawTab &Pages() const { return *pages_; }

protected:
  bool eventFilter(QObject *object, QEvent *event) override;
  /// The keyboard belongs to the text.
  void focusInEvent(QFocusEvent *event) override;

private:
  struct TTexts;
  class THeldText;
  struct TTab {
    TEditView *view = nullptr;
    TEditorSeekBar *seek = nullptr;
  };
  void AddView(const char *tab, QWidget *content, TEditView &view, const std::vector<TEditorToolBar *> &bars,
               const char *seekField);
  void MakeTabs();
  void ConnectCommands();
  void ShowShownView();
  TEditView *View() const;
  bool CleanClipboard();
  void Clear();
  void Import();
  void Export();
  void InsertLink();
  void InsertPicture();

  TWorkspace &workspace_;
  const Kind kind_;
  const std::shared_ptr<TTexts> texts_;
  const std::string folder_; // of the pictures
  TEditorCommands *commands_;
  TDesignView *design_;
  TSourceView *source_;
  TTextView *text_ = nullptr;
  TDrawTab *pages_;
  QMenu *fields_, *spelling_;
  std::map<std::string, TTab> tabs_;
};
