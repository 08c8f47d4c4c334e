/*
 * Checks how texts of the language table reach the widgets of a form, and which form
 * TTradForm::Latest() gives. A form names its widgets first and then calls TradControls(), which
 * finds the row of each by form name, object name and property. So rows have to be in the table
 * before the form is built. A widget without a row, or whose text was changed by the program,
 * keeps what it has.
 */
#include "ui/FormTexts.h"
#include "ui/HtmlLabel.h"
#include "ui/TradForm.h"
#include "ui/WindowKitTest.h"
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTreeWidget>

namespace {

/// A form whose rows are written into the loaded table.
class TSampleForm : public TTradForm {
public:
  TSampleForm() : TTradForm("SampleForm") {
    // The member initialisers below have run before this body, so the pointers are valid here.
    // Names have to be set before TradControls(), which finds rows by them.
    for (const auto &[name, widget] : std::initializer_list<std::pair<const char *, QWidget *>>{{"Save", Save},
                                                                                                {"Tool", Tool},
                                                                                                {"Rich", Rich},
                                                                                                {"Field", Field},
                                                                                                {"List", List},
                                                                                                {"Tree", Tree},
                                                                                                {"Frame", Frame}}) {
      widget->setParent(this);
      widget->setObjectName(name);
    }
    // Inner bears the same name as the button Save on purpose. The row for Save would reach it if
    // Frame hadn't a TFormTexts of its own.
    Inner->setObjectName("Save");
    new TFormTexts(Frame, "OwnFrame");
    TradControls();
  }
  void LanguageChanged() override { ++Changes; }

  QPushButton *Save = new QPushButton("Enregistrer"), *Tool = new QPushButton;
  THtmlLabel *Rich = new THtmlLabel;
  QLineEdit *Field = new QLineEdit;
  QComboBox *List = new QComboBox;
  QTreeWidget *Tree = new QTreeWidget;
  QWidget *Frame = new QWidget;
  // Declared after Frame, which is its parent: members are initialised in the order of their
  // declaration.
  QPushButton *Inner = new QPushButton("untouched", Frame);
  int Changes = 0;
};

class TFormTextsTest : public TWindowKitTest {
protected:
  // The keys differ in case from the object names here and there, as names are matched without
  // regard to it. A bar parts lines, items or columns.
  static void Rows(const std::string &mark) {
    for (const auto &[key, text] :
         std::initializer_list<std::pair<std::string, std::string>>{{"SampleForm.Caption", "Title"},
                                                                    {"sampleform.save.caption", "&Save"},
                                                                    {"SampleForm.Tool.Hint", "Tool"},
                                                                    {"SampleForm.Rich.Caption", "<link>a</link>|b"},
                                                                    {"SampleForm.Field.Placeholder", "Name"},
                                                                    {"SampleForm.List.Items.Text", "one|two"},
                                                                    {"SampleForm.Tree.Columns", "A|B"}})
      SetLocText(key, text + mark);
  }
};

TEST_F(TFormTextsTest, ComponentsTakeTheirRowsByNameAndKeepTextsWithoutOne) {
  // Has to come before Rows(), while the table has no row for the button.
  EXPECT_EQ(TSampleForm().Save->text(), "Enregistrer");
  Rows("");
  const TSampleForm form;
  EXPECT_EQ(form.windowTitle(), "Title");
  EXPECT_EQ(form.Save->text(), "&Save");
  EXPECT_EQ(form.Tool->toolTip(), "Tool");
  EXPECT_EQ(form.Tool->accessibleName(), "Tool");
  EXPECT_TRUE(form.Rich->text().contains("<a href=\"a\">a</a><br>b"));
  EXPECT_EQ(form.Field->placeholderText(), "Name");
  EXPECT_EQ(form.List->count(), 2);
  EXPECT_EQ(form.List->itemText(1), "two");
  EXPECT_EQ(form.Tree->headerItem()->text(1), "B");
  EXPECT_EQ(form.Inner->text(), "untouched") << "a frame with texts of its own";
}

TEST_F(TFormTextsTest, AnOpenWindowFollowsTheLanguageButKeepsWhatItChangedItself) {
  SetLocText("msgform.Save.Caption", "x");
  struct TOpen : TTradForm {
    TOpen() : TTradForm("CredentialsForm") {
      for (const auto name : {"UserNameLabel", "PasswordLabel"}) (new QLabel(this))->setObjectName(name);
      TradControls();
    }
    QString Text(const char *name) { return findChild<QLabel *>(name)->text(); }
  } form;
  EXPECT_EQ(form.Text("PasswordLabel"), "&Password");
  // This text no longer is the one from the table, so the switch to German below leaves it alone,
  // while the untouched label is translated.
  form.findChild<QLabel *>("UserNameLabel")->setText("Marie");
  Speak("de");
  EXPECT_EQ(form.Text("PasswordLabel"), "&Kennwort");
  EXPECT_EQ(form.Text("UserNameLabel"), "Marie");
  EXPECT_EQ(QLineEdit::tr("&Copy").isEmpty(), false);
}

TEST_F(TFormTextsTest, TheLatestFormIsKnownAsLongAsItLives) {
  TSampleForm first;
  {
    // The inner block destroys the second form, after which the first has to be the latest again.
    const TSampleForm second;
    EXPECT_EQ(TTradForm::Latest(), &second);
  }
  EXPECT_EQ(TTradForm::Latest(), &first);
}

} // namespace
