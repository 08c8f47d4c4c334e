#include "ui/dialogs/FormOptionsAffichage.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QScrollArea>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <algorithm>

namespace {

/// A page that comes late would come behind the buttons of the dialog.
void TabFrom(QWidget *before, const QWidget &page) {
  std::vector<QWidget *> fields;
  for (auto next = before->nextInFocusChain(); next != before; next = next->nextInFocusChain())
    if (next->focusPolicy() & Qt::TabFocus && page.isAncestorOf(next)) fields.push_back(next);
  for (const auto field : fields) {
    QWidget::setTabOrder(before, field);
    before = field;
  }
}

} // namespace

TFormOptionsAffichage::TFormOptionsAffichage(const std::vector<TOptionsEntry> &entries, int number)
    : TTradForm("FormOptionsAffichage"), entries_(entries), pages_(entries.size()), list_(new QListWidget),
      title_(new QLabel), stack_(new QStackedWidget) {
  list_->setObjectName("Pages");
  list_->setSpacing(1);
  for (const auto &entry : entries_) {
    list_->addItem(new QListWidgetItem(Icon(entry.icon), ""));
    stack_->addWidget(new QWidget);
  }
  title_->setFont(Face(Type::Title));
  title_->setContentsMargins(2, 0, 0, 0); // as the pages, which leave room for marks of focus

  const auto right = new QVBoxLayout;
  right->setSpacing(Space::Group);
  right->addWidget(title_);
  right->addWidget(stack_, 1);
  const auto upper = new QHBoxLayout;
  upper->setSpacing(Space::Page);
  upper->addWidget(list_);
  upper->addLayout(right, 1);
  const auto buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  const auto all = new QVBoxLayout(this);
  all->setSpacing(Space::Group);
  all->addLayout(upper, 1);
  all->addWidget(buttons);

  TradControls();
  LanguageChanged();
  connect(list_, &QListWidget::currentRowChanged, this, &TFormOptionsAffichage::ShowPage);
  const auto wanted = std::ranges::find(entries_, number, &TOptionsEntry::number);
  list_->setCurrentRow(wanted == entries_.end() ? 0 : int(wanted - entries_.begin()));
  if (const TOptionsPage *page = pages_[size_t(list_->currentRow())]; page->focusProxy())
    page->focusProxy()->setFocus();
  resize(820, 560);
}

void TFormOptionsAffichage::LanguageChanged() {
  for (int i = 0; i < list_->count(); ++i)
    list_->item(i)->setText(QString::fromStdString(Loc(entries_[size_t(i)].title)));
  list_->setFixedWidth(std::clamp(list_->sizeHintForColumn(0) + 24, 180, 300));
  if (const auto item = list_->currentItem()) title_->setText(item->text());
}

void TFormOptionsAffichage::ShowPage(int index) {
  if (index < 0) return;
  auto &page = pages_[size_t(index)];
  if (!page) {
    page = entries_[size_t(index)].make();
    const auto scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setWidgetResizable(true);
    scroll->setFocusPolicy(Qt::NoFocus);
    scroll->setWidget(page);
    delete stack_->widget(index);
    stack_->insertWidget(index, scroll);
    TabFrom(list_, *page);
  }
  stack_->setCurrentIndex(index);
  title_->setText(list_->item(index)->text());
}

void TFormOptionsAffichage::accept() {
  for (size_t i = 0; i < pages_.size(); ++i)
    if (pages_[i] && !pages_[i]->Check()) return list_->setCurrentRow(int(i));
  bool newLanguage = false;
  for (const auto page : pages_)
    if (page) {
      page->Apply();
      newLanguage |= page->HasNewLanguage();
    }
  done(newLanguage ? int(NewLanguage) : int(Modal::Ok));
}
