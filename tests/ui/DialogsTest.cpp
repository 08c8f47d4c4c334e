/*
 * Opens the program's dialogs, acts on them as a person would and checks what they answer.
 * ShowModal(), Run() and the file dialogs return only when the window closes, so the steps are
 * given to TPerson beforehand and run once it is open; they also have to close it. Dialogs that
 * are merely shown get their events straight from the test. Other tests build a form for each
 * language, or pages that count how often they are applied.
 */
#include "base/Files.h"
#include "shared/FileTrees.h"
#include "support/CutOff.h"
#include "support/Person.h"
#include "support/TemporaryFolder.h"
#include "ui/ChoiceForm.h"
#include "ui/CredentialsForm.h"
#include "ui/DateTimeForm.h"
#include "ui/FileDialogs.h"
#include "ui/FontForm.h"
#include "ui/MsgForm.h"
#include "ui/NetProgress.h"
#include "ui/PromptForm.h"
#include "ui/WindowKitTest.h"
#include "ui/dialogs/AboutForm.h"
#include "ui/dialogs/FormOptionsAffichage.h"
#include "ui/dialogs/ImgReplaceForm.h"
#include "ui/dialogs/ImportForm.h"
#include "ui/dialogs/SmtpSetupForm.h"
#include "ui/dialogs/SoundForm.h"
#include "ui/dialogs/TextReplaceForm.h"
#include <QDialogButtonBox>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTest>
#include <QTreeView>
#include <QVBoxLayout>

namespace {

class TDialogsTest : public TWindowKitTest {};

TEST_F(TDialogsTest, EnterPressesTheButtonWithTheFocus) {
  TTradForm form("Question");
  const auto column = new QVBoxLayout(&form);
  const auto no = new QPushButton("Don't send"), yes = new QPushButton("Send");
  column->addWidget(no);
  column->addWidget(yes);
  // In Qt a button with autoDefault takes over Enter when it has the focus. Without it, Enter
  // would go to the default button: "Send", though the focus is on "Don't send".
  no->setAutoDefault(false);
  yes->setDefault(true);
  QStringList pressed;
  for (QPushButton *button : {no, yes})
    QObject::connect(button, &QPushButton::clicked, [&pressed, button] { pressed += button->text(); });
  form.show();
  for (QPushButton *button : {no, yes}) {
    button->setFocus();
    QTest::keyClick(button, Qt::Key_Return);
  }
  EXPECT_EQ(pressed, QStringList({"Don't send", "Send"}));
}

TEST_F(TDialogsTest, TheSecondPressOfWhatClosedADialogIsForNobody) {
  // The time is set by hand, since the gap between two presses decides whether the second one
  // counts.
  const auto press = [](QWidget &widget, int key, quint64 time, bool isHeld = false) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, "", isHeld);
    event.setTimestamp(time); // milliseconds
    QApplication::sendEvent(&widget, &event);
  };
  QDialog behind;
  QPushButton next("Stop", &behind);
  int pressed = 0;
  QObject::connect(&next, &QPushButton::clicked, [&] { ++pressed; });
  behind.show();
  const auto answer = [&](quint64 time) {
    // Made anew for each answer; Enter on its button closes it, and the dialog behind gets the
    // presses that follow.
    TMsgForm question({.text = "Download?"});
    question.show();
    press(*question.findChild<QPushButton *>("OkBut"), Qt::Key_Return, time);
    EXPECT_FALSE(question.isVisible());
  };
  answer(10'000);
  // 150 and 300 after the answer: still part of the same gesture, so neither counts. The one at
  // 12'000 does.
  press(next, Qt::Key_Return, 10'150);
  press(next, Qt::Key_Return, 10'300);
  EXPECT_EQ(pressed, 0);
  press(next, Qt::Key_Return, 12'000);
  EXPECT_EQ(pressed, 1) << "it is meant";
  answer(20'000);
  // 600 after the answer would be late enough for a new press, but these are repeats of the one
  // that closed the question.
  for (const quint64 time : {20'600, 20'630}) press(next, Qt::Key_Return, time, true);
  EXPECT_EQ(pressed, 1) << "the key is still down";
}

TEST_F(TDialogsTest, NothingIsCutOffInAnyLanguage) {
  using TMake = std::function<std::unique_ptr<TTradForm>()>;
  // The null pointer carries only the type of the form. The arguments are copied into the
  // function, so it can build the same form again for every language.
  const auto make = []<class TForm, class... TArguments>(TForm *, TArguments... arguments) -> TMake {
    return [=] { return std::make_unique<TForm>(arguments...); };
  };
  // One word without a place to break, the hardest case for a label.
  const std::string text(200, 'm'), none;
  const TMake forms[] = {
      make((TMsgForm *)nullptr,
           TQuestion{
               .text = "Go on? " + text.substr(0, 90), .buttons = 31, .picture = 7, .noMoreText = "Don't ask again"}),
      make((TPromptForm *)nullptr, TTextQuestion{.text = "Name", .noMoreText = "Remember"}),
      make((TChoiceForm *)nullptr, TChoiceQuestion{.text = "Which?", .choices = {"one", "two"}}),
      make((TDateTimeForm *)nullptr, true, 30, std::string("When?")),
      make((TCredentialsForm *)nullptr, none, none),
      make((TFontForm *)nullptr, TFontChoice()),
      make((TFormNetProgress *)nullptr),
      make((TSmtpSetupForm *)nullptr, TSmtpSetupFields()),
      make((TImportForm *)nullptr, none),
      make((TImgReplaceForm *)nullptr, none, none),
      make((TSoundForm *)nullptr, none, none),
      make((TTextReplaceForm *)nullptr, TTextReplaceForm::Replace, none),
      make((TAboutForm *)nullptr),
  };
  for (const auto language : {"fr", "us", "de", "es"}) {
    Speak(language);
    for (const auto &form : forms) {
      // Built after Speak(), so that it gets its texts in the new language.
      const auto shown = form();
      shown->show();
      // Lets the layout settle before anything is measured.
      QApplication::processEvents();
      EXPECT_EQ(CutOff(*shown), "") << shown->objectName().toStdString() << " in " << language;
    }
  }
}

TEST_F(TDialogsTest, TheTabKeyComesToEveryButtonAndEnterStaysWithTheFirst) {
  struct TOrderForm : TTradForm {
    TOrderForm() : TTradForm("OrderForm") {
      const auto buttons = new QDialogButtonBox;
      const auto ok = buttons->addButton("OK", QDialogButtonBox::AcceptRole);
      ok->setDefault(true);
      buttons->addButton("Cancel", QDialogButtonBox::RejectRole);
      const auto column = new QVBoxLayout(this);
      column->addWidget(new QLineEdit);
      column->addWidget(buttons);
      connect(buttons, &QDialogButtonBox::accepted, this, [this] { done(Modal::Ok); });
    }
  } form;
  TPerson person;
  person.Then([](QWidget &window) {
    window.findChild<QLineEdit *>()->setFocus();
    std::vector<std::string> reached;
    for (int i = 0; i < 2; ++i) {
      QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
      // Null if the focus is on something else; the empty text then fails the comparison.
      const auto button = qobject_cast<QPushButton *>(QApplication::focusWidget());
      reached.push_back(button ? button->text().toStdString() : "");
    }
    EXPECT_THAT(reached, testing::ElementsAre("OK", "Cancel"));
    // A third Tab leaves the buttons. Enter must now press OK, although Cancel had the focus last.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
  });
  EXPECT_EQ(form.ShowModal(), Modal::Ok);
}

TEST_F(TDialogsTest, ManyChoicesFitOnTheScreen) {
  TPerson person;
  // Forty choices come as a list named "Items", whereas the two in the next test are radio
  // buttons. Each text is 5000 letters long, so it can't be shown whole.
  TChoiceForm form({.text = "Which?", .choices = std::vector<std::string>(40, std::string(5000, 'w')), .chosen = 17});
  person.Then([](QWidget &window) {
    EXPECT_LT(window.height(), 400);
    EXPECT_LT(window.width(), 900);
    // Starts from the chosen 17, so one step down gives the 18 that Run() returns.
    QTest::keyClick(Find(window, "Items"), Qt::Key_Down);
    QTest::keyClick(&window, Qt::Key_Return);
  });
  EXPECT_EQ(form.Run(), 18);
}

TEST_F(TDialogsTest, ChoicesAreShownAsOthersHaveNamedThem) {
  TPerson person;
  // The second choice is long, to show that the width is also limited with radio buttons.
  TChoiceForm form({.text = "Which?", .choices = {"R&D", std::string(5000, 'w')}});
  person.Then([](QWidget &window) {
    EXPECT_EQ(qobject_cast<QRadioButton *>(Find(window, "Choice0"))->text(), "R&&D") << "& alone would underline the D";
    EXPECT_LT(window.width(), 900);
    window.close();
  });
  form.Run();
}

TEST_F(TDialogsTest, NumbersKeepToTheirRange) {
  TPerson person;
  TSmtpSetupForm form({.port = 25, .userName = "marie"});
  person.Then([](QWidget &window) {
    // The fields refuse while one types: the fifth 9 isn't taken, so 9999 remains.
    TypeInto(window, "PortEdit", "99999");
    TypeInto(window, "TimeoutEdit", "abc");
    // After the refused letters one character is taken away; the form still has to give a usable
    // number, the 1 checked below.
    QTest::keyClick(Find(window, "TimeoutEdit"), Qt::Key_Backspace);
    // The name is known from the start, but the field opens only when the box for it is ticked.
    EXPECT_FALSE(Find(window, "AuthUsername")->isEnabled());
    QTest::keyClick(Find(window, "AuthCb"), Qt::Key_Space);
    EXPECT_TRUE(Find(window, "AuthUsername")->isEnabled());
    TypeInto(window, "AuthPassword", "secret");
    Press(window, Qt::Key_Return);
  });
  EXPECT_EQ(form.ShowModal(), Modal::Ok);
  const auto fields = form.Fields();
  EXPECT_EQ(fields.port, 9999) << "the digit too many is refused";
  EXPECT_EQ(fields.timeout, 1);
  EXPECT_TRUE(fields.authenticated);
  EXPECT_EQ(fields.password, "secret");
}

TEST_F(TDialogsTest, TheCursorStandsInAWrongPort) {
  for (const bool isPortWrong : {true, false}) {
    TPerson person;
    TSmtpSetupForm form({.port = 26, .authenticated = true, .userName = "marie", .isPortWrong = isPortWrong});
    person.Then([&](QWidget &window) {
      // With a good port, the cursor goes to what is missing: the name is there, the password
      // isn't.
      EXPECT_EQ(window.focusWidget(), Find(window, isPortWrong ? "PortEdit" : "AuthPassword"));
      window.close();
    });
    form.ShowModal();
  }
}

// A page of options that counts in a variable of the test how often it was applied. The variable
// must outlive the page, as the page holds a reference.
class TCountingPage : public TOptionsPage {
public:
  TCountingPage(int &applied, bool accepts, bool language)
      : applied_(applied), accepts_(accepts), language_(language) {}
  // A page that doesn't accept refuses the first time (1 > 1 is false) and agrees the second time
  // (2 > 1). One that accepts isn't counted.
  bool Check() override { return accepts_ || ++asked_ > 1; }
  void Apply() override { ++applied_; }
  bool HasNewLanguage() const override { return language_; }

private:
  int &applied_, asked_ = 0;
  bool accepts_, language_;
};

TEST_F(TDialogsTest, OptionsAreStoredForPagesSeenAndOnlyWhenAllAgree) {
  int applied[3] = {};
  const auto entry = [&](int number, bool accepts, bool language) {
    // The values are copied because the function is called after entry() has returned; only the
    // counters are shared. A page is made when it is first needed, so one that nobody opens
    // doesn't exist.
    return TOptionsEntry{number, "qsOk", "gear",
                         [=, &applied] { return new TCountingPage(applied[number], accepts, language); }};
  };
  const std::vector<TOptionsEntry> entries{entry(0, true, false), entry(1, false, true), entry(2, true, false)};
  TPerson person;
  person.Then([](QWidget &window) { Press(window, Qt::Key_Escape); });
  // Page 2 was open, yet Escape must store nothing.
  EXPECT_EQ(TFormOptionsAffichage(entries, 2).Run(), Modal::Cancel);
  EXPECT_EQ(applied[2], 0);

  person.Then([&](QWidget &window) {
    const auto pages = window.findChild<QListWidget *>("Pages");
    EXPECT_EQ(pages->currentRow(), 1);
    pages->setFocus();
    // Opens page 0 too, so pages 0 and 1 are seen and page 2 isn't.
    QTest::keyClick(pages, Qt::Key_Up);
    auto &dialog = static_cast<QDialog &>(window);
    // Page 1 refuses the first time. Page 0 would agree but mustn't be applied alone, hence the
    // sum of 0; the second accept() applies both.
    dialog.accept();
    EXPECT_EQ(pages->currentRow(), 1) << "the page that refused is shown";
    EXPECT_EQ(applied[0] + applied[1], 0);
    dialog.accept();
  });
  // The dialog ends with this value because page 1 reports a new language.
  EXPECT_EQ(TFormOptionsAffichage(entries, 1).Run(), int(TFormOptionsAffichage::NewLanguage));
  EXPECT_THAT(applied, testing::ElementsAre(1, 1, 0));
}

TEST_F(TDialogsTest, TheTabKeyGoesFromTheListOfOptionsIntoThePage) {
  int applied = 0;
  const auto make = [&] {
    const auto page = new TCountingPage(applied, true, false);
    (new QLineEdit(page))->setObjectName("Field");
    return page;
  };
  TPerson person;
  person.Then([](QWidget &window) {
    window.findChild<QWidget *>("Pages")->setFocus();
    // The next stop must be the field in the page, ahead of the dialog's buttons.
    Press(window, Qt::Key_Tab);
    EXPECT_EQ(window.focusWidget()->objectName(), "Field");
    Press(window, Qt::Key_Escape);
  });
  TFormOptionsAffichage({{0, "qsOk", "gear", make}}, 0).Run();
}

TEST_F(TDialogsTest, WhoIsSentToAPageOfTheOptionsStandsInTheFieldThatItIsAbout) {
  int applied = 0;
  const auto make = [&] {
    const auto page = new TCountingPage(applied, true, false);
    // A field before the right one: without the proxy the focus could land here, and its name is
    // empty.
    new QLineEdit(page);
    const auto field = new QLineEdit(page);
    field->setObjectName("Field");
    // Names the field that stands for the page: whoever gives the focus to the page gives it to
    // this field.
    page->setFocusProxy(field);
    return page;
  };
  TPerson person;
  person.Then([](QWidget &window) {
    EXPECT_EQ(window.focusWidget()->objectName(), "Field");
    Press(window, Qt::Key_Escape);
  });
  TFormOptionsAffichage({{0, "qsOk", "gear", make}}, 0).Run();
}

TEST_F(TDialogsTest, ASavedFileGetsTheExtensionOfItsKind) {
  TPerson person;
  const auto save = [&](const char *name) {
    person.Then([=](QWidget &window) {
      // The name that Qt's own file dialog gives to its field.
      const auto edit = window.findChild<QLineEdit *>("fileNameEdit");
      ASSERT_NE(edit, nullptr);
      edit->setText(name);
      QTest::keyClick(edit, Qt::Key_Return);
    });
    // The first kind is the one chosen, so "list" becomes list.txt, while "list.dat" keeps its
    // ending. A cancelled dialog gives an empty text here, which fails the comparison.
    return SaveFileSelect(nullptr, "txt,csv,all", QDir::tempPath().toStdString()).value_or("");
  };
  const auto folder = QDir::tempPath().toStdString() + "/";
  EXPECT_EQ(save("list"), folder + "list.txt");
  EXPECT_EQ(save("list.dat"), folder + "list.dat");
  person.Then([](QWidget &window) {
    // One filter for each kind in "txt,htm", in the same order; "htm" covers both ways to write
    // it.
    EXPECT_EQ(static_cast<QFileDialog &>(window).nameFilters(),
              QStringList({"Text files (*.txt)", "HTML pages (*.htm *.html)"}));
    Press(window, Qt::Key_Escape);
  });
  EXPECT_EQ(OpenFileSelect(nullptr, "txt,htm", folder), std::nullopt);
}

TEST_F(TDialogsTest, WhoChoosesAFileDeletesNone) {
  const TTemporaryFolder folder;
  // The only entry in the folder, hence row 0 below.
  ForcePath(folder / "Campaigns/");
  TPerson person;
  person.Then([](QWidget &window) {
    const auto list = window.findChild<QTreeView *>("treeView");
    // The dialog reads the folder in the background, so the row may not be there at once.
    ASSERT_TRUE(QTest::qWaitFor([&] { return list->model()->rowCount(list->rootIndex()) > 0; }));
    list->setCurrentIndex(list->model()->index(0, 0, list->rootIndex()));
    list->setFocus();
    QTest::keyClick(list, Qt::Key_Delete);
    // Qt's dialog would ask in a window of its own, which would then be the active modal one.
    EXPECT_EQ(QApplication::activeModalWidget(), &window) << "it asks whether to delete it";
    Press(window, Qt::Key_Escape);
  });
  OpenFileSelect(nullptr, "txt", folder / "");
}

} // namespace
