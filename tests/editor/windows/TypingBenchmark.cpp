// How long a key takes in the editor, beside a bare editable page of the same size, and how long a page takes to show.
#include "EditorFixture.h"
#include "base/Files.h"
#include "ui/web/BrowserPage.h"
#include "ui/web/PageServer.h"
#include <QElapsedTimer>
#include <QWebEngineScript>
#include <algorithm>
#include <cstdio>
#include <sstream>
#include <unistd.h>

namespace {

/// Like a newsletter: nested tables with styled texts.
std::string PageOf(size_t bytes) {
  // The paragraph with the id is the one that TypingTime types into, with the whole bulk of the
  // page below it.
  std::string html = "<!doctype html><html><head><title>t</title></head><body><p id=here>here</p>\n";
  // Stops at the first table that reaches the size, so the page is longer by less than one table
  // and the closing tags.
  for (int i = 0; html.size() < bytes; ++i)
    html += "<table width=\"600\" border=\"0\"><tr><td "
            "style=\"padding:12px;font-family:Arial,sans-serif\"><p>Paragraph <b>" +
            std::to_string(i) + "</b> with some words and a <a href=\"https://example.org/" + std::to_string(i) +
            "\">link</a>.</p></td><td>&nbsp;</td></tr></table>\n";
  return html + "</body></html>";
}

/// What the page's process has worked so far, in milliseconds: on a busy machine it tells more than the clock.
double ProcessorTime(const QWebEnginePage &page) {
  std::istringstream stat(ReadFile("/proc/" + std::to_string(page.renderProcessPid()) + "/stat"));
  std::string word;
  double ticks = 0;
  // Words 14 and 15 are the time spent in user mode and in the kernel, counted in clock ticks.
  for (int i = 1; i <= 15 && stat >> word; ++i)
    if (i >= 14) ticks += std::stod(word);
  // With 100 ticks a second, 250 ticks make 2500 ms.
  return ticks * 1000 / double(sysconf(_SC_CLK_TCK));
}

// Turns the asynchronous answer of the page into a plain return value. The callback writes to
// locals of this function, hence the wait before returning.
QVariant Eval(QWebEnginePage &page, const QString &script) {
  QVariant value;
  bool answered = false;
  page.runJavaScript(script, QWebEngineScript::ApplicationWorld,
                     [&](const QVariant &v) { value = v, answered = true; });
  WaitUntil([&] { return answered; });
  return value;
}

/// From the key to the page laid out with its letter, in milliseconds: the median of many.
double TypingTime(QWebEngineView &view) {
  // The web view hands its focus to an inner widget, and that one has to get the keys.
  view.focusProxy()->setFocus();
  // Puts the caret into the text node, after the second letter of "here".
  Eval(*view.page(), "getSelection().setPosition(document.getElementById('here').firstChild, 2)");
  std::vector<double> times;
  for (int i = 0; i < 60; ++i) {
    // Read before the clock starts, so that this round trip is not counted.
    const int length = Eval(*view.page(), "document.getElementById('here').textContent.length").toInt();
    QElapsedTimer time;
    time.start();
    QTest::keyClick(view.focusProxy(), Qt::Key_A);
    // Asking for offsetHeight forces the layout, so the loop ends with the page laid out and not
    // just changed. The time includes the round trips of the script, for the bare page as for the
    // editor.
    while (Eval(*view.page(), "document.body.offsetHeight && document.getElementById('here').textContent.length")
               .toInt() == length) {
    }
    times.push_back(double(time.nsecsElapsed()) / 1e6);
    QTest::qWait(20);
  }
  // Only the element at 30 gets its sorted place, which is all a median needs; of 60 values it is
  // the upper of the two middle ones.
  std::nth_element(times.begin(), times.begin() + 30, times.end());
  return times[30];
}

} // namespace

int main(int argc, char **argv) {
  // Has to be set before the application is built, which is when the platform is chosen.
  qputenv("QT_QPA_PLATFORM", "offscreen");
  QApplication application(argc, argv);
  for (const size_t size : {200'000, 1'000'000, 2'000'000}) {
    const std::string html = PageOf(size);
    QWebEngineView bare;
    TBrowserPage page(PageKind::Content, nullptr);
    bare.setPage(&page);
    bare.resize(900, 700);
    bare.show();
    QObject owner;
    bool loaded = false;
    // Connected before the loading starts, so the signal cannot be missed.
    QObject::connect(&page, &QWebEnginePage::loadFinished, [&] { loaded = true; });
    QElapsedTimer time;
    time.start();
    page.load(ContentServer()->Add(&owner, [&](const std::string &) {
      return TContentFile{"text/html; charset=utf-8", html};
    }));
    WaitUntil([&] { return loaded; });
    // Makes the whole document editable and forces its layout, so that the time taken next covers
    // both.
    Eval(page, "document.designMode = 'on'; document.body.offsetHeight");
    const qint64 bareShown = time.elapsed();
    const double bareKey = TypingTime(bare);
    bare.hide();

    Editor editor;
    editor.resize(900, 700);
    editor.show();
    time.start();
    editor.SetSource(html);
    WaitUntil([&] { return !editor.Busy(); });
    Eval(*editor.page(), "document.body.offsetHeight");
    const qint64 shown = time.elapsed();
    // Taken before the typing starts, so it holds the work of loading and layout but not of the
    // keys.
    const double worked = ProcessorTime(*editor.page());
    // Counted by the page from the start of its navigation; without a paint entry the result is
    // undefined and becomes 0 here.
    const double seen = Eval(*editor.page(), "performance.getEntriesByType('paint')[0]?.startTime").toDouble();
    const double key = TypingTime(editor);
    time.start();
    editor.GetSource();
    std::printf("%4zu KB: first seen after %.0f ms, whole after %lld ms (bare %lld; its process worked %.0f ms), a key "
                "%.1f ms (bare %.1f), source taken in %lld ms\n",
                size / 1000, seen, shown, bareShown, worked, key, bareKey, time.elapsed());
    // Shows a line as soon as its size is done, even when the output goes to a pipe.
    std::fflush(stdout);
  }
}
