/*
 * Tests the browser widget with pages of the program, with content written by people and with web
 * sites. Answers of a page come later through callbacks, so the tests wait in an event loop: Loads
 * until the page has ended well, Read until a script has answered. MakeExternal builds the object
 * whose methods pages call, and these methods leave traces in the fixture or in fields of the
 * page. TSite stands for a web server and counts what reaches it. Language, look and the folder of
 * test pages are set up once for the whole suite, before the first browser exists.
 */
#include "base/Errors.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "support/TestFolders.h"
#include "support/WaitUntil.h"
#include "ui/BoxAsk.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/TradForm.h"
#include "ui/web/IE4WebBrowser.h"
#include <QDir>
#include <QDragEnterEvent>
#include <QFile>
#include <QMimeData>
#include <QPushButton>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTest>
#include <QTimer>
#include <QWebEngineScript>
#include <gmock/gmock.h>

namespace {

/// The value of a script in the page; waits as only a test may.
TPageValue Read(TIE4WebBrowser &browser, const std::string &script) {
  TPageValue value;
  // RunScript returns before the page has answered. The flag is kept apart from the value because
  // an empty value is an answer too.
  bool answered = false;
  browser.RunScript(script, [&](const TPageValue &result) { value = result, answered = true; });
  EXPECT_TRUE(WaitUntil([&] { return answered; })) << script;
  return value;
}

// The order matters: HasFailed is asked only once the browser is no longer busy. A page that is
// still loading when the wait runs out gives false as well.
bool Loads(TIE4WebBrowser &browser) {
  return WaitUntil([&] { return !browser.Busy(); }) && !browser.HasFailed();
}

/// A web site on this machine that counts what is asked of it.
class TSite : public QTcpServer {
public:
  // No port is given, so the system picks a free one and Address() reads it back. Several sites
  // can thus live beside each other.
  explicit TSite(const std::string &html) {
    EXPECT_TRUE(listen(QHostAddress::LocalHost));
    connect(this, &QTcpServer::newConnection, [this, html] {
      const auto peer = nextPendingConnection();
      connect(peer, &QTcpSocket::readyRead, [this, peer, html] {
        // Counts arrivals of data without looking into them. Zero therefore means that no peer has
        // sent anything at all.
        ++Requests;
        peer->readAll();
        peer->write("HTTP/1.0 200 OK\r\nContent-Type: text/html\r\n\r\n" + QByteArray::fromStdString(html));
        // The answer gives no length, so in HTTP/1.0 the end of the connection marks the end of
        // the page. Qt writes out what is pending before it closes.
        peer->disconnectFromHost();
      });
    });
  }
  std::string Address() const { return "http://127.0.0.1:" + std::to_string(serverPort()) + "/"; }
  int Requests = 0;
};

class TBrowserTest : public testing::Test {
protected:
  static void SetUpTestSuite() {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    StartLook();
    PageServer()->AddFolder(TestData(""));
  }

  // Some of these functions hold the fixture's this pointer and write to its fields, so the object
  // must not be used after its test has ended.
  std::shared_ptr<TIEExternalAutoObject> MakeExternal() {
    const auto external = std::make_shared<TIEExternalAutoObject>();
    external->AddMethod("Nothing", [](TPageCall &) { return TPageValue(); });
    external->AddMethod("Add", [](TPageCall &call) { return call[0].Number() + call[1].Number(); });
    external->AddMethod("Echo", [](TPageCall &call) { return call[0].Text(); });
    // One call gives two things back: the returned flag, and a change to the field "said" that
    // travels along with it. With "Zoë" in the field "name", "said" becomes "hello Zoë".
    external->AddMethod("IsAgreed", [](TPageCall &call) {
      call.Changes.Text("said", "hello " + call.Field("name").Text());
      return call.Field("agreed").Flag();
    });
    external->AddMethod("Stops", [](TPageCall &) -> TPageValue { throw EAbort(); });
    // An ordinary method may not open a dialog: ModalMessage then throws a logic_error. It is
    // caught here, so that the page gets an empty answer and the test can look at the flag.
    external->AddMethod("OpensDialog", [this](TPageCall &) -> TPageValue {
      try {
        ModalMessage("?", "");
      } catch (const std::logic_error &) {
        dialogRefused_ = true;
      }
      return {};
    });
    // Registered as an asking method, because it opens a dialog and has to wait for a person's
    // answer.
    external->AddAskingMethod("AskPerson",
                              [](TPageCall &call) { return ConfirmAct(TBoxAsk(), call[0].Text(), "qsYes"); });
    external->AddProperty(
        "Level", [this] { return level_; }, [this](const TPageValue &value) { level_ = value.Integer(); });
    return external;
  }

  // Read and written by pages as the property "Level". The first value is the 3 that a page reads
  // before it sets another.
  int level_ = 3;
  bool dialogRefused_ = false;
};

TEST_F(TBrowserTest, AnEmptyListOfFilesIsDraggedOverIt) {
  TIE4WebBrowser browser(PageKind::Program);
  browser.ShowHtml("<input>");
  QMimeData files;
  // The format is there but holds no address, so code that takes the first of the dragged files
  // would find none.
  files.setData("text/uri-list", "");
  QDragEnterEvent drag(QPoint(5, 5), Qt::CopyAction, &files, Qt::LeftButton, Qt::NoModifier);
  QCoreApplication::sendEvent(&browser, &drag);
  EXPECT_FALSE(drag.isAccepted());
}

TEST_F(TBrowserTest, APageOfTheProgramCallsAndGetsItsAnswersAtOnce) {
  TIE4WebBrowser browser(PageKind::Program);
  browser.SetExternal(MakeExternal());
  browser.Navigate2("calls.html");
  ASSERT_TRUE(Loads(browser));
  const auto results = Read(browser, "results").Json().toObject();
  EXPECT_TRUE(results["nothing"].isNull());
  EXPECT_EQ(results["sum"].toDouble(), 3.5);
  EXPECT_EQ(results["text"].toString(), QString::fromUtf8("Ünïcode 🎈 \"quoted\" <b>\n"));
  EXPECT_EQ(results["flag"], QJsonValue(true));
  EXPECT_EQ(results["element"].toString(), "name");
  // 3 is the starting value of level_. Nothing on this side sets it to 7, so that value can only
  // have come from the page through the property's setter.
  EXPECT_EQ(results["property"].toInt(), 3);
  EXPECT_EQ(results["changed"].toInt(), 7);
  EXPECT_NE(results["unknown"].toString(), "");
  EXPECT_NE(results["throws"].toString(), "");
  EXPECT_EQ(results["said"].toString(), QString::fromUtf8("hello Zoë")) << "changes arrive before the script goes on";
  EXPECT_EQ(Read(browser, "document.title").Text(), "Cancel") << "places are filled in the language of the program";
}

TEST_F(TBrowserTest, APageTurnsDarkWithTheProgramAlsoWhileItLoads) {
  const auto external = std::make_shared<TIEExternalAutoObject>();
  external->AddMethod("Nothing", [](TPageCall &) { // called once the page has its style sheet, before it is complete
    SetScheme(Scheme::Dark);
    return TPageValue();
  });
  TIE4WebBrowser browser(PageKind::Program);
  browser.SetExternal(external);
  // Polls the computed style until it fits, since a change of scheme need not have reached the
  // page when SetScheme returns.
  const auto turns = [&](const std::string &wanted) {
    return WaitUntil(
        [&] { return Read(browser, "getComputedStyle(document.documentElement).colorScheme").Text() == wanted; });
  };
  browser.Navigate2("calls.html");
  ASSERT_TRUE(Loads(browser));
  EXPECT_TRUE(turns("dark"));
  SetScheme(Scheme::Light);
  EXPECT_TRUE(turns("light"));
}

TEST_F(TBrowserTest, ChangesArriveAsGivenAlsoBeforeThePageIsThere) {
  TIE4WebBrowser browser(PageKind::Program);
  // One change is given before there is any address, the other after Navigate2 but before the page
  // is complete. Both must be kept until the fields exist. The quotes and the closing script tag
  // would break a script into which the text was pasted as it is.
  browser.Change(TPageChanges().Value("name", "it's \"me\" </script>"));
  browser.SetExternal(MakeExternal());
  browser.Navigate2("calls.html");
  browser.Change(
      TPageChanges().Checked("agreed", false).Enabled("ask", false).Options("list", {{"a", "A"}, {"b", "B"}}));
  ASSERT_TRUE(Loads(browser));
  EXPECT_EQ(Read(browser, "document.getElementById('name').value").Text(), "it's \"me\" </script>");
  EXPECT_FALSE(Read(browser, "document.getElementById('agreed').checked").Flag());
  EXPECT_TRUE(Read(browser, "document.getElementById('ask').disabled").Flag());
  // The two options given come first and in their order. The -1 belongs to an option of the page
  // that is not among them.
  EXPECT_EQ(Read(browser, "[...document.getElementById('list').options].map(o => o.value).join()").Text(), "a,b,-1");
}

TEST_F(TBrowserTest, WhatWasTypedIsToldBeforeItIsSaved) {
  TIE4WebBrowser browser(PageKind::Program);
  std::string told;
  const auto external = MakeExternal();
  external->AddMethod("Told", [&](TPageCall &call) {
    told = call[0].Text();
    return "";
  });
  browser.SetExternal(external);
  browser.Navigate2("calls.html");
  ASSERT_TRUE(Loads(browser));
  browser.resize(300, 200);
  browser.show();
  // Replaces the body by a single field that reports its whole text at each input. The 0 at the
  // end gives the script a plain value to answer with.
  Read(browser, "document.body.innerHTML = '<input>'; const box = document.querySelector('input'); "
                "box.oninput = () => external.Told(box.value); box.focus(); 0");
  browser.setFocus();
  std::string typed;
  for (const char letter : std::string("abcdefghijklmnopqrst")) {
    // The web engine takes keys in a child widget, the focus proxy, so they are sent there and not
    // to the browser itself.
    QTest::keyClick(browser.focusProxy(), letter);
    browser.AwaitKeys();
    // The expected text grows within the comparison: "a", then "ab", up to all 20 letters. After
    // AwaitKeys the page must already have told the latest one, with no further waiting.
    ASSERT_EQ(told, typed += letter);
  }
}

TEST_F(TBrowserTest, AStoredFunctionIsCalledOrItsFailureTold) {
  TIE4WebBrowser browser(PageKind::Program);
  browser.SetExternal(MakeExternal());
  browser.Navigate2("calls.html");
  std::string answer;
  int done = -1;
  // Both calls are made without waiting for the page, so they have to be held until its functions
  // exist. Only the second answer is waited for; the first must have come by then, which also
  // checks the order.
  browser.CallEvent("UpdateControlsState", {"a", 2}, [&](bool, const TPageValue &result) { answer = result.Text(); });
  // The three values keep the cases apart: -1 is no answer yet, 0 is told that there is no such
  // function, 1 is called.
  browser.CallEvent("NeverStored", {}, [&](bool called, const TPageValue &) { done = called; });
  ASSERT_TRUE(WaitUntil([&] { return done >= 0; }));
  EXPECT_EQ(answer, "a+2");
  EXPECT_EQ(done, 0);
}

TEST_F(TBrowserTest, OnlyTheCallingPageWaitsForAPerson) {
  TIE4WebBrowser browser(PageKind::Program), other(PageKind::Program);
  for (auto page : {&browser, &other}) {
    page->SetExternal(MakeExternal());
    page->resize(500, 400);
    page->show();
    page->Navigate2("calls.html");
    ASSERT_TRUE(Loads(*page));
  }
  bool otherAlive = false, asked = false;
  QTimer answer;
  QObject::connect(&answer, &QTimer::timeout, [&] {
    const auto box = qobject_cast<TTradForm *>(QApplication::activeModalWidget());
    // The timer goes on firing while the dialog is open. The flag makes one round of it, or each
    // tick would run the script and click again.
    if (!box || asked) return;
    asked = true;
    // The dialog is answered only from within the other page's answer. If that page were held up
    // too, nobody would press the button and the wait below would run out.
    other.RunScript("1 + 1", [&, box](const TPageValue &two) {
      otherAlive = two.Integer() == 2;
      QTest::mouseClick(box->findChild<QPushButton *>("YesBut"), Qt::LeftButton);
    });
  });
  answer.start(10);
  // The click is put off by a zero timeout, so the script itself is over before the page begins to
  // wait for the person.
  browser.RunScript("setTimeout(() => document.getElementById('ask').click(), 0)");
  ASSERT_TRUE(WaitUntil([&] { return asked && !QApplication::activeModalWidget(); }));
  EXPECT_TRUE(otherAlive);
  EXPECT_TRUE(Read(browser, "results.answer").Flag());
}

TEST_F(TBrowserTest, ADialogInsideAnOrdinaryCallIsRefused) {
  TIE4WebBrowser browser(PageKind::Program);
  browser.SetExternal(MakeExternal());
  browser.Navigate2("calls.html");
  ASSERT_TRUE(Loads(browser));
  // The call returns to the page although the dialog was refused, so Read gets its answer and no
  // modal window is left to hold up the next test.
  Read(browser, "external.OpensDialog()");
  EXPECT_TRUE(dialogRefused_);
  EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
}

TEST_F(TBrowserTest, AWebSiteGetsNeitherScriptObjectNorPagesNorCalls) {
  TSite site("<img src='app://tovarelle/call?x&%7B%7D'><script>"
             "let found = typeof window.__program + (external && external.Echo ? 'has' : 'none');"
             "const r = new XMLHttpRequest(); try { r.open('GET', 'app://tovarelle/look.css', false); r.send();"
             " found += r.responseText.length } catch (e) { found += 'blocked' }</script>");
  TIE4WebBrowser browser(PageKind::Web);
  // The object is set on purpose, to show that a web page doesn't see it even then.
  browser.SetExternal(MakeExternal());
  browser.Navigate2(site.Address());
  ASSERT_TRUE(Loads(browser));
  // Three findings joined: "undefined" is the type of the program's own script object, "none"
  // means that external has no Echo, and "blocked" that the request for the program's style sheet
  // threw an error.
  EXPECT_EQ(Read(browser, "found").Text(), "undefinednoneblocked");
}

TEST_F(TBrowserTest, APersonsHtmlRunsNothingAndShowsOnlyTheFilesItIsGiven) {
  TSite tracker("");
  const std::string home = qEnvironmentVariable("HOME").toStdString() + "/";
  for (const auto folder : {"campaign", "private"}) {
    QDir().mkpath(QString::fromStdString(home + folder));
    // The pictures are 3 pixels wide, so a natural width of 3 tells that one was loaded and 0 that
    // it wasn't.
    QPixmap pixel(3, 3);
    pixel.fill(Qt::red);
    ASSERT_TRUE(pixel.save(QString::fromStdString(home + folder + "/a.png")));
  }
  const auto html = "<body style='margin:0'><img src='" + tracker.Address() + "open.gif'>" +
                    "<img id=own src='file://" + home + "campaign/a.png'><img id=other src='file://" + home +
                    "private/a.png'><img id=beside src='pictures/b.png'><script>document.body.id = 'ran'</script>";
  QFile picture(QString::fromStdString(home + "campaign/a.png"));
  ASSERT_TRUE(picture.open(QIODevice::ReadOnly));
  const auto bytes = picture.readAll().toStdString();

  TIE4WebBrowser browser(PageKind::Content);
  std::vector<std::string> asked;
  // Only "campaign/" is given as a folder, so the picture in "private/" beside it must stay out.
  // The relative address goes to this function instead, which gets it as it is written in the
  // page.
  browser.ShowHtml(html, {home + "campaign/"}, [&](const std::string &path) -> std::optional<TContentFile> {
    asked.push_back(path);
    return TContentFile{"image/png", bytes};
  });
  ASSERT_TRUE(Loads(browser));
  const auto width = [&](const std::string &id) {
    TPageValue value;
    bool answered = false;
    // Runs in the application's script world, which is separate from that of the page's own
    // scripts, and so measures the pictures even where those may not run.
    browser.page()->runJavaScript(QString::fromStdString("document.getElementById('" + id + "').naturalWidth"),
                                  QWebEngineScript::ApplicationWorld, [&](const QVariant &result) {
                                    value = QJsonValue::fromVariant(result), answered = true;
                                  });
    EXPECT_TRUE(WaitUntil([&] { return answered; }));
    return value.Integer();
  };
  EXPECT_EQ(width("own"), 3);
  EXPECT_EQ(width("other"), 0);
  EXPECT_EQ(width("beside"), 3);
  EXPECT_THAT(asked, testing::Contains("pictures/b.png"));
  EXPECT_EQ(tracker.Requests, 0);
}

/// Some fonts make a times sign of the letter between digits.
TEST_F(TBrowserTest, LettersArePaintedAsTheyAreWritten) {
  TIE4WebBrowser content(PageKind::Content);
  content.ShowHtml("<p style='font-family: Inter'><b>10x15</b> <b style='font-feature-settings: \"calt\" 0'>10x15</b>");
  ASSERT_TRUE(Loads(content));
  // The second text has contextual alternates turned off. Equal widths mean that the first one was
  // not changed by them either.
  EXPECT_TRUE(Read(content, "(([one, other]) => one.getBoundingClientRect().width === "
                            "other.getBoundingClientRect().width)(document.querySelectorAll('b'))")
                  .Flag());
}

TEST_F(TBrowserTest, APageThatMayNotGoElsewhereStays) {
  TIE4WebBrowser program(PageKind::Program), content(PageKind::Content);
  program.OnBeforeNavigate2([](const std::string &address) { return address.find("DLL?") == std::string::npos; });
  program.Navigate2("calls.html");
  content.ShowHtml("<title>Mine</title>");
  ASSERT_TRUE(Loads(program) && Loads(content));
  const std::string before = Read(program, "document.title").Text();
  for (const auto browser : {&program, &content}) {
    // The braces keep the constant local to this script, so that running it again in the same page
    // wouldn't declare it twice.
    browser->RunScript(
        "{ const a = document.createElement('a'); a.href = 'DLL?people'; document.body.append(a); a.click(); }");
    // The condition is never true, so this always waits the full 300 ms and gives a navigation
    // time to begin before its absence is checked.
    WaitUntil([] { return false; }, 300);
    EXPECT_FALSE(browser->Busy() || browser->HasFailed());
  }
  EXPECT_EQ(Read(program, "document.title").Text(), before);
  EXPECT_EQ(Read(content, "document.title").Text(), "Mine");
}

TEST_F(TBrowserTest, EscapeLeavesADialogFromItsPage) {
  QDialog dialog;
  // The dialog is the parent but is declared first, so the browser is destroyed before it. The
  // other way round, the dialog would delete a child that lives on the stack.
  TIE4WebBrowser browser(PageKind::Content, &dialog);
  browser.ShowHtml("<input autofocus>", {});
  dialog.show();
  ASSERT_TRUE(Loads(browser));
  // An ordinary key comes first, to show that it is Escape and not just any key that closes the
  // dialog.
  QTest::keyClick(browser.focusProxy(), Qt::Key_A);
  EXPECT_TRUE(dialog.isVisible());
  QTest::keyClick(browser.focusProxy(), Qt::Key_Escape);
  EXPECT_TRUE(WaitUntil([&] { return !dialog.isVisible(); }));
}

TEST_F(TBrowserTest, APictureShowsThePageToItsEnd) {
  TIE4WebBrowser browser(PageKind::Content);
  browser.resize(640, 800);
  browser.ShowHtml("<body bgcolor=#f2f5ee style='margin: 0'><div style='height: 2400px; background: blue'></div>"
                   "<div style='height: 100px; background: red'></div></body>");
  QImage picture;
  browser.WhenReady([&](bool) { browser.TakePicture(640, [&](const QImage &taken) { picture = taken; }); });
  ASSERT_TRUE(WaitUntil([&] { return !picture.isNull(); }));
  // 2400 and 100 pixels make 2500, far more than the 800 of the widget. The samples lie at 2000,
  // in the blue part below the visible area, and at 2450, in the red end.
  EXPECT_EQ(picture.height(), 2500);
  EXPECT_EQ(picture.pixelColor(300, 2000), QColor(Qt::blue));
  EXPECT_EQ(picture.pixelColor(300, picture.height() - 50), QColor(Qt::red));
}

TEST_F(TBrowserTest, APageThatCannotBeLoadedCountsAsEnded) {
  TIE4WebBrowser missing(PageKind::Program), silent(PageKind::Web);
  missing.Navigate2("../../etc/passwd");
  // It accepts connections but never writes, so only the timeout of 300 ms can end the loading.
  QTcpServer neverAnswers;
  ASSERT_TRUE(neverAnswers.listen(QHostAddress::LocalHost));
  silent.SetTimeout(300);
  silent.Navigate2("http://127.0.0.1:" + std::to_string(neverAnswers.serverPort()));
  int told = 0;
  // Asked for after the navigation has begun, and still told. A failure adds 1 and a success 100,
  // so 2 can only mean that both have failed, while 101 would show one of each.
  for (auto page : {&missing, &silent}) page->WhenReady([&](bool loaded) { told += loaded ? 100 : 1; });
  EXPECT_TRUE(WaitUntil([&] { return told == 2; })) << told;
  // The browser was never shown, so isVisible would be false in any case. This asks whether the
  // notice would be seen if the browser were.
  EXPECT_TRUE(silent.findChild<QWidget *>("LoadFailure")->isVisibleTo(&silent));
}

} // namespace
