#include "editor/windows/FontBox.h"
#include <QFontDatabase>
#include <QSet>
#include <QStyledItemDelegate>
#include <algorithm>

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
  QStringList names;
  for (const char *name : FontsOfRecipients) names.append(name);
  for (const QString &family : QFontDatabase::families())
    if (QFontDatabase::isSmoothlyScalable(family) && !QFontDatabase::isPrivateFamily(family) && !names.contains(family))
      names.append(family);
  names.sort(Qt::CaseInsensitive);
  addItems(names);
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
