/*
 * Runs table, cell, sound, link and attachment commands on the message page and compares the HTML
 * or the mail that results. An answer to a form is queued with person.Then before the command or
 * event that opens the form. The editor reports caret and selection later than a script or search
 * sets them, so the tests wait on State() before they rely on it. Find serves to put the selection
 * where a command needs it.
 */
#include "CompositionFixture.h"
#include "composition/Attachments.h"
#include "message/MsgBuilder.h"
#include "shared/StoredPaths.h"
#include "workspace/Campaigns.h"
#include <QMenu>
#include <QSpinBox>
#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

// Mixed case, unquoted attributes, a CRLF and doubled width and background settings are
// deliberate: a form that wrote the markup anew, even with equal meaning, would differ from this
// text.
constexpr const char *Newsletter =
    "<html><head><style>body{background:#e9ecef url(https://e.org/b.png)}</style></head>\r\n"
    "<body BGCOLOR=red style='margin:0'><TABLE width=600 style=\"WIDTH:20em; mso-x:y\" "
    "background=\"http://e.org/a.png\">"
    "<tr><td valign=Top bgcolor=FFFFFF>One</td><td>Two</td></tr></table></body></html>";

// Return without an edit has to keep the source to the byte and leave no undo step. The three
// forms run one after another against the same `before`, so a change would be blamed on the
// command that made it first.
TEST_F(Composition, ADialogConfirmedUntouchedChangesNothing) {
  Show(Newsletter);
  const std::string before = Source();
  // The table and cell commands need a selection inside a cell.
  Editor().Find("One", true, false, [](bool) {});
  for (const char *command : {"Propritsdutableau1", "Propritsdelacellule1", "TBXBkgnd"}) {
    bool isAnswered = false;
    person.Then([&](QWidget &form) {
      Press(form, Qt::Key_Return);
      isAnswered = true;
    });
    Run(command);
    ASSERT_TRUE(WaitUntil([&] { return isAnswered; })) << command;
    // Lets what the closing form has queued reach the page before the source is compared.
    QCoreApplication::processEvents();
    EXPECT_EQ(Source(), before) << command;
    EXPECT_FALSE(Editor().State().CanUndo) << command;
  }
}

TEST_F(Composition, ATableIsInsertedAndChanged) {
  Show("<p>Hello</p>");
  person.Then([](QWidget &form) {
    TypeInto(form, "EditRows", "2");
    TypeInto(form, "EditCols", "3");
    TypeInto(form, "EditCellPadding", "9");
    Press(form, Qt::Key_Return);
  });
  Run("TBXTableau");
  // Of these four attributes just cellpadding was typed; border, spacing and width are what the
  // form held by itself.
  EXPECT_THAT(Source(), HasSubstr("<table border=\"1\" cellpadding=\"9\" cellspacing=\"1\" width=\"75%\">"));
  // The caret lands in a cell of the new table. Finding text outside it must empty Cell() again.
  ASSERT_TRUE(WaitUntil([&] { return Editor().State().Cell(); }));
  Editor().Find("Hello", true, false, [](bool) {});
  ASSERT_TRUE(WaitUntil([&] { return !Editor().State().Cell(); }));

  // The width stands in the attribute and in the style, beside a colour the form must not lose.
  const std::string before = "<table width=600 style='width:600px;color:red'><tr><td>One</td></tr></table>";
  Show(before.c_str());
  Editor().Find("One", true, false, [](bool) {});
  ASSERT_TRUE(WaitUntil([&] { return Editor().State().Cell(); }));
  person.Then([](QWidget &form) {
    EXPECT_EQ(form.findChild<QSpinBox *>("EditTableWidth")->value(), 600);
    TypeInto(form, "EditTableWidth", "500");
    TypeInto(form, "EditCols", "2");
    Press(form, Qt::Key_Return);
  });
  Run("Propritsdutableau1");
  // Both widths go from 600 to 500 and color:red stays. Raising the columns from 1 to 2 appends a
  // cell with a non-breaking space.
  EXPECT_EQ(Source(),
            "<table width=\"500\" style='width:500px;color:red'><tr><td>One</td>\n<td>&nbsp;</td></tr></table>");
  Editor().Undo(); // all of it is one step
  EXPECT_EQ(Source(), before);

  bool isAnswered = false;
  // No command is run this time: the double click below opens the form. It must know the one row,
  // and its cell width stays disabled.
  person.Then([&](QWidget &form) {
    EXPECT_EQ(form.findChild<QSpinBox *>("EditRows")->value(), 1);
    EXPECT_FALSE(form.findChild<QSpinBox *>("EditCellWidth")->isEnabled());
    Press(form, Qt::Key_Escape);
    isAnswered = true;
  });
  // Events made by a script don't bubble unless told to, and a listener above the table would miss
  // this one.
  Editor().Ask("document.querySelector('table').dispatchEvent(new MouseEvent('dblclick', {bubbles: true}))",
               [](const QVariant &) {});
  EXPECT_TRUE(WaitUntil([&] { return isAnswered; }));
}

TEST_F(Composition, AllSelectedCellsChange) {
  Show("<table><tr><td>One</td><td style=\"background-color:red\">Two</td><td>Three</td></tr></table>");
  // From offset 0 of "One" to offset 3, the end of "Two": the selection touches two cells and
  // leaves "Three" out.
  Editor().Ask("getSelection().setBaseAndExtent(document.querySelector('td').firstChild, 0, "
               "document.querySelectorAll('td')[1].firstChild, 3)",
               [](const QVariant &) {});
  ASSERT_TRUE(WaitUntil([&] { return Editor().State().SelectedCells == 2; }));
  person.Then([](QWidget &form) {
    TypeInto(form, "EditCellWidth", "90");
    Press(form, Qt::Key_Return);
  });
  Run("Propritsdelacellule1");
  EXPECT_TRUE(WaitUntil([&] { return Source().find("width") != std::string::npos; }));
  // The second cell already has a style, so the pattern lets other attributes stand before its
  // width. What follows the 90 is left open.
  EXPECT_THAT(Source(), testing::ContainsRegex("<td width=\"90[^>]*>One</td>.*<td [^>]*width=\"90[^>]*>Two</td>"));
  EXPECT_THAT(Source(), HasSubstr("<td>Three</td>"));
  // One undo must take the width from both cells. The source had no "width" before, so finding
  // none is enough.
  Editor().Undo();
  EXPECT_EQ(Source().find("width"), std::string::npos);
}

TEST_F(Composition, ABackgroundSoundLeavesNoTrace) {
  Show(Newsletter);
  const std::string before = Source();
  // The space in the name shows both spellings: %20 in the source, a plain space in the copied
  // file.
  WriteFile(disk / "bird song.wav", "RIFF");
  person.Then([&](QWidget &form) {
    TypeInto(form, "SoundUrl", (disk / "bird song.wav").c_str());
    Press(form, Qt::Key_Return);
  });
  Run("TBXBgSound");
  ASSERT_TRUE(WaitUntil([&] { return page->Commands().Action("TBXBgSound")->isChecked(); }));
  const std::string copy = workspace.Campaign.Folder + "Html/Included/bird song.wav";
  EXPECT_THAT(Source(), HasSubstr("bird%20song.wav\">"));
  EXPECT_TRUE(Content().EmbedList().contains(FileUrl(copy)));
  EXPECT_TRUE(FileExists(copy));

  // With a sound present the same command takes it out and asks nothing, so no answer is queued.
  Run("TBXBgSound");
  ASSERT_TRUE(WaitUntil([&] { return !page->Commands().Action("TBXBgSound")->isChecked(); }));
  EXPECT_EQ(Source(), before);
  EXPECT_TRUE(FileExists(copy)); // until the next save
  // Saving is what removes the copy the mail no longer uses.
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  EXPECT_FALSE(FileExists(copy));
}

TEST_F(Composition, TheMenusOfferWhatFitsTheCaret) {
  Show("<p>plain</p><table><tr><td><a href=\"http://e.org/\">linked</a></td></tr></table>");
  // Gives one character for each of the five actions: 1 is visible and enabled, 0 visible but
  // disabled, - hidden. "0111-" on the linked word means that inserting a link is greyed, link,
  // table and cell properties are on offer, and the picture entry is hidden.
  const auto offered = [&](const char *text, const char *menu) {
    Editor().Find(text, true, false, [](bool) {});
    EXPECT_TRUE(WaitUntil([&] { return Editor().State().SelText == text; })) << text;
    // The signal alone brings the actions up to date; no popup has to open and be closed again.
    emit page->findChild<QMenu *>(menu)->aboutToShow();
    std::string names;
    for (const char *name :
         {"InsrerunLien1", "Propritsdulien1", "Propritsdutableau1", "Propritsdelacellule1", "Propritdelimage1"}) {
      const QAction *action = page->Commands().Action(name);
      names += action->isVisible() && action->isEnabled() ? '1' : action->isVisible() ? '0' : '-';
    }
    return names;
  };
  for (const char *menu : {"TBXNewHtmlPopup", "TBXEditionHTML"}) {
    EXPECT_EQ(offered("plain", menu), "1----");
    EXPECT_EQ(offered("linked", menu), "0111-");
  }

  Show("<p>nothing is selected</p>");
  const auto menu = page->findChild<QMenu *>("TBXEditionHTML");
  emit menu->aboutToShow();
  EXPECT_TRUE(page->Commands().Action("TBXLink")->isEnabled());
  EXPECT_TRUE(menu->actions().contains(page->Commands().Action("TBXLink")));
}

// Python's email package reads the mail, so a mistake shared by our own writer and reader can't
// hide. Both files are called a.pdf and hold the name of their folder, which tells them apart.
TEST_F(Composition, AnIndependentReaderFindsBothFilesOfOneName) {
  std::vector<std::string> files;
  for (const char *folder : {"one/", "two/"}) {
    ForcePath(disk / folder);
    WriteFile(disk / folder + "a.pdf", folder);
    files.push_back(disk / folder + "a.pdf");
  }
  Content().SetText("Hello");
  ASSERT_TRUE(Attach(Content(), files).empty());
  const auto read = [&] {
    // The snapshot is taken anew in each call, or the second read would still see the detached
    // file.
    WriteFile(disk / "message.eml", TMsgBuilder(workspace.Snapshot(BuildPurpose::Send)).Text(nullptr));
    const std::string script =
        "import email, sys; from email import policy\n"
        "m = email.message_from_binary_file(open(sys.argv[1], 'rb'), policy=policy.default)\n"
        "open(sys.argv[2], 'w').write(' '.join(a.get_content().decode() for a in m.iter_attachments()))";
    WriteFile(disk / "read.py", script);
    // The trailing spaces inside the names separate the arguments for the shell.
    EXPECT_EQ(std::system(("python3 " + (disk / "read.py ") + (disk / "message.eml ") + (disk / "found")).c_str()), 0);
    return ReadFile(disk / "found");
  };
  EXPECT_EQ(read(), "one/ two/");
  Detach(Content(), 0);
  EXPECT_EQ(read(), "two/");
}

} // namespace
