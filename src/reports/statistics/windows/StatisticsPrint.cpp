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

/// The text of a sheet, at its places below its picture: so the document can be searched, and copied from.
class TTextBelow {
public:
  TTextBelow(QPainter &painter, QPdfDocument &document, int sheet, const QRectF &place)
      : painter_(painter), document_(document), sheet_(sheet), place_(place),
        scale_(place.width() / document.pagePointSize(sheet).width()), text_(document.getAllText(sheet).text()) {}
  void Draw() {
    painter_.save();
    painter_.setPen(Qt::black);
    DrawParts(0, text_.size(), '\n', true);
    painter_.restore();
  }

private:
  void DrawParts(qsizetype from, qsizetype to, QChar separator, bool areLines) {
    for (qsizetype end = 0; from < to; from = end + 1) {
      end = text_.indexOf(separator, from);
      if (end < 0 || end > to) end = to;
      if (!QStringView(text_).sliced(from, end - from).trimmed().isEmpty()) DrawPart(from, end, areLines);
    }
  }
  /// A line of a table has gaps: its words are drawn one by one.
  void DrawPart(qsizetype from, qsizetype to, bool isLine) {
    constexpr double Loose = 1.2;
    const QString part = text_.sliced(from, to - from).trimmed();
    const QRectF box =
        document_.getSelectionAtIndex(sheet_, static_cast<int>(from), static_cast<int>(to - from)).boundingRectangle();
    QFont font = painter_.font();
    font.setPixelSize(std::max(1, qRound(box.height() * scale_)));
    const QFontMetricsF metrics(font, painter_.device());
    const double stretch = box.width() * scale_ / std::max(1.0, metrics.horizontalAdvance(part));
    if (isLine && stretch > Loose) return DrawParts(from, to, ' ', false);
    painter_.setFont(font);
    painter_.setTransform(
        QTransform::fromTranslate(place_.left() + box.left() * scale_, place_.top() + box.top() * scale_));
    painter_.scale(stretch, 1);
    painter_.drawText(QPointF(0, metrics.ascent()), part);
  }

  QPainter &painter_;
  QPdfDocument &document_;
  int sheet_;
  QRectF place_;
  double scale_;
  QString text_;
};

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
  const QRectF place(QPointF(area.left() + (area.width() - shown.width()) / 2, area.top()), shown);
  TTextBelow(painter, document, sheet, place).Draw();
  QImage picture(document.render(sheet, (size / 72 * PaintedDpi).toSize()));
  TImagePrintJob::StretchBitmap(painter, area, Qt::AlignHCenter | Qt::AlignTop, picture);
}
