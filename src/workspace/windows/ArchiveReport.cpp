/*
 * Shows how each campaign of a batch fared in archiving, with an icon, the campaign's name and a
 * reason in a grid row. The constructor does all the work: it looks through the batch for a
 * success to choose the message, fills the grid, puts it in a scroll area and sizes the dialog.
 * Texts are copied into the labels, so the batch isn't needed once the constructor ends.
 */
#include "workspace/windows/ArchiveReport.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QVBoxLayout>
#include <algorithm>

TFArchiveReport::TFArchiveReport(const std::vector<TArchiveInfo> &batch) : TTradForm("ArchiveReport") {
  const auto message = new QLabel;
  // False for an empty batch too, which then reads as nothing archived.
  const bool isAny = std::any_of(batch.begin(), batch.end(), [](const TArchiveInfo &entry) {
    return entry.State == TArchiveInfo::State::Archived;
  });
  if (isAny) message->setObjectName("LMessage");
  else message->setText(QString::fromStdString(Loc("qsNothingArchived")));
  message->setWordWrap(true);
  const auto rows = new QWidget;
  const auto grid = new QGridLayout(rows);
  grid->setHorizontalSpacing(Space::Near);
  grid->setVerticalSpacing(Space::Near);
  grid->setColumnStretch(2, 1);
  for (const TArchiveInfo &entry : batch) {
    const bool isArchived = entry.State == TArchiveInfo::State::Archived;
    // An empty grid already counts one row, so the first campaign lands in row 1, and each row
    // added raises the count for the next.
    const int row = grid->rowCount();
    const auto state = new QLabel;
    state->setPixmap(isArchived ? IconPixmap("check-circle", Size::Icon, devicePixelRatio(), Tone::Success)
                                : IconPixmap("warning-circle", Size::Icon, devicePixelRatio(), Tone::Warning));
    const auto name = new QLabel(QString::fromStdString(entry.CampaignName));
    // A problem told by the entry goes before the general word; in it "a|b" becomes two lines.
    const std::string why = entry.Problem.empty() ? Loc(isArchived ? "qsArchived" : "qsCanceled") : entry.Problem;
    const auto text = new QLabel(QString::fromStdString(Replace(why, "|", "\n")));
    for (QLabel *label : {name, text}) {
      // Names and problems come from outside the form: as plain text, a "<b>" in them is shown and
      // not obeyed.
      label->setTextFormat(Qt::PlainText);
      label->setWordWrap(true);
    }
    name->setMinimumWidth(150);
    text->setForegroundRole(QPalette::PlaceholderText);
    grid->addWidget(state, row, 0, Qt::AlignTop);
    grid->addWidget(name, row, 1, Qt::AlignTop);
    grid->addWidget(text, row, 2, Qt::AlignTop);
  }
  // The empty row below the last one takes the spare height, so that a few campaigns stay together
  // at the top.
  grid->setRowStretch(grid->rowCount(), 1);
  const auto list = new QScrollArea;
  list->setObjectName("Campaigns");
  list->setWidgetResizable(true);
  list->setFocusPolicy(Qt::NoFocus);
  list->setWidget(rows);
  const auto buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
  buttons->button(QDialogButtonBox::Ok)->setText(QString::fromStdString(Loc("qsOk")));
  buttons->button(QDialogButtonBox::Ok)->setDefault(true);
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);

  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addWidget(message);
  column->addWidget(list, 1);
  column->addWidget(buttons);
  TradControls();
  // Grows by 24 for each campaign up to ten: 3 give a height of 292, 10 or more give 460, and the
  // rest is scrolled.
  resize(520, 220 + 24 * static_cast<int>(std::min<size_t>(batch.size(), 10)));
}
