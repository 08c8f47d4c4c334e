/*
 * Builds a modal dialog that shows a message above a list of captions and turns the selected row
 * into an index. Rows are added in the order of the captions and nothing here sorts them, so a row
 * number is also a position in the vector that the caller passed.
 */
#include "recipients/windows/FSelectColumnDest.h"
#include "shared/Ask.h"
#include "ui/Look.h"
#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

TFSelectColumnDest::TFSelectColumnDest(const std::vector<std::string> &captions, const std::string &message,
                                       const std::string &caption)
    : TTradForm("FSelectColumnDest"), columns_(new QListWidget) {
  setWindowTitle(QString::fromStdString(caption));
  const auto text = new QLabel(QString::fromStdString(message));
  text->setTextFormat(Qt::PlainText);
  text->setWordWrap(true);
  columns_->setObjectName("LBColumn");
  for (const std::string &column : captions) columns_->addItem(QString::fromStdString(column));
  // An empty list has no row 0, so the current row then stays at -1 and OK is disabled below.
  columns_->setCurrentRow(0);
  const auto buttons = new QDialogButtonBox;
  const auto ok = buttons->addButton("", QDialogButtonBox::AcceptRole);
  ok->setObjectName("BOK");
  ok->setEnabled(!captions.empty());
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("BCancel");
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Row);
  column->addWidget(text);
  column->addWidget(columns_, 1);
  column->addWidget(buttons);
  connect(buttons, &QDialogButtonBox::accepted, this, [this] { done(Modal::Ok); });
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  connect(columns_, &QListWidget::itemActivated, this, [this] { done(Modal::Ok); });
  TradControls();
  columns_->setFocus();
  resize(380, 360);
}

std::optional<int> TFSelectColumnDest::Execute() {
  // Activating a row ends the dialog with Modal::Ok as the button does. The row is checked as
  // well, so a result without a selection becomes nullopt and never the index -1.
  if (ShowModal() != Modal::Ok || columns_->currentRow() < 0) return std::nullopt;
  return columns_->currentRow();
}
