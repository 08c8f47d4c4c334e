/*
 * Shows the pieces of the window kit, either live or as pictures. Without arguments that ask for
 * pictures, a window offers a button for each piece. With --pictures or --questions, widgets are
 * built, shown for a moment, grabbed and saved as PNG, once for each of four languages in a light
 * and a dark scheme. Language and scheme are set before a widget is made, so that it is built with
 * them. Sheets gather many pictures in one image.
 */
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "support/WaitUntil.h"
#include "ui/Look.h"
#include "ui/MsgForm.h"
#include "ui/gallery/Pieces.h"
#include "ui/web/IE4WebBrowser.h"
#include <QApplication>
#include <QDir>
#include <QFile>
#include <QPainter>
#include <QPushButton>
#include <QVBoxLayout>
#include <cstdio>
#include <cstring>
#include <map>
#include <regex>

namespace {

void Settle(const QWidget &widget) {
  // The cast gives null for any other widget, and then the first wait ends at once. The condition
  // of the second wait never holds, so it is a plain delay, longer for a browser, which may still
  // have to paint after it has loaded.
  const auto browser = qobject_cast<const TIE4WebBrowser *>(&widget);
  WaitUntil([&] { return !browser || !browser->Busy(); });
  WaitUntil([] { return false; }, browser ? 400 : 60);
}

/// All pictures of a folder on one sheet, to look over them quickly.
QImage Sheet(const std::vector<QPixmap> &pictures) {
  constexpr int Width = 1500, Gap = 14;
  int x = 0, y = 0, row = 0;
  std::vector<QPoint> places;
  for (const auto &picture : pictures) {
    // Two pictures 800 wide: the first leaves x at 814, and 814 + 800 exceeds 1500, so the second
    // begins a new row. The test for x > 0 keeps a picture that is wider than the sheet from
    // leaving an empty row above it.
    if (x > 0 && x + picture.width() > Width) y += row + Gap, x = row = 0;
    places.emplace_back(x, y);
    x += picture.width() + Gap;
    row = std::max(row, picture.height());
  }
  QImage sheet(Width, y + row, QImage::Format_RGB32);
  sheet.fill(QColor(128, 128, 140));
  QPainter painter(&sheet);
  for (size_t i = 0; i < pictures.size(); ++i) painter.drawImage(places[i], pictures[i].toImage());
  return sheet;
}

/// One folder for each language and scheme, one picture for each piece.
void TakePictures(const QString &target, const std::string &only) {
  for (const auto language : {"fr", "us", "de", "es"})
    for (const auto &[scheme, name] : {std::pair(Scheme::Light, "light"), std::pair(Scheme::Dark, "dark")}) {
      SetLanguage(language);
      LoadLanguage();
      SetScheme(scheme);
      const auto folder = target + "/" + language + "-" + name;
      QDir().mkpath(folder);
      std::vector<QPixmap> pictures;
      for (const auto &piece : GalleryPieces()) {
        // A part of the name is enough to select pieces, and an empty filter takes all.
        if (!only.empty() && piece.name.find(only) == std::string::npos) continue;
        const auto widget = piece.make();
        widget->show();
        Settle(*widget);
        pictures.push_back(widget->grab());
        pictures.back().save(folder + "/" + QString::fromStdString(piece.name) + ".png");
        // Sheet() measures in device pixels, but a painter shrinks a picture by its pixel ratio.
        // Without this line, one of 600 pixels at ratio 2 would be drawn 300 wide in a place for
        // 600.
        pictures.back().setDevicePixelRatio(1);
      }
      Sheet(pictures).save(target + "/" + language + "-" + name + ".png");
    }
}

/// A text with something in its places.
std::string Filled(const std::string &key) {
  std::string text = Loc(key);
  for (const auto &[place, by] : {std::pair("%s", "…"), {"%d", "12"}, {"%u", "12"}, {"%%", "%"}})
    text = Replace(text, place, by);
  // Of two forms in brackets, the second is kept, which suits the 12 put in above: "%d
  // %(person/people)" becomes "12 people".
  return std::regex_replace(text, std::regex(R"(%\(([^/)]*)/([^)]*)\))"), "$2");
}

/// Every question that questions.py has found, on sheets for each language and scheme.
void TakeQuestions(const QString &list, const QString &target) {
  QFile file(list);
  // A list that can't be opened ends the run quietly, before any folder is made.
  if (!file.open(QIODevice::ReadOnly)) return;
  const QStringList lines = QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts);
  QDir().mkpath(target);
  for (const auto language : {"fr", "us", "de", "es"})
    for (const auto &[scheme, name] : {std::pair(Scheme::Light, "light"), std::pair(Scheme::Dark, "dark")}) {
      SetLanguage(language);
      LoadLanguage();
      SetScheme(scheme);
      constexpr size_t ofSheet = 24;
      std::vector<QPixmap> pictures;
      int sheet = 0;
      // Numbers go on within one language and scheme: 50 questions give sheets 01 to 03 with 24,
      // 24 and 2 pictures. The call after the loop writes the rest, and nothing if the last sheet
      // was just full.
      const auto save = [&] {
        if (!pictures.empty())
          Sheet(pictures).save(QString("%1/%2-%3-%4.png").arg(target, language, name).arg(++sheet, 2, 10, QChar('0')));
        pictures.clear();
      };
      for (const QString &line : lines) {
        // Fields are parted by tabs, and a line needs at least six, as field 5 is read without a
        // check of the count.
        const QStringList field = line.split('\t');
        const std::map<QString, int> sets{
            {"YesNo", Buttons::YesNo}, {"YesNoCancel", Buttons::YesNoCancel}, {"OkCancel", Buttons::OkCancel}};
        const std::map<QString, int> defaults{
            {"Yes", Modal::Yes}, {"No", Modal::No}, {"Ok", Modal::Ok}, {"Cancel", Modal::Cancel}};
        const auto set = sets.find(field[2]);
        // Questions whose set of buttons has another name are passed over.
        if (set == sets.end()) continue;
        const auto byDefault = defaults.find(field[5]);
        TMsgForm box({.text = Filled(field[1].section(' ', 0, 0).toStdString()),
                      .buttons = set->second,
                      .picture = Picture::Question,
                      .buttonCaptions = QString(field[3]).replace(' ', '\n').toStdString(),
                      .defaultButton = byDefault == defaults.end() ? Modal::None : byDefault->second,
                      .destroys = field[4] == "1",
                      .html = true});
        box.show();
        WaitUntil([] { return false; }, 20);
        pictures.push_back(box.grab());
        if (pictures.size() == ofSheet) save();
      }
      save();
    }
}

} // namespace

int main(int argc, char **argv) {
  // Has to exist before the look is started and before any widget or pixmap is made.
  QApplication application(argc, argv);
  SetLanguage("fr");
  LoadLanguage();
  StartLook();
  QApplication::setApplicationVersion("3.0.0.0");
  PageServer()->AddFolder(GALLERY_PAGES);
  if (argc > 2 && !std::strcmp(argv[1], "--pictures")) {
    TakePictures(argv[2], argc > 3 ? argv[3] : "");
    return 0;
  }
  if (argc > 3 && !std::strcmp(argv[1], "--questions")) {
    TakeQuestions(argv[2], argv[3]);
    return 0;
  }
  QWidget window;
  const auto column = new QVBoxLayout(&window);
  for (const auto &piece : GalleryPieces()) {
    const auto button = new QPushButton(QString::fromStdString(piece.name));
    column->addWidget(button);
    // The lambda keeps its own copy of the maker, and each click builds a new widget. That is
    // released from its smart pointer, so WA_DeleteOnClose has to be set, or nobody would delete
    // it.
    QObject::connect(button, &QPushButton::clicked, [make = piece.make] {
      const auto shown = make().release();
      shown->setAttribute(Qt::WA_DeleteOnClose);
      shown->show();
    });
  }
  window.show();
  return application.exec();
}
