// How long a key takes in the editor with and without checked words, and how long until a whole window is underlined.
#include "contents/OpenWorkspace.h"
#include "editor/windows/Editor.h"
#include "spelling/windows/SpelledPage.h"
#include "support/WaitUntil.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QTest>
#include <algorithm>
#include <cstdio>

namespace {

QVariant Eval(Editor &editor, const QString &script) {
  std::optional<QVariant> value;
  editor.Ask(script, [&](const QVariant &answer) { value = answer; });
  WaitUntil([&] { return value.has_value(); });
  return value.value_or(QVariant());
}

/// Every fourth word is wrong.
std::string PageOf(size_t bytes) {
  std::string html = "<p id=here>here</p>";
  for (int i = 0; html.size() < bytes; ++i)
    html += "<table width=600><tr><td><p>Some <b>words</b> of qwertx, a <a href=\"https://example.org/\">lnik</a> and "
            "more</p></td></tr></table>\n";
  return html;
}

/// From the key to the page laid out with its letter: median and the slowest of twenty.
std::pair<double, double> TypingTime(Editor &editor) {
  editor.focusProxy()->setFocus();
  Eval(editor, "getSelection().setPosition(document.getElementById('here').firstChild, 2)");
  std::vector<double> times;
  for (int i = 0; i < 100; ++i) {
    const QString length = "document.body.offsetHeight && document.getElementById('here').textContent.length";
    const int before = Eval(editor, length).toInt();
    QElapsedTimer time;
    time.start();
    QTest::keyClick(editor.focusProxy(), i % 6 ? Qt::Key_A : Qt::Key_Space);
    while (Eval(editor, length).toInt() == before) {
    }
    times.push_back(double(time.nsecsElapsed()) / 1e6);
    QTest::qWait(i % 10 ? 20 : 700); // a pause now and then, in which words are checked
  }
  std::ranges::sort(times);
  return {times[50], times[95]};
}

} // namespace

int main(int argc, char **argv) {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  QApplication application(argc, argv);
  TOpenWorkspace open;
  for (const size_t size : {100'000, 1'000'000})
    for (const bool isChecked : {false, true, false, true}) {
      Editor editor;
      if (isChecked) new TSpelledPage(open.workspace->Spelling, editor);
      editor.resize(900, 700);
      editor.show();
      editor.SetSource(PageOf(size));
      WaitUntil([&] { return !editor.Busy(); });
      QElapsedTimer time;
      time.start();
      if (isChecked) WaitUntil([&] { return Eval(editor, "CSS.highlights.get('spelling').size").toInt() > 0; });
      const qint64 underlined = time.elapsed();
      const double take = isChecked
                              ? Eval(editor, "(() => { const from = performance.now(); editor.spelling.again(true); "
                                             "editor.spelling.take(); return performance.now() - from; })()")
                                    .toDouble()
                              : 0;
      const auto [median, slow] = TypingTime(editor);
      std::printf(
          "%4zu KB, %s: a key %.1f ms, one of twenty %.1f ms; underlined after %lld ms, looking for words %.1f ms\n",
          size / 1000, isChecked ? "checked" : "bare   ", median, slow, underlined, take);
      std::fflush(stdout);
    }
}
