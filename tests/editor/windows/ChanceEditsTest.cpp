// Templates after many edits by chance, as their readers see them: on a telephone and on a computer, with pictures and
// without. A few are tried here, all of them by hand, for as long as one likes:
//   CHANCE_TEMPLATES=all CHANCE_EDITS=300 CHANCE_SEED=7 ctest -R chance_edits
#include "EditorFixture.h"
#include "base/Files.h"
#include "editor/windows/EditorPaste.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Strings.h"
#include "support/TemporaryFolder.h"
#include "support/TestFolders.h"
#include <QJsonObject>
#include <QMimeData>
#include <QWebEngineSettings>
#include <QWebEngineView>

namespace {

int Setting(const char *name, int usual) {
  const char *value = std::getenv(name);
  return value ? std::atoi(value) : usual;
}

std::vector<std::string> Templates() {
  const char *chosen = std::getenv("CHANCE_TEMPLATES");
  // A template is taken if the part of its file name between "de_" and the last dot occurs in this
  // text, so "de_Digest.html" gives "Digest" and is found.
  const std::string names = chosen ? chosen : "Letter,News from the shop,Digest";
  std::vector<std::string> pages;
  for (const char *base : {"Templates/", "OnlineTemplates/"})
    for (const std::string &page : GetFiles(AssetsFolder() + base, "de_*.html", true))
      if (names == "all" ||
          names.find(page.substr(page.rfind("de_") + 3, page.rfind('.') - page.rfind("de_") - 3)) != names.npos)
        pages.push_back(page);
  return pages;
}

/// The message in a reader's program.
class TReader {
public:
  TReader() {
    view_.settings()->setAttribute(QWebEngineSettings::ShowScrollBars, false);
    view_.settings()->setFontFamily(QWebEngineSettings::SansSerifFont, "Arial");
    view_.show();
  }
  /// What is wrong with it, a line each.
  std::string Faults(const std::string &html, const std::string &page) {
    std::string faults;
    for (const bool pictures : {true, false}) {
      // This is set before Load because it governs what the page fetches while it loads.
      view_.settings()->setAttribute(QWebEngineSettings::AutoLoadImages, pictures);
      Load(html, page);
      for (const int width : {360, 700}) {
        Resize(width);
        const std::string found = Eval(looks_).toString().toStdString();
        if (!found.empty())
          faults += "at " + std::to_string(width) + (pictures ? "" : " without pictures") + ": " + found + "\n";
      }
    }
    return faults;
  }
  void Load(const std::string &html, const std::string &page) {
    bool isThere = false;
    // The connection refers to a local variable, so it is cut before the method returns.
    const auto loaded = QObject::connect(&view_, &QWebEngineView::loadFinished, [&] { isThere = true; });
    view_.setHtml(QString::fromStdString(html), QUrl::fromLocalFile(QString::fromStdString(page)));
    EXPECT_TRUE(WaitUntil([&] { return isThere; }));
    QObject::disconnect(loaded);
  }
  void Resize(int width) {
    view_.resize(width, 900);
    // The page hears of a new size later than the widget does, so measuring waits until its own
    // width has changed.
    EXPECT_TRUE(WaitUntil([&] { return Eval("innerWidth").toInt() == width; }));
  }
  QVariant Eval(const QString &script) {
    QVariant value;
    bool answered = false;
    view_.page()->runJavaScript(script, [&](const QVariant &answer) { value = answer, answered = true; });
    EXPECT_TRUE(WaitUntil([&] { return answered; }));
    return value;
  }

private:
  QWebEngineView view_;
  const QString looks_ = QString::fromStdString(ReadFile(TestData("looks.js")));
};

class ChanceEdits : public TEditorTest, public testing::WithParamInterface<std::string> {
protected:
  /// What a script can't do as a person does it.
  void Do(const QJsonObject &step) {
    // One step may hold keys, letters and a paste, done in this order. An unknown key name throws
    // at keys.at, and letters beyond ASCII are left out.
    static const std::map<QString, Qt::Key> keys{
        {"Return", Qt::Key_Return}, {"Tab", Qt::Key_Tab}, {"Backspace", Qt::Key_Backspace}, {"Delete", Qt::Key_Delete}};
    if (step.contains("press"))
      for (int i = 0; i < step["times"].toInt(1); ++i)
        QTest::keyClick(editor.focusProxy(), keys.at(step["press"].toString()));
    for (const QChar c : step["type"].toString())
      if (c.unicode() < 128) QTest::keyClick(editor.focusProxy(), c.toLatin1());
    Press(Qt::Key_Shift); // came behind them
    if (!step.contains("paste")) return;
    QMimeData data;
    data.setHtml(step["paste"].toString());
    PasteInto(editor, data, TIncludedPictures(disk.Path()), false);
  }
  TTemporaryFolder disk;
};

TEST_P(ChanceEdits, StayReadableAndCanBeTakenBack) {
  const std::string &page = GetParam();
  // As in a campaign pictures are named by where they are.
  const std::string folder = page.substr(0, page.rfind('/') + 1),
                    source = Replace(ReadFile(page), "src=\"Files/",
                                     "src=\"file://" + Replace(folder, " ", "%20") + "Files/");
  editor.Folders = {folder};
  editor.SourceOptions.IndentSource = false;
  Show(source);
  // The last 0 is the answer of the script, in place of the function that chance returns.
  Eval(QString::fromStdString(ReadFile(TestData("chance.js"))) +
       QString("var next = chance(%1); 0").arg(Setting("CHANCE_SEED", 1)));
  TReader reader;
  // A template that had faults before the first edit would lay them on the edits.
  ASSERT_EQ(reader.Faults(source, page), "");
  constexpr int Between = 10; // edits
  std::string done;
  for (int i = 1; i <= Setting("CHANCE_EDITS", 40) && !HasFailure(); ++i) {
    const QByteArray step = Eval("next()").toByteArray();
    done += step.toStdString() + "\n";
    Do(QJsonDocument::fromJson(step).object());
    // Looking loads the page twice and measures it at two widths, so it is done after each tenth
    // edit: 40 edits give four looks. The list of steps is emptied then, so a failure names ten at
    // most.
    if (i % Between != 0) continue;
    const std::string now = Edited();
    EXPECT_EQ(reader.Faults(now, page), "") << "after " << i << " edits, the last of which were\n" << done;
    done.clear();
  }
  Eval("while (editor.undo());");
  EXPECT_EQ(Edited(), source);
}

/// However long the others are, and however many.
TEST(TableInATemplate, ShortWordsStayWholeOnTelephones) {
  // Ninety letters without a blank make a word wider than the telephone, which has to break so
  // that the short words beside it needn't.
  std::string days, address(90, 'x');
  for (const char *day : {"Montag", "Dienstag", "Mittwoch", "Donnerstag", "Freitag"})
    days += "<th>" + std::string(day) + "</th>";
  const std::string tables =
      "<table border=1 width='75%'><tr><td>10:30</td>" + days +
      "</tr></table><table border=1><tr><td>10:30</td><td>https://example.com/" + address +
      "</td><td>All of them go together, with whoever still has some time left</td></tr></table>"
      "<table id=pasted border=1 width=99 style='width: 100%; max-width: 99px'><tr><td>Nebensaison</td><td>Hauptsaison"
      "</td></tr></table>";
  TReader reader;
  for (const std::string &page : Templates()) {
    std::string html = ReadFile(page);
    const size_t section = html.find("<td class=\"side\"");
    ASSERT_NE(section, html.npos);
    reader.Load(html.insert(html.find('>', section) + 1, tables), page);
    reader.Resize(360);
    EXPECT_LE(reader.Eval("document.documentElement.scrollWidth").toInt(), 360) << page;
    // A cell whose text has one rectangle stands on one line. Tables with a role belong to the
    // template and are left out.
    const QVariant whole =
        reader.Eval(R"([...document.querySelectorAll('table:not([role]) :is(td, th)')].filter(cell => {
      const range = document.createRange();
      range.selectNodeContents(cell);
      return range.getClientRects().length === 1;
    }).length)");
    // The first table gives six such cells, a time and five days. The second gives its time alone,
    // as address and sentence wrap, and the third gives two: 6 + 1 + 2 = 9.
    EXPECT_EQ(whole.toInt(), 9) << page;
    EXPECT_TRUE(reader.Eval("pasted.scrollWidth <= pasted.clientWidth").toBool()) << page << " cuts it";
  }
}

INSTANTIATE_TEST_SUITE_P(All, ChanceEdits, testing::ValuesIn(Templates()), [](const auto &info) {
  std::string name = info.param.substr(info.param.rfind('/') + 1);
  // The test library takes letters, digits and underscores in names, so other signs are replaced.
  for (char &c : name)
    if (!isalnum(c)) c = '_';
  return name;
});

} // namespace
