#include "editor/windows/FontBox.h"
#include <QFontDatabase>
#include <QStyledItemDelegate>

namespace {

constexpr const char *FontsOfRecipients[] = {"Arial",  "Calibri",         "Courier New",  "Georgia",
                                             "Tahoma", "Times New Roman", "Trebuchet MS", "Verdana"};
constexpr int EntryPoints = 12;

class TFontDelegate : public QStyledItemDelegate {
public:
  using QStyledItemDelegate::QStyledItemDelegate;

protected:
  void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override {
    QStyledItemDelegate::initStyleOption(option, index);
    option->font = QFont(index.data().toString(), EntryPoints);
  }
  QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &) const override {
    return {option.fontMetrics.averageCharWidth() * 30, option.fontMetrics.height() * 3 / 2};
  }
};

} // namespace

TFontBox::TFontBox() {
  setObjectName("ComboBoxFont");
  QStringList names; // what recipients have comes first
  for (const char *name : FontsOfRecipients) names.append(name);
  addItems(names);
  insertSeparator(count());
  QStringList others;
  for (const QString &family : QFontDatabase::families()) {
    const QString name = family.section(" [", 0, 0); // two makers of one face
    if (QFontDatabase::isSmoothlyScalable(family) && !QFontDatabase::isPrivateFamily(family) && !names.contains(name) &&
        !others.contains(name))
      others.append(name);
  }
  others.sort(Qt::CaseInsensitive);
  addItems(others);
  setItemDelegate(new TFontDelegate(this));
  setMaxVisibleItems(20);
  setFixedWidth(180);
}

void TFontBox::ShowFont(const std::string &families) {
  int font = -1;
  for (const QString &name : QString::fromStdString(families).split(',')) {
    font = findText(QString(name).remove('"').trimmed(), Qt::MatchFixedString);
    if (font >= 0) break;
  }
  setCurrentIndex(font);
}
