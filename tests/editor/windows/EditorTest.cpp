#include "editor/windows/Editor.h"
#include "EditorFixture.h"
#include "base/Files.h"
#include <filesystem>
#include <iostream>

namespace {

TEST_F(TEditorTest, KeepsASourceThatNobodyEdited) {
  const std::string source = "<HTML><Body bgColor=red><P>One&eacute;<p>two\r\n<table>{row}<tr><td>x</table>";
  Show(source);
  EXPECT_EQ(editor.GetSource(), source);
}

TEST_F(TEditorTest, Newsletters) {
  const char *folder = std::getenv("NEWSLETTERS");
  if (!folder) GTEST_SKIP();
  for (const auto &entry : std::filesystem::directory_iterator(folder)) {
    if (entry.path().extension() != ".html") continue;
    const std::string source = ReadFile(entry.path().string());
    Show(source);
    const auto word =
        Eval(R"((() => { const w = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT); const all = [];
      for (let n; n = w.nextNode();) if (/[a-z]{5}/.test(n.data) && !/^(style|script)$/.test(n.parentNode.localName)) all.push(n);
      const n = all[all.length >> 1]; getSelection().setPosition(n, n.data.search(/[a-z]{5}/)); return n.data.match(/[a-z]{5}/)[0] })())")
            .toString();
    Type("typed");
    if (!WaitUntil([&] { return editor.GetSource() != source; }, 300))
      std::cout << "  nothing typed "
                << Eval("document.hasFocus()+' '+document.activeElement.localName+' '+document.readyState+' "
                        "'+getSelection().anchorNode.parentNode.outerHTML+(()=>{try{return "
                        "JSON.stringify(editor.take(false)).slice(0,500)}catch(e){return e.stack}})()")
                       .toString()
                       .toStdString()
                << "\n";
    const std::string edited = editor.GetSource();
    size_t first = 0, last = 0;
    while (first < source.size() && source[first] == edited[first]) ++first;
    while (last < source.size() - first && source[source.size() - 1 - last] == edited[edited.size() - 1 - last]) ++last;
    std::cout << entry.path().filename() << " " << source.size() << " " << word.toStdString() << ": "
              << edited.substr(first, edited.size() - first - last).substr(0, 100) << " | "
              << source.substr(first, source.size() - first - last).substr(0, 100) << "\n";
    Press(Qt::Key_Return);
    Type("line");
    QTest::qWait(50);
    const std::string lined = editor.GetSource();
    first = last = 0;
    while (first < source.size() && source[first] == lined[first]) ++first;
    while (last < source.size() - first && source[source.size() - 1 - last] == lined[lined.size() - 1 - last]) ++last;
    std::cout << "   enter: " << lined.substr(first, lined.size() - first - last).substr(0, 300) << " | "
              << source.substr(first, source.size() - first - last).size() << "\n";
    Press(Qt::Key_Z, Qt::ControlModifier);
    for (int i = 0; i < 5; ++i) Press(Qt::Key_Z, Qt::ControlModifier);
    QTest::qWait(50);
    EXPECT_EQ(editor.GetSource(), source);
  }
}

TEST_F(TEditorTest, TellsWhatTheCaretStandsIn) {
  Show("<p>plain <b>bold</b></p><table><tr><td align=center><font size=5>cell</font></table>");
  GoTo("bold", Behind);
  EXPECT_TRUE(WaitUntil([&] { return editor.State().Bold; }, 2000));
  Type("x");
  EXPECT_TRUE(WaitUntil([&] { return editor.State().CanUndo; }, 2000));
}

TEST_F(TEditorTest, Probe) {
  for (const char *html : {"<p>list:</p>", "<div><p>x</p><p style='color:red'>list:</p><p>y</p></div>",
                           "<table><tr><td>a<br>list: <b>b</b><br>c</table>", "<ul><li>a<li>list:<li>c</ul>",
                           "<ul><li>a<ul><li>list:<li>d</ul><li>c</ul>"})
    for (const char *run : {"editor.commands.ToggleBullets()", "editor.commands.ToggleNumbering()",
                            "editor.commands.IncreaseIndentation()", "editor.commands.DecreaseIndentation()"}) {
      Show(html);
      GoTo("list:", Behind);
      Eval(run);
      std::cout << html << run
                << Eval("document.body.innerHTML+getSelection().anchorNode.nodeName+getSelection().anchorOffset")
                       .toString()
                       .toStdString()
                << "\n   " << editor.GetSource() << "\n";
      editor.Undo();
      EXPECT_EQ(editor.GetSource(), html);
    }
}

} // namespace
