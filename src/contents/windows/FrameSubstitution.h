// The tab of conditional contents: the references above, below them the contents of the chosen one, and beside these who
// reads the chosen content.
#pragma once
#include <QWidget>
#include <functional>
#include <string>
#include <vector>

class QAction;
class QLabel;
class QListWidget;
class QStackedWidget;
class QToolButton;
class TContentList;
class TNameBox;
class TRuleGrid;
class TToolRow;
class TWorkspace;

class TFrameSubstitution : public QWidget {
  Q_OBJECT
public:
  explicit TFrameSubstitution(TWorkspace &workspace);

signals:
  /// A new one is to be made, with all that belongs to it.
  void TextForSomeWanted();
  /// The placeholder of a reference is to stand in the message.
  void InsertWanted(const std::string &placeholder);

public slots:
  void Select(const std::string &reference);

protected:
  void showEvent(QShowEvent *event) override;

private:
  QAction *Add(const char *name, const char *icon, std::function<void()> run, std::function<bool()> can,
               QWidget *place = nullptr, QKeySequence key = {});
  bool HasContent() const;
  void MakeReferenceActions();
  void MakeContentActions();
  void MakeRuleActions();
  QWidget *MakeLists();
  QToolButton *MenuButton(const char *name, const char *icon, const std::vector<const char *> &actions);
  QAction *Action(const char *name) const;
  void Refresh();
  void ShowContents();
  void ShowRules();
  void Update();
  std::vector<std::string> SelectedReferences() const;
  void EditItem();
  void EditRule(bool isNew);
  void Work(const std::string &name, std::function<void()> run);

  TWorkspace &workspace_;
  std::string current_; // the reference whose contents are shown
  std::vector<std::pair<QAction *, std::function<bool()>>> actions_;
  QListWidget *references_;
  TContentList *contents_;
  TRuleGrid *rules_;
  QLabel *sentence_; // all rules in one
  TNameBox *name_;
  QStackedWidget *pages_;
};
