/*
 * Works the column dialogs and field menus from a script. A form that is only queried is built and
 * read directly; for the calls that wait for a person, TPerson gets its steps beforehand and each
 * step acts on the window that is open then. The cases with the page fixture start from a list
 * loaded from text and check what comes back in the settings, the rules file or the menu texts.
 */
#include "recipients/Recipients.h"
#include "recipients/windows/FSelectColumnDest.h"
#include "recipients/windows/FieldMenus.h"
#include "recipients/windows/FormColNaming.h"
#include "recipients/windows/PageFixture.h"
#include "recipients/windows/SelectAutoColLng.h"
#include "shared/Loc.h"
#include "support/CutOff.h"
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPlainTextEdit>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::vector<std::string> Texts(const QMenu &menu) {
  std::vector<std::string> texts;
  for (const auto action : menu.actions()) texts.push_back(action->text().toStdString());
  return texts;
}

} // namespace

TEST(ColumnDialogs, TheColumnOfAddressesHasItsOwnName) {
  LoadLanguage();
  TFormColNaming form;
  form.SelectItem(ContentKind::City);
  form.ColName().setText("Ville");
  EXPECT_EQ(form.GetColumnType(), ContentKind::City);
  // A given index is looked up instead of the selected item, and one past the end gives None.
  EXPECT_EQ(form.GetColumnType(1), ContentKind::Email);
  EXPECT_EQ(form.GetColumnType(99), ContentKind::None);
  form.SelectItem(ContentKind::Email);
  EXPECT_EQ(form.ColName().text(), "Email");
  EXPECT_FALSE(form.ColName().isEnabled());
  form.SelectItem(ContentKind::Sent);
  // Sent can't be selected here, so the form ends with nothing chosen rather than staying on
  // Email.
  EXPECT_EQ(form.GetColumnType(), ContentKind::None);
  form.SelectItem(ContentKind::UserField2); // and not what OK would make of it
  EXPECT_EQ(form.GetColumnType(), ContentKind::UserField2);
}

TEST(ColumnDialogs, OneColumnIsPointedAt) {
  TPerson person;
  person.Then([](QWidget &form) {
    form.findChild<QListWidget *>()->setCurrentRow(1);
    Click(form, "BOK");
  });
  EXPECT_EQ(TFSelectColumnDest({"Email", "Nom"}, "Which?", "Column").Execute(), 1);
  person.Then([](QWidget &form) { Click(form, "BCancel"); });
  EXPECT_EQ(TFSelectColumnDest({"Email", "Nom"}, "Which?", "Column").Execute(), std::nullopt);
}

TEST_F(RecipientsPage, AWordOfTwoLanguagesKeepsTheWindowOpen) {
  Open("Email\tPays\r\n");
  const std::string rules = workspace.Folders.ApplicationData() + "lngrules.dat";
  WriteFile(rules, "[fr]\r\nFrance\r\n[uk]\r\nEngland\r\n");
  TAutoLanguage language{.Column = "pays"};
  TPerson person;
  QWidget *window = nullptr;
  const auto write = [&](const char *text) {
    const auto words = window->findChild<QPlainTextEdit *>("Words");
    words->selectAll();
    QTest::keyClicks(words, text);
    // The click is queued so that this step of the script ends before Button1 opens the message
    // which the next step has to answer.
    QTimer::singleShot(0, window, [&] { Click(*window, "Button1"); });
  };
  person.Then([&](QWidget &form) {
    window = &form;
    form.findChild<QListWidget *>("LBLNG")->setCurrentRow(1);
    EXPECT_EQ(form.findChild<QPlainTextEdit *>("Words")->toPlainText(), "England");
    form.findChild<QComboBox *>("cbLngNotFound")->setCurrentIndex(2);
    // This word already belongs to the first section, in other case, so OK brings a message
    // instead of closing the window.
    write("france");
  });
  person.Then([&](QWidget &message) {
    EXPECT_TRUE(window->isVisible());
    Click(message, "OkBut");
    QTimer::singleShot(0, window, [&] { write("Wales"); });
  });
  EXPECT_EQ(SelectColLng(workspace, language), Modal::Ok);
  // Given as "pays", the column comes back in the spelling of the list's header.
  EXPECT_EQ(language.Column, "Pays");
  EXPECT_EQ(language.IfNotFound, 2);
  EXPECT_THAT(ReadFile(rules), HasSubstr("[us]\r\nWales\r\n"));
}

TEST_F(RecipientsPage, MenusOfferTheFieldsWithTheValuesOfTheChosenPerson) {
  Open("Email\tVille\tEnvoyé\r\na@x.example\tLyon & co\t1\r\n");
  QMenu menu;
  std::string inserted;
  UpdateFieldMenu(menu, workspace.Recipients, [&](const std::string &field) { inserted = field; });
  EXPECT_THAT(Texts(menu), ElementsAre("{Email}", "{Ville}"));
  workspace.Recipients.SetCurrent(List().Get(0));
  UpdateFieldMenu(menu, workspace.Recipients, [&](const std::string &field) { inserted = field; });
  // A single & in a menu text would mark a shortcut key, so the one in the value is doubled.
  EXPECT_THAT(Texts(menu), ElementsAre("{Email} = a@x.example", "{Ville} = Lyon && co"));
  menu.actions()[1]->trigger();
  EXPECT_EQ(inserted, "{Ville}");
  UpdateReferenceMenu(menu, {}, {});
  EXPECT_FALSE(menu.isEnabled());
}
