// Prints pages of the program one after the other, each sheet with a footer. The web engine lays them out for paper; what
// the printer gets is drawn from that.
#pragma once
#include "reports/statistics/TrackingReport.h"
#include "ui/Windows.h"
#include "ui/web/IE4WebBrowser.h"
#include <functional>
#include <memory>
#include <string>
#include <vector>

class QBuffer;
class QPdfDocument;
class TImagePrintJob;

class TStatisticsPrint : public QObject {
  Q_OBJECT
public:
  /// Goes by itself when it has ended. `pages` are addresses, `footers` gives that of the footers of so many sheets. Without a
  /// PDF file the person chooses a printer.
  TStatisticsPrint(QWidget *owner, std::string title, std::vector<std::string> pages,
                   std::function<std::string(int sheets)> footers, std::string pdf = "");
  ~TStatisticsPrint() override;

signals:
  /// A page could not be shown: nothing is printed.
  void Failed();

private:
  struct TLaidOut {
    std::unique_ptr<QBuffer> File;
    std::unique_ptr<QPdfDocument> Sheets;
  };
  void Next();
  void LayOut(const std::string &address, const QSizeF &millimetres, std::function<void()> then);
  void Print();
  void Draw(QPainter &painter, int sheet, bool isFooter, const QRect &area) const;

  QWidget *owner_;
  std::string title_, pdf_;
  std::vector<std::string> pages_;
  std::function<std::string(int)> footers_;
  std::unique_ptr<TIE4WebBrowser> browser_;
  std::vector<TLaidOut> laidOut_; // the pages, then all footers
  std::unique_ptr<TWaitCursor> cursor_ = std::make_unique<TWaitCursor>();
};
