/*
 * Arranges the left column and turns clicks and keys into requests for a page. A page keeps the
 * number that AddPage gave it; SetOrder changes only its place, its shortcut and its tab position.
 * Clicks and shortcuts end in PageWanted, and the mark moves when the owner answers with Select.
 * AddPage has to come before a SetOrder that names the page, because the button is looked up by
 * its number.
 */
#include "app/SideBar.h"
#include "shared/Loc.h"
#include "shared/Version.h"
#include "ui/DrawButton.h"
#include "ui/HintZones.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QApplication>
#include <QButtonGroup>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QPainter>
#include <QShortcut>
#include <QVBoxLayout>

namespace {
constexpr int SideBarWidth = 208;

QString NewProductVersion() {
  const auto &version = ProgramVersion;
  return QString("%1.%2.%3.%4").arg(version.Major).arg(version.Minor).arg(version.Release).arg(version.Build);
}
} // namespace

TSideBar::TSideBar(QWidget *campaignButton)
    : buttons_(new QVBoxLayout), pages_(new QButtonGroup(this)), hintZones_(new QCheckBox), notice_(new QLabel) {
  setObjectName("pnlButtons");
  setFixedWidth(SideBarWidth);
  hintZones_->setObjectName("HintZoneButton");
  hintZones_->setChecked(THintZones::Instance().AreShown());
  hintZones_->hide();
  // `clicked` is emitted for the person's clicks, not for setChecked, so the second connection can
  // update the box without starting the first one again.
  connect(hintZones_, &QAbstractButton::clicked, this,
          [](bool shown) { THintZones::Instance().ShowAllHintZones(shown); });
  connect(&THintZones::Instance(), &THintZones::Changed, hintZones_, &QAbstractButton::setChecked);

  notice_->setObjectName("notice");
  notice_->setTextFormat(Qt::PlainText);
  notice_->setWordWrap(true);
  notice_->setContentsMargins(Space::Near, Space::Near, Space::Near, Space::Near);
  notice_->setAutoFillBackground(true);
  notice_->hide();

  const auto build =
      new QLabel(QString("%1 %2").arg(QString::fromStdString(Loc("qsSendPage_33")), NewProductVersion()));
  build->setObjectName("lblbuild");
  build->setFont(Face(Type::Small));
  build->setForegroundRole(QPalette::PlaceholderText);

  const auto column = new QVBoxLayout(this);
  // One pixel more at the right, for the line that paintEvent draws there.
  column->setContentsMargins(Space::Row, Space::Row, Space::Row + 1, Space::Row);
  column->setSpacing(Space::Group);
  column->addWidget(campaignButton);
  buttons_->setSpacing(Space::Tight);
  column->addLayout(buttons_);
  column->addWidget(notice_);
  column->addStretch();
  column->addWidget(hintZones_);
  column->addWidget(build);
  // Watches the whole application, since key events go to whichever widget has the focus, seldom
  // to this bar.
  qApp->installEventFilter(this);
  connect(pages_, &QButtonGroup::idClicked, this, [this](int page) {
    // The click may already have moved the mark. It goes back to the shown page until Select is
    // called; before the first Select, -1 matches no button.
    Select(selected_);
    emit PageWanted(page);
  });
}

int TSideBar::AddPage(const char *name, const char *icon) {
  const auto button = new TDrawButton;
  button->setObjectName(name);
  button->setIcon(Icon(icon));
  button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  // Numbers run 0, 1, 2 ... as no button is ever taken out of the group.
  const int page = int(pages_->buttons().size());
  pages_->addButton(button, page);
  buttons_->addWidget(button);
  return page;
}

/// Ctrl+1 leads to the first page, and so on.
void TSideBar::SetOrder(const std::vector<int> &order) {
  QWidget *before = nullptr;
  // The old shortcuts must go first: Qt treats two with the same key as ambiguous and activates
  // neither.
  qDeleteAll(keys_);
  keys_.clear();
  for (const int page : order) {
    const auto button = pages_->button(page);
    // The size is read before the new shortcut is added, so the first one gets Ctrl+1. With the
    // order 1, 0, 2, page 1 has Ctrl+1 and page 0 has Ctrl+2.
    const QKeySequence key(Qt::CTRL | Qt::Key(Qt::Key_1 + int(keys_.size())));
    keys_.push_back(new QShortcut(key, this, [this, page] {
      if (const auto focus = window()->focusWidget(); focus && isAncestorOf(focus)) focus->clearFocus(); // to the page
      emit PageWanted(page);
    }));
    button->setToolTip(key.toString(QKeySequence::NativeText));
    // Each button moves to the end, so one pass leaves them in the new order: 0 1 2 becomes 0 2 1,
    // then 2 1 0, then 1 0 2. A page that isn't named would stay in front, without a shortcut.
    buttons_->removeWidget(button);
    buttons_->addWidget(button);
    if (before) setTabOrder(before, button);
    before = button;
  }
}

/// On keyboards that write digits with Shift, as French ones do, the same keys do it.
bool TSideBar::eventFilter(QObject *receiver, QEvent *event) {
  constexpr quint32 FirstDigit = 10; // what Linux calls the key left of "2"
  // Qt sends this event before it looks for a matching shortcut, which gives the filter the first
  // say.
  if (event->type() != QEvent::ShortcutOverride) return QWidget::eventFilter(receiver, event);
  const auto key = static_cast<QKeyEvent *>(event);
  const bool isDigit = key->key() >= Qt::Key_0 && key->key() <= Qt::Key_9; // the shortcut's
  // Unsigned on purpose: a code below 10 wraps round to a huge number and fails the test against
  // the size. Code 11 gives place 1, the second page.
  const quint32 place = key->nativeScanCode() - FirstDigit;
  if (isDigit || key->modifiers() != Qt::ControlModifier || place >= keys_.size() || !isEnabled() || !isActiveWindow())
    return false;
  // Accepting keeps Qt from trying its shortcuts on this key. The signal then runs the same code
  // as the real shortcut would.
  event->accept();
  emit keys_[place]->activated();
  return true;
}

void TSideBar::Select(int page) {
  selected_ = page;
  if (const auto button = pages_->button(page)) button->setChecked(true);
}

void TSideBar::SetHasHintZones(bool has) { hintZones_->setVisible(has); }

void TSideBar::ShowNotice(const QString &notice) {
  QPalette palette;
  palette.setColor(QPalette::Window, Colors().warningSoft);
  notice_->setPalette(palette);
  notice_->setText(notice);
  notice_->setVisible(!notice.isEmpty());
}

void TSideBar::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.fillRect(rect(), Colors().panel);
  painter.fillRect(width() - 1, 0, 1, height(), Colors().border);
}
