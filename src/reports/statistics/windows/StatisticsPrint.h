// Prints pages of the program one after the other, each sheet with a footer. The web engine lays them out for paper. A
// printer gets pictures of that, a PDF file the pages themselves.
#pragma once
#include "reports/statistics/TrackingReport.h"
#include "ui/ImagePrintJob.h"
#include "ui/Windows.h"
#include "ui/web/IE4WebBrowser.h"
#include <functional>
#include <memory>
#include <string>
#include <vector>

class QBuffer;
class QPdfDocument;

class TStatisticsPrint : public QObject {
  Q_OBJECT
public:
  /// Goes by itself when it has ended. `pages` are addresses, `footers` gives that of the footers of so many sheets. Without a
  /// PDF file the person chooses a printer.
  TStatisticsPrint(QWidget *owner, std::string title, std::vector<std::string> pages,
                   std::function<std::string(int sheets)> footers, std::string pdf = "");
  ~TStatisticsPrint() override;

signals:
  /// Nothing is printed, and why.
  void Failed(const QString &problem);

private:
  struct TLaidOut {
    std::unique_ptr<QBuffer> File;
    std::unique_ptr<QPdfDocument> Sheets;
  };
  void Next();
  void LayOut(const std::string &address, const QSizeF &millimetres, std::function<void()> then);
  void Print();
  struct TSheet {
    const TLaidOut *Page;
    int Number; // within the page
  };
  TSheet SheetOf(int sheet) const;
  static void Draw(QPainter &painter, const TSheet &sheet, const QRect &area);
  void WritePdf(const std::string &file, const TImagePrintJob::TPlaces &places);

  QWidget *owner_;
  std::string title_, pdf_;
  std::vector<std::string> pages_;
  std::function<std::string(int)> footers_;
  std::unique_ptr<TIE4WebBrowser> browser_;
  std::vector<TLaidOut> laidOut_; // the pages, then all footers
  std::unique_ptr<TWaitCursor> cursor_ = std::make_unique<TWaitCursor>();
};
