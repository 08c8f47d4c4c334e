/*
 * Works on the message page as a person would and checks the HTML, the list of links, the status
 * bar and the attachments that result. The link tests show a fragment, queue what is to be typed
 * into the form and answered to questions, and only then run the command, because the form is
 * handled while the command runs. The editor answers later than it is asked, so a test waits for
 * its state before the next step relies on it.
 */
#include "CompositionFixture.h"
#include "composition/Hyperlink.h"
#include "ui/grids/CustomGrille.h"
#include <QComboBox>
#include <QDragEnterEvent>
#include <QMimeData>
#include <QUrl>
#include <gmock/gmock.h>

namespace {

TEST_F(Composition, APersonAddsAnUnsubscribeLinkChangesAndRemovesIt) {
  // What is typed is the beginning of an address that is there already: it must not be completed by itself.
  Show("<p>Hello</p><p><a href=\"http://www.example.com/bye?a=1&amp;b=2&amp;c=3\">x</a></p>");
  // Nothing is selected, so the words of the link come from this answer. Its < and & have to
  // arrive escaped in the source.
  ask.AnswerText("<b>No more & bye");
  person.Then([&](QWidget &form) {
    TypeInto(form, "EditUrl", "file:///home/me/a.pdf");
    Press(form, Qt::Key_Return);
    EXPECT_TRUE(form.isVisible()); // refused
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("on your computer"));
    TypeInto(form, "EditUrl", "http://");
    Click(form, "cbUSB");
    Press(form, Qt::Key_Return);
    EXPECT_TRUE(form.isVisible());
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("address of your unsubscribe page"));
    TypeInto(form, "EditUrl", "http://www.example.com/bye?a=1&b=2");
    Press(form, Qt::Key_Return);
  });
  Run("TBXLink");
  const std::string address = "http://www.example.com/bye?a=1&b=2";
  EXPECT_THAT(Content().GetSource(), testing::HasSubstr("<a href=\"http://www.example.com/bye?a=1&amp;b=2\">"
                                                        "&lt;b&gt;No more &amp; bye</a>"));
  ASSERT_TRUE(Content().Links.IsLinkForUSB());
  EXPECT_EQ(Content().Links.IsLinkForUSB()->Url, address);

  person.Then([&](QWidget &form) {
    EXPECT_EQ(form.findChild<QComboBox *>("EditUrl")->currentText().toStdString(), address);
    // An address with an @ and no scheme gets mailto: in front. The link must also keep its role
    // as the unsubscribe link when its address changes.
    TypeInto(form, "EditUrl", "me@example.com");
    Press(form, Qt::Key_Return);
  });
  Run("Propritsdulien1");
  EXPECT_THAT(Content().GetSource(), testing::HasSubstr("<a href=\"mailto:me@example.com\">"));
  ASSERT_TRUE(Content().Links.IsLinkForUSB());
  EXPECT_EQ(Content().Links.IsLinkForUSB()->Url, "mailto:me@example.com");

  // The state of the editor follows later than the source. Without this wait the next form could
  // still open with the old address.
  ASSERT_TRUE(WaitUntil([&] {
    const TEditorElement *link = Editor().State().Around("a");
    return link && (*link)["href"] == "mailto:me@example.com";
  }));
  person.Then([](QWidget &form) {
    TypeInto(form, "EditUrl", "http://");
    Press(form, Qt::Key_Return);
  });
  Run("Propritsdulien1");
  page->Commit();
  EXPECT_THAT(Content().GetSource(), testing::Not(testing::HasSubstr("mailto:")));
  EXPECT_FALSE(Content().Links.IsLinkForUSB());
}

TEST_F(Composition, TheStatusBarNamesTheLinkAsItIsNow) {
  QString status, icon;
  QObject::connect(page.get(), &TMainPage::MarkedStatusChanged, [&](const QString &text, const QString &mark) {
    status = text;
    icon = mark;
  });
  Show("<p><a href=\"http://www.example.com/open-day\">Hello</a></p>");
  Editor().Find("Hello", true, false, [](bool) {});
  ASSERT_TRUE(WaitUntil([&] { return Editor().State().Around("a") != nullptr; }));
  // The mouse enters the link only once. The second text in the status bar must therefore come
  // from the change of the link, not from another movement.
  Editor().Ask("document.querySelector('a').dispatchEvent(new MouseEvent('mouseover', {bubbles: true}))",
               [](const QVariant &) {});
  EXPECT_TRUE(WaitUntil([&] { return status == "http://www.example.com/open-day"; }));
  person.Then([&](QWidget &form) {
    TypeInto(form, "EditUrl", "http://garten.example/w");
    Press(form, Qt::Key_Return);
  });
  Run("TBXLink");
  EXPECT_TRUE(WaitUntil([&] { return status == "http://garten.example/w" && icon == "cursor-click"; }))
      << status.toStdString() << icon.toStdString();
  // This deletes the whole text and the link with it, so the status has to become empty although
  // the mouse never left the link.
  Editor().SelectAll();
  Editor().ClearSelection();
  EXPECT_TRUE(WaitUntil([&] { return status.isEmpty(); })) << status.toStdString();
}

TEST_F(Composition, ASecondUnsubscribeLinkAsks) {
  Show("<p>Hello <a href=\"http://e.org/bye\">Bye</a></p>");
  StoreHyperlink(Content(), {"http://e.org/bye", true, true});
  // Find selects the word it finds, but later; the command must not start before the selection is
  // reported.
  Editor().Find("Hello", true, false, [](bool) {});
  ASSERT_TRUE(WaitUntil([&] { return Editor().State().HasSelection; }));
  ask.Answer(Modal::Cancel);
  ask.Answer(Modal::Yes);
  person.Then([&](QWidget &form) {
    TypeInto(form, "EditUrl", "www.e.org/leave");
    Click(form, "cbUSB");
    Press(form, Qt::Key_Return);
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("http://e.org/bye"));
    EXPECT_TRUE(form.isVisible());
    EXPECT_EQ(Content().Links.IsLinkForUSB()->Url, "http://e.org/bye");
    Press(form, Qt::Key_Return);
  });
  Run("InsrerunLien1");
  ASSERT_TRUE(Content().Links.IsLinkForUSB());
  EXPECT_EQ(Content().Links.IsLinkForUSB()->Url, "http://www.e.org/leave");
}

TEST_F(Composition, ASelectionBecomesALink) {
  Show("<p>Hello</p>");
  Editor().SelectAll();
  ASSERT_TRUE(WaitUntil([&] { return Editor().State().HasSelection; }));
  person.Then([](QWidget &form) {
    TypeInto(form, "EditUrl", "www.e.org/");
    // One click leaves the link untracked, so the box is ticked when the form opens.
    Click(form, "cbTrackLink");
    Press(form, Qt::Key_Return);
  });
  Run("TBXLink");
  EXPECT_EQ(Content().GetSource(), "<p><a href=\"http://www.e.org/\">Hello</a></p>");
  EXPECT_FALSE(Content().Links.Find("http://www.e.org/")->Tracked);
}

TEST_F(Composition, AFileThatIsDroppedOnTheAttachmentsIsOne) {
  WriteFile(disk / "prices.pdf", "%PDF-1.4");
  page->ShowTab("tsAttachements");
  const auto view = page->findChild<TAttachmentsView *>();
  QMimeData file;
  file.setUrls({QUrl::fromLocalFile(QString::fromStdString(disk / "prices.pdf"))});
  QDragEnterEvent enter({5, 5}, Qt::CopyAction, &file, Qt::LeftButton, {});
  QDropEvent drop({5, 5}, Qt::CopyAction, &file, Qt::LeftButton, {});
  // Qt delivers a drop only to a widget that accepted the drag before, so the acceptance is
  // checked as well as the result.
  QApplication::sendEvent(view, &enter);
  EXPECT_TRUE(enter.isAccepted());
  QApplication::sendEvent(view, &drop);
  EXPECT_TRUE(WaitUntil([&] { return Attachments(Content()).size() == 1; }, 3000));
}

TEST_F(Composition, AProgramAmongTheAttachmentsDoesntLookLikeAPicture) {
  // U+202E makes the text after it run from right to left, so this name would be displayed as
  // "Invoiceexe.jpg". The grid has to show it without that character, with .exe at the end.
  WriteFile(disk / "Invoice\u202Egpj.exe", "MZ");
  EXPECT_THAT(Attach(Content(), {disk / "Invoice\u202Egpj.exe"}), testing::IsEmpty());
  const auto grid = page->findChild<TAttachmentsView *>()->findChild<TCustomGrille *>();
  EXPECT_EQ(grid->GetCellText(*grid->GetCol(0), 0), "Invoicegpj.exe");
}

} // namespace
