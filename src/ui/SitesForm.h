// A dialog in which people keep servers by names of their own, such as mail accounts or FTP sites: the names on the left,
// the fields of the chosen one on the right. What is typed is in the list at once.
//
// A form derives from it, calls Build at the end of its constructor, and owns the list.
#pragma once
#include "shared/Ask.h"
#include "ui/Named.h"
#include "ui/TradForm.h"
#include <optional>
#include <string>
#include <utility>
#include <vector>

class QAbstractButton;
class QFormLayout;
class QHBoxLayout;
class QListWidget;
class QPushButton;

class TSitesForm : public TTradForm {
  Q_OBJECT
protected:
  TSitesForm(const std::string &form, TAsk &ask, const char *icon);

  /// The names of the buttons that add and delete, since their texts follow from them.
  void Build(QWidget *fields, const char *addName, const char *deleteName);
  /// A button below, in the order of the calls, before Build.
  QPushButton *AddButton(const char *name, std::function<void()> run);
  static void AddRow(QFormLayout &form, const char *label, QWidget *field);
  void FillList(int selected);
  /// -1 without one.
  int Index() const;

  virtual std::vector<std::string> Names() const = 0;
  virtual void AddSite() = 0; // at the end
  virtual void DeleteSite(int index) = 0;
  /// Fills the fields. Without a chosen site they show what a new one has, and are disabled.
  virtual void ShowSite() = 0;
  /// Puts the fields into the chosen site.
  virtual void TakeSite() = 0;
  virtual void Rename(int index, const std::string &name) = 0;
  /// Gives the chosen site a name of its own when it was named as another one. To be called when the form closes.
  void NumberName();
  /// Which sites have another name than when the list was filled first: the former names and the new ones.
  std::vector<std::pair<std::string, std::string>> Renamed() const;
  /// To be connected to every field.
  void FieldChanged();
  /// Shows the form until its list is stored: somebody else may have changed one of the sites too, and whoever doesn't say
  /// whose version holds goes on here.
  void ShowUntilStored(const std::function<void()> &store);
  /// The field of the name gets the focus after a new site was added.
  QWidget *NameField = nullptr;

private:
  void Show();
  void Add();
  void Delete();
  TAsk &ask_;
  const char *icon_;
  QListWidget *list_;
  QWidget *fields_ = nullptr;
  QHBoxLayout *buttons_;
  QPushButton *remove_ = nullptr;
  bool isShowing_ = false;
  std::optional<std::vector<std::string>> former_; // names, empty for new sites
};
