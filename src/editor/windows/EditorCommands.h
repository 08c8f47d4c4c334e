// The commands of the message page as actions for its menus, tool bars and keys, called by the names of their components,
// which are those of their texts too. All of them are here from the start; who builds the work behind one connects it:
//
//   page.Commands().Connect("TBXImage", [&] { InsertPicture(); }, [&] { return page.IsHtmlShown(); });
//
// A command without work is disabled. Several names may stand for one command, such as the copies of "TBXImport" in the
// other tool bars: connecting the first connects all.
#pragma once
#include <QObject>
#include <functional>
#include <map>
#include <string>
#include <vector>

class QAction;
class QMenu;
class QWidget;

class TEditorCommands : public QObject {
  Q_OBJECT
public:
  /// The actions belong to the page, which gives them their texts.
  explicit TEditorCommands(QWidget &page);

  /// The work runs from the event loop, never twice at once; it may open dialogs. `can` tells whether it is offered now,
  /// `isOn` whether it has its check mark.
  void Connect(const std::string &name, std::function<void()> run, std::function<bool()> can = {},
               std::function<bool()> isOn = {});
  QAction *Action(const std::string &name) const;
  /// A new menu of commands; "-" makes a line.
  QMenu *Menu(const char *name, const char *icon, const std::vector<std::string> &commands);
  /// Menus and tool bars offer what can be done now. The page calls it when the caret moves or a menu opens.
  void Update();

signals:
  /// A menu is about to open.
  void AboutToUpdate();

private:
  struct TWork {
    std::function<void()> run;
    std::function<bool()> can, isOn;
  };
  QWidget &page_;
  std::map<std::string, QAction *> actions_;
  std::map<std::string, std::string> models_; // of the copies
  std::map<std::string, TWork> works_;
};
