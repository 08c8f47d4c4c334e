// Prints pages that their owner draws, mostly pictures of web pages, each with a footer if wanted. On a machine
// without a printer, or with SetOutputFile, the pages go into a PDF file.
#pragma once
#include <QImage>
#include <QPageLayout>
#include <QPageSize>
#include <QPrinter>
#include <functional>
#include <string>

class QPainter;
class QWidget;

class TImagePrintJob {
public:
  enum TArea { Body = 1, Footer = 2 };
  enum TUnits { Pixels, Percents, Inches, Millimeters };
  TImagePrintJob();

  void SetTitle(const std::string &title) { printer_.setDocName(QString::fromStdString(title)); }
  void SetPageSize(QPageSize::PageSizeId size) { printer_.setPageSize(QPageSize(size)); }
  void SetOrientation(QPageLayout::Orientation orientation) { printer_.setPageOrientation(orientation); }
  void SetMargins(const QMarginsF &margins, TUnits units) { margins_ = margins, units_ = units; }
  void SetPageCount(int count) { pageCount_ = count; }
  int PageCount() const { return pageCount_; }
  /// In pixels of the printer; 0 for none.
  void SetFooter(int height) { footer_ = height; }
  void SetOutputFile(const std::string &pdf);

  double DpiY() const { return printer_.logicalDpiY(); }
  int InchToPix(double inches) const { return qRound(inches * DpiY()); }
  int MmToPix(double millimeters) const { return qRound(millimeters * DpiY() / 25.4); }
  /// As large as the area allows, its shape kept.
  static void StretchBitmap(QPainter &painter, const QRect &area, Qt::Alignment alignment, const QImage &image);

  std::function<void(QPainter &painter, int page, TArea area, const QRect &rect)> OnDraw; // pages count from 1
  /// Who has the pages as PDF anyway can write such a file instead of drawing: its texts stay texts. In points.
  struct TPlaces {
    QSizeF Paper;
    QRectF Body, Footer;
  };
  std::function<void(const std::string &file, const TPlaces &places)> OnPdf;
  std::function<void(int position, int maximum)> OnPrintProgress;
  std::function<void()> OnEndPrint;

  /// Lets the person choose the printer unless an output file is set; false when they did not, or it failed.
  bool Print(QWidget *owner);

private:
  bool ChoosePrinter(QWidget *owner);
  QRect Inside() const;
  QRect Part(TArea area) const;
  bool DrawPages();
  QPrinter printer_;
  QMarginsF margins_{10, 10, 10, 10};
  TUnits units_ = Millimeters;
  int pageCount_ = 1, footer_ = 0;
};
