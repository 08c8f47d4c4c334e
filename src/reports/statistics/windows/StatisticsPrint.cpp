#include "reports/statistics/windows/StatisticsPrint.h"
#include "ui/ImagePrintJob.h"
#include <QBuffer>
#include <QPageLayout>
#include <QPainter>
#include <QPdfDocument>
#include <QPdfSelection>
#include <QTimer>
#include <algorithm>

namespace {

// A4 in millimetres
constexpr double Left = 6.35, Top = 6.35, Right = 6.94, Bottom = 5.38, FooterHeight = 9;
constexpr QSizeF Sheet(209.97 - Left - Right, 296.93 - Top - Bottom - FooterHeight), Foot(Sheet.width(), FooterHeight);
constexpr double PaintedDpi = 300;

/// The lines of a sheet as text, at their places below its picture: so the document can be searched, and copied from.
void DrawLines(QPainter &painter, QPdfDocument &document, int sheet, const QRectF &place) {
  const QString text = document.getAllText(sheet).text();
  const double scale = place.width() / document.pagePointSize(sheet).width();
  painter.save();
  painter.setPen(Qt::black);
  for (qsizetype begin = 0, end = 0; begin < text.size(); begin = end + 1) {
    end = text.indexOf('\n', begin);
    if (end < 0) end = text.size();
    const QString line = text.sliced(begin, end - begin).trimmed();
    if (line.isEmpty()) continue;
    const QRectF box =
        document.getSelectionAtIndex(sheet, static_cast<int>(begin), static_cast<int>(line.size())).boundingRectangle();
    QFont font = painter.font();
    font.setPixelSize(std::max(1, qRound(box.height() * scale)));
    painter.setFont(font);
    painter.setTransform(QTransform::fromTranslate(place.left() + box.left() * scale, place.top() + box.top() * scale));
    painter.scale(box.width() * scale / std::max(1, painter.fontMetrics().horizontalAdvance(line)), 1);
    painter.drawText(QPointF(0, painter.fontMetrics().ascent()), line);
  }
  painter.restore();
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
      return emit Failed();
    }
    const QPageLayout layout(QPageSize(millimetres, QPageSize::Millimeter, {}, QPageSize::ExactMatch),
                             QPageLayout::Portrait, {});
    browser_->page()->printToPdf(
        [this, then](const QByteArray &pdf) {
          TLaidOut page{std::make_unique<QBuffer>(), std::make_unique<QPdfDocument>()};
          page.File->setData(pdf);
          page.File->open(QIODevice::ReadOnly);
          page.Sheets->load(page.File.get());
          laidOut_.push_back(std::move(page));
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
  job.OnDraw = [this](QPainter &painter, int page, TImagePrintJob::TArea part, const QRect &area) {
    Draw(painter, page - 1, part == TImagePrintJob::Footer, area);
  };
  job.Print(owner_);
  deleteLater();
}

void TStatisticsPrint::Draw(QPainter &painter, int sheet, bool isFooter, const QRect &area) const {
  size_t page = isFooter ? laidOut_.size() - 1 : 0;
  while (sheet >= laidOut_[page].Sheets->pageCount()) sheet -= laidOut_[page++].Sheets->pageCount();
  QPdfDocument &document = *laidOut_[page].Sheets;
  const QSizeF size = document.pagePointSize(sheet), shown = size.scaled(area.size(), Qt::KeepAspectRatio);
  DrawLines(painter, document, sheet, {QPointF(area.left() + (area.width() - shown.width()) / 2, area.top()), shown});
  QImage picture(document.render(sheet, (size / 72 * PaintedDpi).toSize()));
  TImagePrintJob::StretchBitmap(painter, area, Qt::AlignHCenter | Qt::AlignTop, picture);
}
