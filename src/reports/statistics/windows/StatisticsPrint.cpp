/*
 * Lays web pages out one after the other in a single browser, keeps each as a PDF in memory and
 * fills the sheets of a print job from them. Next and LayOut call each other in turns until all
 * pages are stored; the footers follow last, since their number is only known then. Print asks for
 * body and footer of each sheet: Draw renders them as images, WritePdf passes the PDF pages on to
 * JoinPdf. The object deletes itself after printing, or when a page doesn't load.
 */
#include "reports/statistics/windows/StatisticsPrint.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "reports/statistics/windows/PdfParts.h"
#include "shared/Loc.h"
#include <QBuffer>
#include <QPageLayout>
#include <QPdfDocument>
#include <QTimer>

namespace {

// A4 in millimetres
constexpr double Left = 6.35, Top = 6.35, Right = 6.94, Bottom = 5.38, FooterHeight = 9;
// The body is what margins and footer leave: 196.68 by 276.20 mm. The footer strip has the same
// width and is 9 mm high.
constexpr QSizeF Sheet(209.97 - Left - Right, 296.93 - Top - Bottom - FooterHeight), Foot(Sheet.width(), FooterHeight);
constexpr double PaintedDpi = 300;

/// As large as the area allows, at its top.
QRectF PlaceIn(const QRectF &area, const QSizeF &sheet) {
  // A square sheet in an area of 200 by 100 becomes 100 by 100 and starts 50 from the left.
  const QSizeF shown = sheet.scaled(area.size(), Qt::KeepAspectRatio);
  return {QPointF(area.left() + (area.width() - shown.width()) / 2, area.top()), shown};
}

} // namespace

TStatisticsPrint::TStatisticsPrint(QWidget *owner, std::string title, std::vector<std::string> pages,
                                   std::function<std::string(int)> footers, std::string pdf)
    : QObject(owner), owner_(owner), title_(std::move(title)), pdf_(std::move(pdf)), pages_(std::move(pages)),
      footers_(std::move(footers)), browser_(std::make_unique<TIE4WebBrowser>(PageKind::Program)) {
  Next();
}

TStatisticsPrint::~TStatisticsPrint() = default;

void TStatisticsPrint::Next() {
  // The number of stored documents is also the index of the page to lay out next.
  if (laidOut_.size() < pages_.size()) return LayOut(pages_[laidOut_.size()], Sheet, [this] { Next(); });
  int sheets = 0;
  for (const TLaidOut &page : laidOut_) sheets += page.Sheets->pageCount();
  LayOut(footers_(sheets), Foot, [this] { Print(); });
}

void TStatisticsPrint::LayOut(const std::string &address, const QSizeF &millimetres, std::function<void()> then) {
  browser_->Navigate2(address);
  browser_->WhenReady([this, millimetres, then = std::move(then)](bool loaded) {
    if (!loaded) {
      deleteLater();
      return emit Failed(QString::fromStdString(Loc("qsReportNotPrinted")));
    }
    // The exact match keeps the size from snapping to a similar standard one. Margins are zero
    // because the print job adds its own.
    const QPageLayout layout(QPageSize(millimetres, QPageSize::Millimeter, {}, QPageSize::ExactMatch),
                             QPageLayout::Portrait, {});
    browser_->page()->printToPdf(
        [this, then](const QByteArray &pdf) {
          TLaidOut page{std::make_unique<QBuffer>(), std::make_unique<QPdfDocument>()};
          // The document reads from the buffer as long as it lives, so both are kept together, and
          // the buffer is opened before loading.
          page.File->setData(pdf);
          page.File->open(QIODevice::ReadOnly);
          page.Sheets->load(page.File.get());
          laidOut_.push_back(std::move(page));
          // Goes on from the event loop, so that the browser isn't sent to the next address from
          // within its own callback.
          QTimer::singleShot(0, this, then);
        },
        layout);
  });
}

void TStatisticsPrint::Print() {
  cursor_.reset();
  TImagePrintJob job;
  job.SetTitle(title_);
  job.SetPageSize(QPageSize::A4);
  job.SetMargins({Left, Top, Right, Bottom}, TImagePrintJob::Millimeters);
  job.SetFooter(job.MmToPix(FooterHeight));
  job.SetPageCount(laidOut_.back().Sheets->pageCount());
  if (!pdf_.empty()) job.SetOutputFile(pdf_);
  // The job counts sheets from 1, the documents count from 0.
  job.OnDraw = [this](QPainter &painter, int page, TImagePrintJob::TArea part, const QRect &area) {
    Draw(painter, part == TImagePrintJob::Footer ? TSheet{&laidOut_.back(), page - 1} : SheetOf(page - 1), area);
  };
  job.OnPdf = [this](const std::string &file, const TImagePrintJob::TPlaces &places) { WritePdf(file, places); };
  job.Print(owner_);
  deleteLater();
}

// With documents of 2 and 3 pages, sheet 3 becomes number 1 of the second. The sheet must be below
// the sum of the body pages.
TStatisticsPrint::TSheet TStatisticsPrint::SheetOf(int sheet) const {
  size_t page = 0;
  while (sheet >= laidOut_[page].Sheets->pageCount()) sheet -= laidOut_[page++].Sheets->pageCount();
  return {&laidOut_[page], sheet};
}

void TStatisticsPrint::Draw(QPainter &painter, const TSheet &sheet, const QRect &area) {
  const QSizeF size = sheet.Page->Sheets->pagePointSize(sheet.Number);
  // PDF sizes are in points, 72 to the inch: 144 points become 600 pixels.
  const QImage picture = sheet.Page->Sheets->render(sheet.Number, (size / 72 * PaintedDpi).toSize());
  TImagePrintJob::StretchBitmap(painter, area, Qt::AlignHCenter | Qt::AlignTop, picture);
}

void TStatisticsPrint::WritePdf(const std::string &file, const TImagePrintJob::TPlaces &places) {
  const auto part = [](const TSheet &sheet, const QRectF &area) {
    // Points to the bytes held in laidOut_, which must stay unchanged until JoinPdf is done.
    return TPdfPart{&sheet.Page->File->data(), sheet.Number,
                    PlaceIn(area, sheet.Page->Sheets->pagePointSize(sheet.Number))};
  };
  std::vector<std::vector<TPdfPart>> sheets;
  for (int sheet = 0; sheet < laidOut_.back().Sheets->pageCount(); ++sheet)
    sheets.push_back({part(SheetOf(sheet), places.Body), part({&laidOut_.back(), sheet}, places.Footer)});
  try {
    WriteFile(file, JoinPdf(title_, places.Paper, sheets));
  } catch (const ETovarelle &error) {
    emit Failed(error.what());
  }
}
