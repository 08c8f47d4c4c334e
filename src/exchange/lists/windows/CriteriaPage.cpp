#include "exchange/lists/windows/CriteriaPage.h"
#include "exchange/lists/windows/LocText.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QScrollArea>
#include <algorithm>

namespace {

constexpr int MostHits = 10; // that can be asked for
constexpr int AddressWidth = 300;

QString IconOf(LinkKind kind) {
  return kind == LinkKind::Opening ? "envelope-open" : kind == LinkKind::Unsubscribe ? "user-minus" : "cursor-click";
}

std::vector<const char *> KindNames(LinkKind kind) {
  std::vector<const char *> names{"qsAtLeast", "qsExactly", "qsMoreThan", "qsLessThan", "qsDifferentFrom", "qsNever"};
  if (kind == LinkKind::Opening)
    names.insert(names.end(), {"qsIn24Hours", "qsIn48Hours", "qsIn3Days", "qsIn1Week", "qsIn2Weeks"});
  return names;
}

} // namespace

TCriteriaPage::TCriteriaPage(const std::vector<TLinkResult> &links, const TRememberedCriteria &last)
    : join_(MakeJoin(last.All)) {
  const auto use = new QLabel(LocText(links.empty() ? "qsExportNoLinks" : "qsExportAndMarkUse"));
  use->setObjectName("lblUse");
  use->setWordWrap(true);
  use->setBuddy(join_);
  const auto panel = new QWidget;
  const auto grid = new QGridLayout(panel);
  grid->setContentsMargins(0, 0, Space::Near, 0);
  grid->setHorizontalSpacing(Space::Near);
  grid->setVerticalSpacing(0);
  grid->setColumnStretch(1, 1);
  // The opening first, then who left, then what people clicked.
  std::vector<TLinkResult> ordered = links;
  std::ranges::stable_sort(ordered, std::greater(), &TLinkResult::Kind);
  for (const TLinkResult &link : ordered) Add(*grid, link, last.Of(link.LinkId));
  grid->setRowStretch(grid->rowCount(), 1);
  const auto area = new QScrollArea;
  area->setObjectName("sbCriteria");
  area->setFrameShape(QFrame::NoFrame);
  area->setWidgetResizable(true);
  area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  area->setMinimumHeight(120);
  area->setWidget(panel);
  area->setMinimumWidth(panel->sizeHint().width() + Space::Page);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Group);
  column->addWidget(use);
  column->addWidget(join_, 0, Qt::AlignLeft);
  column->addWidget(area, 1);
  join_->setVisible(links.size() > 1);
  setFocusProxy(rows_.empty() ? nullptr : rows_.front().OnOff);
}

QComboBox *TCriteriaPage::MakeJoin(bool all) {
  const auto join = new QComboBox;
  join->setObjectName("cbOperatorCriteria");
  join->addItems({LocText("qsANDCriteria"), LocText("qsORCriteria")});
  join->setCurrentIndex(all ? 0 : 1);
  return join;
}

void TCriteriaPage::Add(QGridLayout &grid, const TLinkResult &link, const TRememberedCriteria::TLink &last) {
  const QString name = "Link" + QString::number(link.LinkId);
  const TRow row{link.LinkId, new QCheckBox, new QComboBox, new QComboBox, new QLabel(LocText("qsTimes"))};
  const auto picture = new QLabel;
  picture->setPixmap(IconPixmap(IconOf(link.Kind).toStdString(), Size::Icon, devicePixelRatioF(), Tone::Muted));
  row.OnOff->setObjectName(name + "_cbOnOff");
  row.OnOff->setText(QString::fromStdString(link.Caption).replace('&', "&&"));
  row.OnOff->setChecked(last.Ticked);
  row.Kind->setObjectName(name + "_ckCrit");
  row.Kind->setAccessibleName(row.OnOff->text());
  for (const char *kind : KindNames(link.Kind)) row.Kind->addItem(LocText(kind));
  row.Kind->setCurrentIndex(std::min(static_cast<int>(last.Criterion.Kind), row.Kind->count() - 1));
  row.Value->setObjectName(name + "_ckVal");
  row.Value->setAccessibleName(row.OnOff->text());
  for (int hits = 1; hits <= MostHits; ++hits) row.Value->addItem(QString::number(hits));
  row.Value->setCurrentIndex(last.Criterion.Value - 1);
  const int line = grid.rowCount();
  grid.addWidget(picture, line, 0);
  grid.addWidget(row.OnOff, line, 1);
  grid.addWidget(row.Kind, line, 2);
  grid.addWidget(row.Value, line, 3);
  grid.addWidget(row.Times, line, 4);
  if (link.Kind == LinkKind::Link) {
    const QString address = QString::fromStdString(link.Address);
    const auto url = new QLabel;
    url->setObjectName(name + "_pbUrl");
    url->setTextFormat(Qt::PlainText);
    url->setForegroundRole(QPalette::PlaceholderText);
    url->setText(url->fontMetrics().elidedText(address, Qt::ElideMiddle, AddressWidth * 3 / 2));
    url->setToolTip(url->text() == address ? "" : PlainTip(address));
    url->setContentsMargins(int(Size::Icon) + Space::Near, 0, 0, 0); // below the text of the box
    grid.addWidget(url, line + 1, 1, 1, 4);
  }
  grid.setRowMinimumHeight(grid.rowCount(), Space::Near);
  rows_.push_back(row);
  connect(row.OnOff, &QCheckBox::toggled, this, [this, row] {
    Enable(row);
    emit Changed();
  });
  connect(row.Kind, &QComboBox::currentIndexChanged, this, [this, row] { Enable(row); });
  Enable(row);
}

void TCriteriaPage::Enable(const TRow &row) {
  const bool isOn = row.OnOff->isChecked(), hasNumber = HasNumber(row.Criterion().Kind);
  row.Kind->setEnabled(isOn);
  for (QWidget *part : std::initializer_list<QWidget *>{row.Value, row.Times}) {
    part->setEnabled(isOn);
    QSizePolicy policy = part->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    part->setSizePolicy(policy);
    part->setVisible(hasNumber);
  }
}

TCriterion TCriteriaPage::TRow::Criterion() const {
  return {Link, static_cast<CriterionKind>(Kind->currentIndex()), Value->currentIndex() + 1};
}

TCriteria TCriteriaPage::Criteria() const {
  TCriteria criteria{.Items = {}, .All = join_->currentIndex() == 0};
  for (const TRow &row : rows_)
    if (row.OnOff->isChecked()) criteria.Items.push_back(row.Criterion());
  return criteria;
}

void TCriteriaPage::Remember(TRememberedCriteria &last) const {
  last.All = join_->currentIndex() == 0;
  last.Links.clear();
  for (const TRow &row : rows_) last.Links.push_back({row.Criterion(), row.OnOff->isChecked()});
}
