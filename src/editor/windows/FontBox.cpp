/*
 * A list of fonts in two groups: a fixed one of common fonts, then a separator, then the other
 * scalable fonts of this machine by name. A delegate draws each entry in its own face and the
 * separator as a line. ShowFont goes the other way, from the families of a style to an entry.
 */
#include "editor/windows/FontBox.h"
#include <QAbstractItemView>
#include <QFontDatabase>
#include <QPainter>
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
    const QString family = index.data().toString();
    // A font of signs would draw its own name as pictures, so such an entry keeps the font of the
    // list.
    const bool signs =
        QFontDatabase::writingSystems(family).contains(QFontDatabase::Symbol); // nobody reads a name in them
    option->font = QFont(signs ? option->font.family() : family, EntryPoints);
  }
  void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override {
    // The separator is the entry without a text.
    if (!index.data().toString().isEmpty()) return QStyledItemDelegate::paint(painter, option, index);
    const int middle = option.rect.center().y(); // between what recipients have and the others
    painter->setPen(option.palette.color(QPalette::Mid));
    painter->drawLine(option.rect.left(), middle, option.rect.right(), middle);
  }
  // Measured by the font of the list and not by that of the entry, so all rows are equal: an
  // average width of 7 and a height of 16 give 210 by 24.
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
    // "Name [One]" and "Name [Two]" both become "Name"; the checks below then let it in once, and
    // not at all if the first group has it.
    const QString name = family.section(" [", 0, 0); // two makers of one face
    if (QFontDatabase::isSmoothlyScalable(family) && !QFontDatabase::isPrivateFamily(family) && !names.contains(name) &&
        !others.contains(name))
      others.append(name);
  }
  others.sort(Qt::CaseInsensitive);
  addItems(others);
  setItemDelegate(new TFontDelegate(this));
  setMaxVisibleItems(20);
  // The width is asked from the delegate, so it must be set before this line.
  view()->setMinimumWidth(view()->sizeHintForColumn(0)); // whole names
  setFixedWidth(180);
}

void TFontBox::ShowFont(const std::string &families) {
  int font = -1;
  for (const QString &name : QString::fromStdString(families).split(',')) {
    // Quotes and blanks around a name are dropped and case doesn't count. If the list lacks "Foo",
    // then "Foo, arial" chooses "Arial". When no name fits, font stays -1 and the box shows no
    // choice.
    font = findText(QString(name).remove('"').trimmed(), Qt::MatchFixedString);
    if (font >= 0) break;
  }
  setCurrentIndex(font);
}
