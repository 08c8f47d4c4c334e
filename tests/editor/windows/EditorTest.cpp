#include "editor/windows/Editor.h"
#include "EditorFixture.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "support/TestFolders.h"
#include <random>

namespace {

/// What differs between two texts, without their common beginning and end.
std::pair<std::string, std::string> Difference(const std::string &a, const std::string &b) {
  size_t first = 0, last = 0;
  while (first < a.size() && first < b.size() && a[first] == b[first]) ++first;
  while (last < a.size() - first && last < b.size() - first && a[a.size() - 1 - last] == b[b.size() - 1 - last]) ++last;
  return {a.substr(first, a.size() - first - last), b.substr(first, b.size() - first - last)};
}

/// The page that a source makes is the one that is shown.
constexpr const char *IsShown = R"((source => {
  const parse = html => new DOMParser().parseFromString(html, 'text/html').documentElement;
  return parse(source).isEqualNode(parse(editor.write()));
})(%1))";

/// Small pages with what real ones hold. TEST_PAGES names a folder with others, for trial runs.
std::string PagesFolder() {
  const char *other = std::getenv("TEST_PAGES");
  return other ? other : TestData("pages/");
}

class Pages : public TEditorTest, public testing::WithParamInterface<std::string> {
protected:
  std::string Source() const { return ReadFile(GetParam()); }
  /// The caret goes before a word of the text, chosen by a number.
  void GoToWord(unsigned number) {
    Eval(QString(R"((() => {
      const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT), all = [];
      for (let n; n = walk.nextNode();)
        if (/\w{4}/.test(n.data) && !/^(style|script|title)$/.test(n.parentNode.localName) && n.parentNode.offsetWidth) all.push(n);
      const n = all[%1 % all.length];
      getSelection().setPosition(n, n.data.search(/\w{4}/) + 2);
    })())")
             .arg(number));
  }
};

TEST_P(Pages, DifferOnlyInWhatWasTyped) {
  const std::string source = Source();
  Show(source);
  EXPECT_EQ(editor.GetSource(), source);
  GoToWord(7);
  Type("QXZ");
  EXPECT_EQ(Difference(source, editor.GetSource()), std::pair(std::string(), std::string("QXZ")));
  editor.Undo();
  EXPECT_EQ(editor.GetSource(), source);
}

/// Whatever is done to it, the source that comes back makes the page that is shown, and all can be undone.
TEST_P(Pages, FollowAnyEdits) {
  const std::string source = Source();
  editor.SourceOptions.IndentSource = editor.SourceOptions.AddNbsp = false; // neither changes what is seen
  Show(source);
  const char *seed = std::getenv("TEST_SEED");
  std::mt19937 random(seed ? unsigned(std::atoi(seed)) : unsigned(source.size()));
  const char *edits[] = {"editor.commands.SetSelText('word')",
                         "editor.commands.ToggleBold()",
                         "editor.commands.ToggleBullets()",
                         "editor.commands.IncreaseIndentation()",
                         "editor.commands.SetJustify(2)",
                         "editor.step(() => document.execCommand('insertParagraph'))",
                         "editor.commands.ClearSelection()",
                         "editor.commands.InsertTable(2, 2, ' border=\"1\"', '')",
                         "editor.commands.TableInsertRow()",
                         "editor.commands.TableDeleteColumn()",
                         "editor.commands.SetForeColor('#ff0000')",
                         "editor.commands.Undo()",
                         "editor.commands.Redo()"};
  for (int i = 0; i < 12; ++i) {
    GoToWord(random());
    const int words = int(random() % 3);
    Eval(QString("for (let i = 0; i < %1; ++i) getSelection().modify('extend', 'forward', 'word')").arg(words));
    const char *edit = edits[random() % std::size(edits)];
    Eval(edit);
    const std::string now = editor.GetSource();
    const QString literal =
        QString::fromUtf8(QJsonDocument(QJsonArray{QString::fromStdString(TSourceMap(now).Shown())}).toJson()) + "[0]";
    EXPECT_TRUE(Eval(QString(IsShown).arg(literal)).toBool()) << i << " " << edit;
  }
  Eval("while (editor.undo());");
  EXPECT_EQ(editor.GetSource(), source);
}

INSTANTIATE_TEST_SUITE_P(All, Pages, testing::ValuesIn(GetFiles(PagesFolder(), "*.html")), [](const auto &info) {
  std::string name = ExtractFilenameNoExt(info.param);
  for (char &c : name)
    if (!isalnum(c)) c = '_';
  return name;
});

} // namespace
