#include "workspace/windows/ArchiveReport.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>
#include <QVBoxLayout>

TFArchiveReport::TFArchiveReport(const std::vector<TArchiveInfo> &batch) : TTradForm("ArchiveReport") {
  const auto message = new QLabel;
  message->setObjectName("LMessage");
  message->setWordWrap(true);
  const auto list = new QTreeWidget;
  list->setObjectName("Campaigns");
  list->setHeaderHidden(true);
  list->setRootIsDecorated(false);
  list->setSelectionMode(QAbstractItemView::NoSelection);
  list->setFocusPolicy(Qt::NoFocus);
  list->setIconSize({Size::Icon, Size::Icon});
  list->setColumnCount(2);
  list->setWordWrap(true);
  for (const TArchiveInfo &entry : batch) {
    const bool isArchived = entry.State == TArchiveInfo::State::Archived;
    const std::string why = entry.Problem.empty() ? Loc(isArchived ? "qsArchived" : "qsCanceled") : entry.Problem;
    const auto item = new QTreeWidgetItem(
        list, {QString::fromStdString(entry.CampaignName), QString::fromStdString(Replace(why, "|", "\n"))});
    item->setIcon(0, isArchived ? Icon("check-circle", Tone::Success) : Icon("warning-circle", Tone::Warning));
    item->setToolTip(0, item->text(0));
  }
  list->resizeColumnToContents(0);
  list->setColumnWidth(0, std::min(list->columnWidth(0) + Space::Near, 260));
  const auto buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
  buttons->button(QDialogButtonBox::Ok)->setText(QString::fromStdString(Loc("qsOk")));
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);

  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addWidget(message);
  column->addWidget(list, 1);
  column->addWidget(buttons);
  TradControls();
  resize(520, 220 + 24 * static_cast<int>(std::min<size_t>(batch.size(), 10)));
}
