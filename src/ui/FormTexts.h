// The texts of a window or frame, taken from the language table by name: a row
// "<form>.<component>.<property>" fills that property of the component, "<form>.<property>" that of the form
// itself. Names are Qt object names. What has no row keeps its text.
//
//   Caption      label, button, menu item, group box, dock, window title
//   Hint         tool tip; also the accessible name of a button without a caption
//   Text         line edit, text field
//   Placeholder  what an empty field shows
//   Items.Text   combo box or list, one item a line
//   Columns      header of a table or tree, one column a line
//   Tab          tab of a page of a tab control
#pragma once
#include "shared/Loc.h"
#include <QObject>
#include <functional>
#include <map>
#include <string>

class QWidget;

class TFormTexts : public QObject {
  Q_OBJECT
public:
  /// `form` is the name its rows begin with. Frames inside that have texts of their own are left to them.
  TFormTexts(QWidget *owner, const std::string &form);

  /// Called at the end of the owner's constructor, and again for components made later. A change of language
  /// fills the texts by itself.
  void Fill();
  /// Called after that, for texts that the owner composes itself.
  std::function<void()> OnLanguageChange;

private:
  void FillObject(QObject *object, const std::string &path);
  void FillBelow(QObject *parent);
  void FillProperty(QObject *object, const std::string &path, const char *property);
  QWidget *owner_;
  std::string form_;
  TLanguageObserver languageObserver_;
  std::map<std::pair<QObject *, std::string>, QString> filled_; // to leave alone what the owner has changed since
};
