/*
 * Checks that signatures are edited, exported, imported and given pictures correctly by working
 * the real form. What the person will do is handed to person.Then before the call that shows the
 * form, because that call returns only once the form is closed. Answers to questions are likewise
 * queued before the command that asks them.
 */
#include "contents/OpenWorkspace.h"
#include "contents/windows/ContentEdit.h"
#include "contents/windows/ContentTabs.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/SourceView.h"
#include "editor/windows/TextView.h"
#include "message/MsgBuilder.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "support/Person.h"
#include "ui/DrawTab.h"
#include <Qsci/qsciscintilla.h>
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

class Signatures : public testing::Test, protected TOpenWorkspace {
protected:
  TPerson person;
};

TEST_F(Signatures, HaveNamesOfTheirOwnAndKeepWhatWasTyped) {
  workspace->Signatures.AddSignature("Shop", "x", "x");
  TSignature signature;
  person.Then([&](QWidget &window) {
    auto &form = static_cast<TContentEdit &>(window);
    // Two clicks on OkBut are refused and leave the form open: one without a name, one with
    // "SHOP", which differs from the stored "Shop" only in case. "Sales" is accepted.
    Click(form, "OkBut"); // without a name
    TypeInto(form, "EdNameContent", "SHOP");
    Click(form, "OkBut");
    TypeInto(form, "EdNameContent", "Sales");
    // The text holds a backslash followed by the letter n as well as a real line feed, so taking
    // one for the other on the way would show.
    form.Tabs().Source().findChild<QsciScintilla *>()->setText("<b>C:\\new</b>\n<i>Sales</i>");
    form.Tabs().TextVersion()->insertPlainText("C:\\new\nSales");
    Click(form, "OkBut");
  });
  ASSERT_TRUE(EditContent(*workspace, signature));
  EXPECT_THAT(ask.Asked, testing::Contains(HasSubstr("give the signature a name")));
  EXPECT_THAT(ask.Asked, testing::Contains(HasSubstr("already has this name")));
  EXPECT_EQ(signature, (TSignature{"", "Sales", "<b>C:\\new</b>\n<i>Sales</i>", "C:\\new\nSales"}));
}

TEST_F(Signatures, LeaveAsFilesAndComeBack) {
  TContentEdit form(*workspace, {"", "Shop", "<b>été</b>", "été\nhiver"});
  const auto run = [&](const char *command) {
    // A disabled QAction ignores trigger(), so the commands are brought up to date first.
    form.Tabs().Commands().Update();
    form.Tabs().Commands().Action(command)->trigger();
    QCoreApplication::processEvents();
  };
  person.Then([&](QWidget &) {
    for (const char *tab : {"tsWysiwyg", "tsText"}) {
      const std::string file = disk / tab;
      form.Tabs().Pages().SetActivePage(tab);
      ask.AnswerFile(file);
      run("TBXItem9");
      ask.Answer(Modal::Yes);
      run("TBXNew");
      // The page must be empty between export and import, or the text found at the end could
      // simply be what was there before.
      EXPECT_EQ(std::string(tab) == "tsText" ? form.Tabs().Text() : form.Tabs().Html(), "");
      ask.AnswerFile(file);
      run("TBXImport");
    }
    Click(form, "OkBut");
  });
  EXPECT_EQ(form.ShowModal(), Modal::Ok);
  EXPECT_EQ(form.Signature().Html, "<b>été</b>");
  // Blanks at the ends of the plain text do not count here, while the HTML has to match exactly.
  EXPECT_EQ(TrimView(form.Signature().Text), "été\nhiver");
}

TEST_F(Signatures, BringTheirPicturesAndKeepThem) {
  TContentEdit form(*workspace, {"", "Shop", "", ""});
  const std::string page = disk / "Mail/Shop.htm";
  ForcePath(disk / "Mail/");
  WriteFile(disk / "Mail/sig.png", "GIF89a");
  WriteFile(page, "<html><body><p>Ann</p><img src=\"sig.png\" width=\"100\"></body></html>");
  const std::string picture = workspace->Folders.ApplicationData() + "Signatures/Html/Included/sig.png";
  const auto import = [&] {
    ask.AnswerFile(page);
    form.Tabs().Commands().Update();
    form.Tabs().Commands().Action("TBXImport")->trigger();
    QCoreApplication::processEvents();
    return form.Tabs().Html();
  };
  person.Then([&](QWidget &) {
    const std::string html = import();
    // Only the inside of the body arrives, and the relative source now points to the copy in the
    // application's folder; the width is kept.
    EXPECT_EQ(html, "<p>Ann</p><img src=\"" + FileUrl(picture) + "\" width=\"100\">");
    EXPECT_TRUE(FileExists(picture));
    WriteFile(page, html); // as its export does
    // The page now names the copy itself, and importing it must leave that address unchanged.
    EXPECT_EQ(import(), html);
    Click(form, "OkBut");
  });
  EXPECT_EQ(form.ShowModal(), Modal::Ok);
}

} // namespace
