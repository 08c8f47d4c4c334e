/*
 * Prints pages made of a body and a footer, which the owner draws through callbacks. Print first
 * settles the printer, then either hands the page measures to OnPdf or lets DrawPages call OnDraw
 * for each part, and reports the end through OnEndPrint. Inside takes the margins off the paper,
 * and Part divides what is left.
 */
#include "ui/ImagePrintJob.h"
#include "ui/NoDialogs.h"
#include "ui/TradForm.h"
#include <QPainter>
#include <QPrintDialog>
#include <QPrinterInfo>

// Coordinates start at the corner of the paper, so that margins_ alone decides the distance from
// the edge.
TImagePrintJob::TImagePrintJob() : printer_(QPrinter::HighResolution) { printer_.setFullPage(true); }

void TImagePrintJob::SetOutputFile(const std::string &pdf) {
  printer_.setOutputFormat(QPrinter::PdfFormat);
  printer_.setOutputFileName(QString::fromStdString(pdf));
}

void TImagePrintJob::StretchBitmap(QPainter &painter, const QRect &area, Qt::Alignment alignment, const QImage &image) {
  if (image.isNull()) return;
  // An image of 200 by 100 in an area of 400 by 400 becomes 400 by 200; centred vertically, it
  // starts 100 below the top.
  const auto size = image.size().scaled(area.size(), Qt::KeepAspectRatio);
  const int right = area.width() - size.width(), below = area.height() - size.height();
  const int x = alignment & Qt::AlignRight ? right : alignment & Qt::AlignHCenter ? right / 2 : 0;
  const int y = alignment & Qt::AlignBottom ? below : alignment & Qt::AlignVCenter ? below / 2 : 0;
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawImage(QRect(area.topLeft() + QPoint(x, y), size), image);
}

QRect TImagePrintJob::Inside() const {
  const auto page = printer_.pageLayout().fullRectPixels(printer_.resolution());
  const auto pixels = [&](double margin, int whole) {
    switch (units_) {
    case Pixels: return qRound(margin);
    // Left and right are percentages of the width, top and bottom of the height: 5 of 2000 pixels
    // gives 100.
    case Percents: return qRound(whole * margin / 100);
    case Inches: return InchToPix(margin);
    default: return MmToPix(margin);
    }
  };
  return page.adjusted(pixels(margins_.left(), page.width()), pixels(margins_.top(), page.height()),
                       -pixels(margins_.right(), page.width()), -pixels(margins_.bottom(), page.height()));
}

bool TImagePrintJob::ChoosePrinter(QWidget *owner) {
  // With an output file set there is nothing to ask.
  if (!printer_.outputFileName().isEmpty()) return true;
  TNoDialogs::Check();
  QPrintDialog dialog(&printer_, owner ? owner : TTradForm::WindowInUse());
  return dialog.exec() == QDialog::Accepted;
}

QRect TImagePrintJob::Part(TArea area) const {
  const QRect inside = Inside(), body = inside.adjusted(0, 0, 0, -footer_);
  // QRect::bottom is the last row inside, hence the 1. With y 100, height 1000 and a footer of 50,
  // the body ends at 1049 and the footer starts at 1050.
  return area == Body ? body : QRect(inside.x(), body.bottom() + 1, inside.width(), footer_);
}

bool TImagePrintJob::DrawPages() {
  QPainter painter;
  if (!painter.begin(&printer_)) return false;
  bool printed = true;
  for (int page = 1; page <= pageCount_ && printed; ++page) {
    // The painter already stands on the first page, so only later ones need newPage; when it
    // fails, nothing more is drawn.
    if (page > 1) printed = printer_.newPage();
    if (OnPrintProgress) OnPrintProgress(page, pageCount_);
    if (OnDraw && printed) OnDraw(painter, page, Body, Part(Body));
    if (OnDraw && printed && footer_ > 0) OnDraw(painter, page, Footer, Part(Footer));
  }
  // end comes first in the condition, so that it runs even when a page has failed.
  return painter.end() && printed && printer_.printerState() != QPrinter::Error;
}

bool TImagePrintJob::Print(QWidget *owner) {
  bool printed = ChoosePrinter(owner);
  if (printed && OnPdf && printer_.outputFormat() == QPrinter::PdfFormat) {
    // Part measures in printer pixels, PDF in points of 1/72 inch: at 1200 dots per inch, 600
    // pixels become 36 points.
    const QTransform points = QTransform::fromScale(72.0 / printer_.resolution(), 72.0 / printer_.resolution());
    OnPdf(printer_.outputFileName().toStdString(), {.Paper = printer_.pageLayout().fullRectPoints().size(),
                                                    .Body = points.mapRect(QRectF(Part(Body))),
                                                    .Footer = points.mapRect(QRectF(Part(Footer)))});
  } else if (printed) {
    printed = DrawPages();
  }
  // Called after a cancelled dialog or a failure too, so the owner can rely on it for tidying up.
  if (OnEndPrint) OnEndPrint();
  return printed;
}
