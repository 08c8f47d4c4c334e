/*
 * Lets TThumbnailMaker draw small HTML pages to PNG files and judges the results by their size and
 * by the colour of chosen pixels. Draw() writes the page into a temporary folder, queues it and
 * waits until the maker reports, so a test is a piece of HTML and what must be seen of it. Files
 * that a page refers to have to be in place before Draw() is called. The last test works without
 * Draw(): it destroys a second maker on the same jobs while pages are still queued.
 */
#include "templates/windows/ThumbnailMaker.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "peers/RawServer.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include <QImage>
#include <gmock/gmock.h>

class ThumbnailMaker : public testing::Test {
protected:
  /// The picture of a page with this HTML.
  QImage Draw(const std::string &html) {
    const std::string page = disk / "Promo/Promo.html", picture = disk / "[ Thumbnails ]/Promo.png";
    ForcePath(FolderOf(page));
    WriteFile(page, html);
    // Both calls in one test use the same path, so a picture left from the first could otherwise
    // pass for the second.
    DeleteFile(picture);
    bool isDone = false;
    // It refers to isDone of this call and so is set anew each time. The flag for success is
    // dropped: where no picture was made, the QImage below is null.
    maker.OnMade = [&](const std::string &, bool) { isDone = true; };
    maker.Add(page, picture);
    EXPECT_TRUE(WaitUntil([&] { return isDone; }));
    return QImage(QString::fromStdString(picture));
  }
  // The order counts: members go in reverse, so the maker ends before the jobs it works with, and
  // the folder last.
  TTemporaryFolder disk;
  TScriptedAsk ask;
  TJobs jobs{ask};
  TThumbnailMaker maker{jobs};
};

static QColor ColorAt(const QImage &picture, double x, double y) {
  return picture.pixelColor(int(picture.width() * x), int(picture.height() * y));
}

TEST_F(ThumbnailMaker, ShowsThePageAsOnADesktop) {
  const QImage tall = Draw("<body style='margin:0'><div style='width:500px;height:2000px;background:#c00'></div>");
  EXPECT_EQ(tall.size(), QSize(450, 1350));
  // Qt gives 0 for an image that has no colour table.
  EXPECT_GT(tall.colorCount(), 0) << "it is on a palette";
  EXPECT_LE(tall.colorCount(), 256);

  // A newsletter with a background of its own across the window; on a telephone it would be red.
  const QImage wide = Draw("<style>@media (max-width: 620px) { td { background: red } }</style><body style='margin:0'>"
                           "<table width='100%' height='400' bgcolor='#00ff00' cellspacing=0><tr><td align=center>"
                           "<div style='width:600px;height:300px;background:#00f'>");
  EXPECT_EQ(wide.width(), 450);
  // The window is 800 wide and the picture 450, so 400 becomes 225.
  EXPECT_NEAR(wide.height(), 400 * 450 / 800, 4);
  // .05 is pixel 22, about 40 in the page, left of the blue block that begins at (800 - 600) / 2 =
  // 100.
  EXPECT_EQ(ColorAt(wide, .05, .5), QColor(0, 255, 0));
  EXPECT_EQ(ColorAt(wide, .5, .5), QColor(0, 0, 255));
}

TEST_F(ThumbnailMaker, WaitsForPicturesAndReadsTheCharsetOfThePage) {
  QImage red(100, 100, QImage::Format_RGB32);
  red.fill(Qt::red);
  ForcePath(disk / "Promo/Files/");
  ASSERT_TRUE(red.save(QString::fromStdString(disk / "Promo/Files/été a.png")));
  // The address is escaped UTF-8 although the page declares windows-1252; the file must be found
  // all the same.
  const QImage picture =
      Draw("<meta charset=windows-1252><body style='margin:0'><img loading=lazy style='display:block;"
           "width:800px;height:600px;margin-top:300px' src=\"Files/%C3%A9t%C3%A9%20a.png\">");
  // The image fills the page from 300 to 900, and .7 of 900 is 630, inside it.
  EXPECT_EQ(ColorAt(picture, .5, .7), QColor(Qt::red));
}

TEST_F(ThumbnailMaker, NothingInThePageRunsOrLeavesItsFolder) {
  const TRawServer server(TRawServer::Ok("x"));
  QImage red(100, 100, QImage::Format_RGB32);
  // Red means failure here: the script would paint the blue block red, and each way to outside.png
  // would show it.
  red.fill(Qt::red);
  ASSERT_TRUE(red.save(QString::fromStdString(disk / "outside.png")));
  ForcePath(disk / "Promo/");
  // The link lies inside the folder of the page but leads out of it.
  std::filesystem::create_symlink(disk / "outside.png", disk / "Promo/link.png");
  const std::string style = "style='display:block;width:400px;height:100px' ";
  const QImage picture =
      Draw("<body style='margin:0;background:#fff'><div id=a style='width:400px;height:100px;background:#00f'></div>"
           "<script>document.getElementById('a').style.background = 'red'; fetch('" +
           server.Address("/script") +
           "')</script>"
           "<img " +
           style + "src='" + server.Address("/a.png") + "'><img " + style + "src='file://" + (disk / "outside.png") +
           "'><img " + style + "src='../outside.png'><img " + style + "src='link.png'><iframe " + style + "src='" +
           server.Address("/frame") + "'></iframe><link rel=stylesheet href='" + server.Address("/a.css") + "'>");
  ASSERT_FALSE(picture.isNull());
  for (int y = 0; y < picture.height(); ++y) {
    // Column 20 crosses all the blocks, as they begin at the left edge. White has much red too,
    // hence the look at green.
    const QColor colour = picture.pixelColor(20, y);
    ASSERT_FALSE(colour.red() > 200 && colour.green() < 60) << "red at " << y;
  }
  EXPECT_THAT(server.Requests(), testing::IsEmpty());
}

TEST_F(ThumbnailMaker, CanGoWhileItDraws) {
  WriteFile(disk / "a.html", "<p>x");
  auto other = std::make_unique<TThumbnailMaker>(jobs);
  for (int i = 0; i < 20; ++i) other->Add(disk / "a.html", disk / (std::to_string(i) + ".png"));
  ASSERT_TRUE(WaitUntil([&] { return FileExists(disk / "0.png"); }));
  other.reset();
  // The condition can't come true, so this just lets the full 300 pass, in which a job left over
  // would show itself.
  WaitUntil([] { return false; }, 300);
  // A later one than the first is checked, since more may be finished between the sight of 0.png
  // and reset().
  EXPECT_FALSE(FileExists(disk / "5.png"));
}
