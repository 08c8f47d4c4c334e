// Each delivered template as people change it, in the message page itself: another title, text and button, a line below a
// button, a photo, a copied article, a deleted section. What each step did is printed; the mails are there for mail
// programs to show, some of which read HTML of their own:
//   build/tests/edited_templates FOLDER [LANGUAGE]
#include "base/Files.h"
#include "composition/windows/Pictures.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/MessagePage.h"
#include "exchange/MessageImport.h"
#include "sending/MessageAsSent.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "support/OffscreenProgram.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include <QClipboard>
#include <QDir>
#include <QImage>
#include <QMimeData>
#include <QPainter>
#include <QTest>
#include <iostream>

namespace {

/// The places where people change something; each expression is of the page as it is then.
constexpr const char *places = R"(
  var heard = 0;
  for (const type of ['keyup', 'click']) document.addEventListener(type, () => ++heard, true);
  var rows = () => [...document.querySelector('div[style*="max-width:600px"] > table').rows];
  var texts = e => {
    const walk = document.createTreeWalker(e, NodeFilter.SHOW_TEXT), all = [];
    while (walk.nextNode()) if (walk.currentNode.data.trim()) all.push(walk.currentNode);
    return all;
  };
  var buttons = () => [...document.links].filter(a => getComputedStyle(a).display === 'inline-block');
  var choose = (first, last) => first && last && (getSelection().setBaseAndExtent(first, 0, last, last.data.trimEnd().length), String(getSelection()));
  var chooseSection = row => {
    getSelection().selectAllChildren(row);
    return row.innerText || 'pictures';
  };
  var chooseAll = e => e && choose(texts(e)[0], texts(e).at(-1));
  var paragraphs = () => [...document.querySelectorAll('p')].filter(p => p.textContent.trim().length > 45);
  var below = e => {
    e.scrollIntoView({block: 'center'});
    const {left, bottom} = e.getBoundingClientRect();
    return [left + 5, bottom + 5];
  };
)";

// Acts on the open page as a person would: scripts choose the place, while real key and mouse
// events make the change. Each event is followed by a wait until the page has counted it, since a
// script sent right after a key could otherwise run before it. It holds references to the view and
// its editor and must not outlive them.
class THand {
public:
  // The functions of `places` become globals of the page, which later scripts call by name. They
  // have to be put into the document that is being edited, so main makes a hand after the template
  // has arrived.
  explicit THand(TDesignView &view) : view_(view), editor_(view.Editor()) { Eval(places); }

  // Turns the callback of Ask into a return value by waiting for it, so that steps can be written
  // one below the other. An expression that chooses nothing gives a value without text, which
  // Replace relies on.
  QVariant Eval(const QString &script) {
    QVariant value;
    bool answered = false;
    editor_.Ask(script, [&](const QVariant &answer) { value = answer, answered = true; });
    WaitUntil([&] { return answered; });
    return value;
  }
  // Keys go to the focus proxy, the widget inside the editor that takes the input.
  void Press(Qt::Key key) {
    QTest::keyClick(editor_.focusProxy(), key);
    Heard(1);
  }
  // Waits for as many events as there are characters: "Open on Sundays too." has 20, so the page
  // must have counted at least 20.
  void Type(const QString &text) {
    QTest::keyClicks(editor_.focusProxy(), text);
    Heard(text.size());
  }
  /// What an expression of `places` chooses, by another text; with none it goes.
  void Replace(const char *step, const QString &choice, const QString &text = "") {
    // Evaluating the choice also selects it in the page; the returned text serves the printout and
    // tells whether there was anything.
    const QString chosen = Eval(choice).toString();
    std::cout << "  " << step << ": " << chosen.simplified().left(70).toStdString() << "\n";
    // Without a selection the typing would land wherever the caret happens to be. The step has
    // been printed by now, so the empty choice can be seen.
    if (chosen.isEmpty()) return;
    if (text.isEmpty()) Press(Qt::Key_Delete);
    else Type(text);
  }
  bool ClickBelow(const QString &element) {
    // The wrapper evaluates the element once and passes over a missing one, which then gives no
    // list of two numbers. The point lies 5 pixels right of the left edge and 5 below the bottom:
    // left 40 and bottom 300 give 45, 305.
    const QVariantList at = Eval(QString("(e => e && below(e))(%1)").arg(element)).toList();
    if (at.size() != 2) return false;
    QTest::qWait(100); // until it is painted there
    QTest::mouseClick(editor_.focusProxy(), Qt::LeftButton, {}, {at[0].toInt(), at[1].toInt()});
    Heard(1);
    return true;
  }
  /// The clipboard hears of it later.
  void Copy() {
    // Plain text replaces what was there, or HTML from an earlier copy would end the wait below at
    // once.
    QApplication::clipboard()->setText("");
    view_.DoEditAction(EditItem::Copy);
    WaitUntil([] { return QApplication::clipboard()->mimeData()->hasHtml(); });
  }
  /// Photos are fitted into their place a moment later.
  void Paste() {
    view_.DoEditAction(EditItem::Paste);
    QTest::qWait(500);
  }
  ::Editor &Editor() const { return editor_; }

private:
  /// Clicks and keys reach the page by another way than scripts.
  void Heard(qsizetype count) {
    // At least, not exactly, as the page may hear more than was asked for. The counter then starts
    // at zero for the next step.
    WaitUntil([&] { return Eval("heard").toInt() >= count; }, 5000);
    Eval("heard = 0");
  }

  TDesignView &view_;
  ::Editor &editor_;
};

// Looks for the table around the last button and clicks just below it. A template without such a
// button is reported and left as it is.
void WriteBelowAButton(THand &hand) {
  const bool isThere = hand.ClickBelow("buttons().at(-1)?.closest('table')");
  std::cout << "  below the button: " << (isThere ? "written" : "there is none") << "\n";
  if (isThere) hand.Type("Open on Sundays too.");
}

/// In columns into a new row of them, as one does there; else behind the article.
void CopyArticle(THand &hand) {
  // Takes the first long paragraph after the very first whose cell has no h1, or else the first
  // one. The element before it is copied too if it holds text, as that is its title.
  const QString article =
      "(() => { const all = paragraphs(), p = all.find((p, i) => i && !p.closest('td').querySelector('h1')) || all[0], "
      "title = p.previousElementSibling, first = title && texts(title).length ? title : p; return "
      "choose(texts(first)[0], texts(p).at(-1)) })()";
  std::cout << "  copied: " << hand.Eval(article).toString().simplified().left(70).toStdString() << "\n";
  hand.Copy();
  const bool isInColumns = hand.Eval("!!getSelection().focusNode.parentElement.closest('.column')").toBool();
  // The article is still selected from copying; pasting now would replace it instead of adding a
  // second one.
  hand.Eval("getSelection().collapseToEnd()");
  if (isInColumns) {
    hand.Editor().TableInsertRow();
    // Moves the caret straight down: from the second cell of a row to the second cell of the next.
    // If there is no such cell it stays where it is.
    hand.Eval("(() => { const cell = getSelection().focusNode.parentElement.closest('td'), "
              "next = cell.parentElement.nextElementSibling?.cells[cell.cellIndex]; if (next) "
              "getSelection().setPosition(next, 0) })()");
  } else hand.Press(Qt::Key_Return);
  hand.Paste();
}

void InsertPhoto(THand &hand, const std::string &photo) {
  auto *data = new QMimeData;
  data->setUrls({QUrl::fromLocalFile(QString::fromStdString(photo))});
  // The clipboard takes ownership of the data, so it must not be deleted here.
  QApplication::clipboard()->setMimeData(data);
  // Behind the last visible character of the first long paragraph: "Hello" with two trailing
  // spaces has length 7, and the caret goes to 5.
  hand.Eval("(t => getSelection().setPosition(t, t.data.trimEnd().length))(texts(paragraphs()[0]).at(-1))");
  // A new line first, so that the photo stands below the paragraph and not within it.
  hand.Press(Qt::Key_Return);
  hand.Paste();
}

// The order matters, because each expression is evaluated on the page as the former steps left it.
// The article is copied while it still has the words of the template, before title and text are
// replaced.
void Change(THand &hand, const std::string &photo) {
  WriteBelowAButton(hand);
  CopyArticle(hand);
  InsertPhoto(hand, photo);
  hand.Replace("title", "chooseAll(document.querySelector('h1'))", "Our garden opens again on Saturday");
  // Longer than the 45 characters paragraphs() asks for, so the changed text still counts as one
  // in the last step.
  hand.Replace(
      "text", "chooseAll(paragraphs()[0])",
      "Come and see what has grown over the winter: two hundred young plants wait for you, and so does a coffee.");
  hand.Replace("button", "chooseAll(buttons()[0])", "See what is new in the garden");
  // Of the rows with text the last but one goes, if there are more than three: of five, the
  // fourth. In a shorter mail the last long paragraph goes instead.
  hand.Replace("deleted", "(all => all.length > 3 ? chooseSection(all.at(-2)) : chooseAll(paragraphs().at(-1)))"
                          "(rows().filter(row => texts(row).length))");
}

// Draws a landscape of 1600 by 1000 pixels, so no picture file is needed.
void MakePhoto(const std::string &path) {
  QImage photo(1600, 1000, QImage::Format_RGB32);
  QPainter painter(&photo);
  QLinearGradient sky(0, 0, 0, 1000);
  sky.setColorAt(0, "#3b82c4");
  sky.setColorAt(0.6, "#f4d9a8");
  // Next to the stop at 0.6 this makes a sharp horizon: the colour turns from sand to green
  // between rows 600 and 610.
  sky.setColorAt(0.61, "#3f7d3a");
  sky.setColorAt(1, "#8fbf5a");
  painter.fillRect(photo.rect(), sky);
  painter.setPen(QPen(Qt::white, 12)); // whether all of it is seen
  painter.drawRect(photo.rect().adjusted(30, 30, -30, -30));
  // The painter has to let go of the image before it is saved.
  painter.end();
  photo.save(QString::fromStdString(path));
}

} // namespace

int main(int argc, char **argv) {
  if (argc < 2) return 1;
  const TOffscreenProgram program(argc, argv);
  // The photo lies in the program's own folder, so the output folder gets just the mails.
  const std::string folder = argv[1] + std::string("/"), language = argc > 2 ? argv[2] : "us",
                    photo = program.Home / "photo.jpg";
  QDir().mkpath(argv[1]);
  MakePhoto(photo);
  TWindowWorkspace windows(program.Home.Path(), language.c_str());
  // The example also brings the recipients, the first of whom each mail is made for below.
  windows.OpenExample();
  TWorkspace &workspace = windows.workspace;
  TMessagePage page(workspace);
  ConnectPictures(page, workspace);
  page.resize(1000, 900);
  page.show();
  page.ShowTab("tsWysiwyg");
  TMessageImport import(workspace, workspace.Internet);
  for (const char *kind : {"Templates/", "OnlineTemplates/"})
    for (const std::string &file : GetFiles(AssetsFolder() + kind, language + "_*.html", true)) {
      // Cuts the folder, the language and the underscore: "us_garden.html" becomes "garden.html",
      // and its mail is written to garden.eml.
      const std::string name = file.substr(file.rfind('/') + 1 + language.size() + 1, file.size());
      std::cout << name << "\n";
      if (!import.HtmlFromTemplate(file, file.substr(0, file.rfind('/') + 1))) return 1;
      Editor &editor = page.Design().Editor();
      // Busy() asked too early could still answer for the former page, which is idle, and the wait
      // below would end before the new one has begun.
      QTest::qWait(300); // the page takes another message from the event loop
      WaitUntil([&] { return !editor.Busy(); });
      // Typed keys need the focus in the editor.
      editor.focusProxy()->setFocus();
      THand hand(page.Design());
      Change(hand, photo);
      // The mail is made from the workspace and not from the editor, so the changes have to be
      // handed over first.
      page.Commit();
      WriteFile(folder + name.substr(0, name.rfind('.')) + ".eml",
                MessageAsSent(workspace, workspace.Campaign.Recipients.Get(0)));
    }
  return 0;
}
