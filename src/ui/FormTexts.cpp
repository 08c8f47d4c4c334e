/*
 * Fills the texts of a window from the language table, and again when the language changes. Fill
 * starts at the owner and walks down its children, trying every property name on each object that
 * has a name. ReadOrWrite tells whether the object has that property, and reads or sets it.
 * filled_ keeps what a property held after filling, so that a text altered since then is left
 * alone.
 */
#include "ui/FormTexts.h"
#include <QAbstractButton>
#include <QAction>
#include <QComboBox>
#include <QDockWidget>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPlainTextEdit>
#include <QTabWidget>
#include <QTableWidget>
#include <QTextEdit>
#include <QTreeWidget>
#include <optional>

namespace {

// Caption stands before Hint, because the Hint of a button depends on whether its text is still
// empty.
const char *const FormProperties[] = {"Caption", "Hint", "Text", "Placeholder", "Items.Text", "Columns", "Tab"};

/// Gives lists their items without disturbing what is chosen or hung on them.
template <class TList, class TSet, class TAdd>
void FillItems(TList *list, const QStringList &texts, TSet set, TAdd add) {
  // With 2 items and 3 texts, the first two are renamed in place and the third is added. With
  // fewer texts than items, the remaining items stay as they are.
  const int present = list->count();
  for (int i = 0; i < texts.size(); ++i)
    if (i < present) set(i, texts[i]);
    else add(texts[i]);
}

/// One way to read and to write each property, so that a changed text can be told from a filled one.
/// None: the object has no such property.
std::optional<QString> ReadOrWrite(QObject *object, const std::string &property, const QString *write) {
  const auto use = [&](const char *name) -> std::optional<QString> {
    if (write) object->setProperty(name, *write);
    return object->property(name).toString();
  };
  const auto widget = qobject_cast<QWidget *>(object);
  if (property == "Caption") {
    // Asked first, because a THtmlLabel is also a QLabel, and its markup has to go through
    // SetCaption.
    if (object->metaObject()->indexOfProperty("caption") >= 0) return use("caption");
    if (qobject_cast<QLabel *>(object) || qobject_cast<QAbstractButton *>(object) || qobject_cast<QAction *>(object))
      return use("text");
    // A menu is a window to Qt as well, so title has to be tried before windowTitle.
    if (qobject_cast<QGroupBox *>(object) || qobject_cast<QMenu *>(object)) return use("title");
    if (widget && (widget->isWindow() || qobject_cast<QDockWidget *>(object))) return use("windowTitle");
    return {};
  }
  if (property == "Hint") {
    if (!widget && !qobject_cast<QAction *>(object)) return {};
    const auto button = qobject_cast<QAbstractButton *>(object);
    if (write && button && button->text().isEmpty()) button->setAccessibleName(*write);
    return use("toolTip");
  }
  if (property == "Text") {
    if (qobject_cast<QLineEdit *>(object)) return use("text");
    if (qobject_cast<QPlainTextEdit *>(object) || qobject_cast<QTextEdit *>(object)) return use("plainText");
    return {};
  }
  if (property == "Placeholder")
    return object->metaObject()->indexOfProperty("placeholderText") >= 0 ? use("placeholderText") : std::nullopt;
  if (property == "Tab") {
    // The direct parent of a page is a stack inside the tab control, hence the climb. Only the
    // page itself has an index; a widget deeper in it gets -1 and so has no tab text.
    for (auto parent = widget ? widget->parentWidget() : nullptr; parent; parent = parent->parentWidget())
      if (const auto tabs = qobject_cast<QTabWidget *>(parent)) {
        const int index = tabs->indexOf(widget);
        if (index < 0) return {};
        if (write) tabs->setTabText(index, *write);
        return tabs->tabText(index);
      }
    return {};
  }
  if (property == "Items.Text") {
    const auto texts = write ? write->split('\n') : QStringList();
    if (const auto combo = qobject_cast<QComboBox *>(object)) {
      FillItems(
          combo, texts, [=](int i, const QString &text) { combo->setItemText(i, text); },
          [=](const QString &text) { combo->addItem(text); });
      // Lists report an empty text whatever they hold, so FillProperty never finds them altered
      // and fills them each time.
      return QString();
    }
    if (const auto list = qobject_cast<QListWidget *>(object)) {
      FillItems(
          list, texts, [=](int i, const QString &text) { list->item(i)->setText(text); },
          [=](const QString &text) { list->addItem(text); });
      return QString();
    }
    return {};
  }
  if (property == "Columns") {
    const auto texts = write ? write->split('\n') : QStringList();
    if (const auto tree = qobject_cast<QTreeWidget *>(object)) {
      if (write) tree->setHeaderLabels(texts);
      return QString();
    }
    if (const auto table = qobject_cast<QTableWidget *>(object)) {
      if (write) table->setHorizontalHeaderLabels(texts);
      return QString();
    }
  }
  return {};
}

} // namespace

// Being a direct child of the owner is also the mark by which FillBelow of an outer form passes
// over this one.
TFormTexts::TFormTexts(QWidget *owner, const std::string &form)
    : QObject(owner), owner_(owner), form_(form), languageObserver_([this] {
        Fill();
        if (OnLanguageChange) OnLanguageChange();
      }) {}

void TFormTexts::Fill() {
  FillObject(owner_, form_);
  FillBelow(owner_);
}

void TFormTexts::FillBelow(QObject *parent) {
  for (const auto child : parent->children()) {
    if (child == this || child->findChild<TFormTexts *>(QString(), Qt::FindDirectChildrenOnly)) continue;
    const auto name = child->objectName().toStdString();
    // The path is flat: a button Ok in a panel Upper of the form Main is Main.Ok. Nameless objects
    // get no texts, but their children are still searched.
    if (!name.empty() && !name.starts_with("qt_")) FillObject(child, form_ + "." + name);
    FillBelow(child);
  }
}

void TFormTexts::FillObject(QObject *object, const std::string &path) {
  for (const auto property : FormProperties) FillProperty(object, path, property);
}

void TFormTexts::FillProperty(QObject *object, const std::string &path, const char *property) {
  const auto present = ReadOrWrite(object, property, nullptr);
  if (!present) return;
  const auto key = path + "." + property;
  const auto row = Loc(key, false, false);
  if (row == key) return;
  const auto before = filled_.find({object, property});
  // If Files was filled in and the owner made it Files (3), the two differ and the owner's text
  // stays. The first time there is no entry, and the text is replaced.
  if (before != filled_.end() && before->second != *present) return;
  auto text = QString::fromStdString(row);
  text.remove('\r');
  // Keeps what the object reports after writing, which is what the next comparison will read.
  filled_[{object, property}] = *ReadOrWrite(object, property, &text);
}
