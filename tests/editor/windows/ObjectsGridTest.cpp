/*
 * Drives the list of a document's pictures through real clicks and keys and compares its cells and
 * the campaign's content after each step. The fixture opens a campaign whose source names a
 * picture in its own folder, one on a local server and one whose address holds a field in braces.
 * The test is one long sequence on that shared state, so a step relies on what the steps before it
 * have switched or fetched.
 */
#include "editor/windows/ObjectsGrid.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "online/LocalServers.h"
#include "peers/RawServer.h"
#include "shared/StoredPaths.h"
#include "support/Person.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include "ui/grids/CustomGrille.h"
#include <QBuffer>
#include <QImage>
#include <QLabel>
#include <gmock/gmock.h>

namespace {

// A plain picture half as high as it is wide: 1000 gives 1000 by 500, 40 gives 40 by 20.
std::string PictureOf(int width) {
  QImage image(width, width / 2, QImage::Format_RGB32);
  image.fill(Qt::darkGreen);
  QByteArray bytes;
  QBuffer buffer(&bytes);
  image.save(&buffer, "PNG");
  return bytes.toStdString();
}

} // namespace

class ObjectsGrid : public testing::Test {
protected:
  ObjectsGrid() {
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = session.Disk / "campaign/";
    document.SaveNew();
    const std::string own = CopyFile2Campaign(document.Folder, "own.png", PictureOf(1000));
    outside = server.Address("/pictures/logo.png");
    TLocalServers::AllowInTests(outside);
    document.Content.SetSource("<img src='" + FileUrl(own) + "'><img src='" + outside +
                               "'><img src='http://x.example/{Email}.png'>");
    session.Campaign.Open(std::move(document), false);
    widget.resize(900, 300);
    widget.show();
    grid = widget.findChild<TCustomGrille *>();
  }

  std::vector<std::string> Row(int row) const {
    std::vector<std::string> texts;
    for (int column = 0; column < grid->GetColCount(); ++column)
      texts.push_back(grid->GetCellText(*grid->GetCol(column), row));
    return texts;
  }
  void DoubleClick(int row, int column) {
    // The view has one column before the grid's own, hence the + 1; five pixels in is inside the
    // cell.
    const int x = grid->columnViewportPosition(column + 1) + 5, y = grid->rowViewportPosition(row) + 5;
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, {x, y});
    QTest::mouseDClick(grid->viewport(), Qt::LeftButton, {}, {x, y});
  }

  // Members are destroyed in reverse order, so the widget goes before the session, the internet
  // context and the server it works with.
  TTestSession session;
  TInternetContext internet;
  TRawServer server{TRawServer::Ok(PictureOf(40))};
  std::string outside;
  TObjectsGrid widget{session, internet};
  TCustomGrille *grid = nullptr;
};

TEST_F(ObjectsGrid, SwitchesFetchesAndShows) {
  ASSERT_EQ(grid->GetRowCount(), 3);
  EXPECT_THAT(Row(0), testing::ElementsAre("qsYes", "own.png", "qsIncludedFolder", "qsKo"));
  EXPECT_EQ(Row(1)[0], "qsYes");
  EXPECT_EQ(Row(1)[3], "qsNotAvailableCaption");
  EXPECT_EQ(Row(2)[0], "qsNo");
  EXPECT_TRUE(widget.IsPictureShown());

  DoubleClick(1, 1);
  // The answer comes through the event loop, so the cell changes some time after the click.
  ASSERT_TRUE(WaitUntil([&] { return Row(1)[3] != "qsNotAvailableCaption"; }));
  EXPECT_TRUE(session.Campaign.Content.MissingObjects().empty());
  EXPECT_TRUE(widget.IsPictureShown());

  DoubleClick(1, 0);
  EXPECT_FALSE(session.Campaign.Content.EmbedList().contains(outside));
  EXPECT_EQ(widget.Object()->Address, outside) << "the same one stays chosen";
  Press(widget, Qt::Key_Space);
  EXPECT_TRUE(session.Campaign.Content.EmbedList().contains(outside));
  // The campaign's own picture stays on and the address with a field stays off, whatever is
  // clicked.
  for (const int fixed : {0, 2}) {
    const std::string before = Row(fixed)[0];
    DoubleClick(fixed, 0);
    EXPECT_EQ(Row(fixed)[0], before);
  }
  widget.EmbedAll(false);
  EXPECT_EQ(session.Campaign.Content.EmbedList().size(), 1u);
  // A drawing may name files of this computer, whatever it is called.
  const std::string drawing = CopyFile2Campaign(
      session.Campaign.Folder, "photo.jpg",
      "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'><rect width='9' height='9'/></svg>");
  // The source is changed on the document, not through the widget: the grid has to follow by
  // itself.
  session.Campaign.Content.SetSource("<img src='" + FileUrl(drawing) + "'>");
  ASSERT_EQ(grid->GetRowCount(), 1);
  EXPECT_FALSE(widget.IsPictureShown());
  session.Campaign.Content.SetSource("");
  EXPECT_EQ(grid->GetRowCount(), 0);
  EXPECT_FALSE(widget.IsPictureShown());
}
