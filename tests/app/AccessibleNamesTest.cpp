/*
 * Walks through the pages of the running program and asks Qt's accessibility layer about the
 * controls that can be seen on each. After a change of page the widgets of the whole window are
 * sorted by two questions, whether one is a control and whether it is only part of another, and
 * what is left must have a role and a name.
 */
#include "RunningProgram.h"
#include <QAbstractButton>
#include <QAbstractScrollArea>
#include <QAccessible>
#include <QComboBox>
#include <QLineEdit>

namespace {

bool IsControl(const QWidget &widget) {
  // A scroll area, such as a list or a text, counts only if it can take the focus; one that merely
  // scrolls other widgets needs no name.
  return qobject_cast<const QAbstractButton *>(&widget) || qobject_cast<const QLineEdit *>(&widget) ||
         qobject_cast<const QComboBox *>(&widget) ||
         (qobject_cast<const QAbstractScrollArea *>(&widget) && widget.focusPolicy() != Qt::NoFocus);
}

/// A part of another control, such as the field of a combo box, is known by that one's name.
bool IsPart(const QWidget &widget) {
  // Qt's own inner widgets have names that begin with qt_, and the corner button of a table is a
  // private class, so it is found by its class name.
  return qobject_cast<const QComboBox *>(widget.parentWidget()) || widget.objectName().startsWith("qt_") ||
         widget.inherits("QTableCornerButton");
}

} // namespace

TEST_F(TProgramTest, EveryControlOfThePagesHasANameAndARole) {
  TPerson person;
  person.Then([](QWidget &welcome) { Press(welcome, Qt::Key_Return); }); // the sample
  TRunningProgram program;
  const std::pair<const char *, const char *> pages[] = {
      {"nbpDestinataires", ""},          {"nbpMessage", "tsHeader"},       {"nbpMessage", "tsWysiwyg"},
      {"nbpMessage", "tsSource"},        {"nbpMessage", "tsText"},         {"nbpMessage", "tsObjects"},
      {"nbpMessage", "tsAttachements"},  {"nbpMessage", "tsLinks"},        {"nbpMessage", "tsSubstitutions"},
      {"nbpFiltres", "tsSelLists"},      {"nbpFiltres", "tsBounces"},      {"nbpFiltres", "tsRoutingBounces"},
      {"nbpFiltres", "tsAbuses"},        {"nbpEnvoi", "tsSendProperties"}, {"nbpEnvoi", "tsPreview"},
      {"nbpEnvoi", "tsTestOrSend"},      {"nbpEnvoi", "tsSuivi"},          {"nbpResultats", "tsResults"},
      {"nbpResultats", "tsStatistiques"}};
  for (const auto &[page, tab] : pages) {
    program.Window.ShowPage(page, tab);
    TRunningProgram::Settle();
    for (QWidget *widget : program.Window.findChildren<QWidget *>()) {
      if (!widget->isVisible() || !IsControl(*widget) || IsPart(*widget)) continue;
      const QAccessibleInterface *known = QAccessible::queryAccessibleInterface(widget);
      ASSERT_TRUE(known);
      EXPECT_NE(known->role(), QAccessible::NoRole);
      EXPECT_FALSE(known->text(QAccessible::Name).isEmpty())
          << page << " " << tab << ": " << widget->metaObject()->className() << " "
          << widget->objectName().toStdString() << " in " << widget->parentWidget()->objectName().toStdString();
    }
  }
}
