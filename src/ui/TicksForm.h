// Shows many things with a box each, and takes which of them are meant. However many there are, each can be read.
#pragma once
#include "shared/Ask.h"
#include "ui/BoxForm.h"
#include <optional>
#include <vector>

class QTableWidget;

class TTicksForm : public TBoxForm {
  Q_OBJECT
public:
  explicit TTicksForm(const TTicksQuestion &question);
  std::optional<std::vector<bool>> Run();

protected:
  bool eventFilter(QObject *watched, QEvent *event) override;

private:
  void FillTable(const TTicksQuestion &question);
  void NameAct();
  std::vector<bool> Ticks() const;
  const TTicksQuestion question_;
  QTableWidget *table_;
};
