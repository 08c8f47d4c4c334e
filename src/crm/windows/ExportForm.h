// Which contacts go where, with which of their columns.
#pragma once
#include "crm/Contact.h"
#include "ui/TradForm.h"
#include <optional>
#include <vector>

class QListWidget;
class QListWidgetItem;
class QPushButton;
class QStackedWidget;

enum class ContactChoice { All, Selected, Marked, Unmarked };
enum class ExportTarget { OpenCampaign, NewCampaign, OtherFormat };

class TDialogExportCRM : public TTradForm {
  Q_OBJECT
public:
  /// `counts`: how many there are for each choice of contacts. `others`: how many recipients the open campaign has already;
  /// none when it takes nobody. `shown`: the columns that the grid shows, and that are proposed.
  TDialogExportCRM(const std::array<int, 4> &counts, std::optional<int> others, const std::vector<ContactField> &shown);
  bool Execute();
  ContactChoice Choice() const;
  ExportTarget Target() const;
  std::vector<ContactField> Fields() const;

private:
  QWidget *MakeFields(const std::vector<ContactField> &shown);
  QListWidgetItem *FieldItem(ContactField field) const;
  void Toggle(const std::vector<ContactField> &fields);
  void Go(int page);
  void Next();

  QStackedWidget *pages_;
  QListWidget *choices_, *targets_, *fields_;
  QPushButton *previous_, *next_;
};
