/*
 * Both entry points have the web engine write the page as an A4 PDF, wait for its bytes, then open
 * a dialog and paint the PDF pages as pictures on a printer. WithPages is the shared first half
 * and gives a loaded document to its callback; MakePrinter and Draw serve the second. The calls
 * return before any dialog is seen.
 */
#include "editor/windows/EditorPrint.h"
#include "editor/windows/Editor.h"
#include <QBuffer>
#include <QPageLayout>
#include <QPainter>
#include <QPdfDocument>
#include <QPointer>
#include <QPrintDialog>
#include <QPrintPreviewDialog>
#include <QPrinter>
#include <QWebEnginePage>
#include <functional>
#include <memory>

namespace {

/// The engine writes pages as PDF and can't wait for a dialog; what the printer gets is drawn from them.
void WithPages(Editor &editor, std::function<void(QPdfDocument &)> then) {
  editor.page()->printToPdf(
      [view = QPointer(&editor), then = std::move(then)](const QByteArray &pdf) {
        if (!view) return;
        // Queued, so that the engine's own callback has returned before a dialog runs its event
        // loop. With the view as context the call is dropped if the editor goes first, which is
        // why the callbacks may hold it by reference.
        QMetaObject::invokeMethod(
            view,
            [pdf, then] {
              QByteArray bytes = pdf;
              QBuffer buffer(&bytes);
              // The document reads from the buffer and the buffer from the bytes, so it is
              // declared last and goes first. `then` must be done with the pages when it returns.
              QPdfDocument pages;
              if (!buffer.open(QIODevice::ReadOnly)) return;
              pages.load(&buffer);
              then(pages);
            },
            Qt::QueuedConnection);
      },
      QPageLayout(QPageSize(QPageSize::A4), QPageLayout::Portrait, QMarginsF(12, 12, 12, 12), QPageLayout::Millimeter));
}

void Draw(QPdfDocument &pages, QPrinter &printer) {
  QPainter painter(&printer);
  painter.setRenderHint(QPainter::SmoothPixmapTransform); // the preview is a tenth as large
  // Printer pages count from 1, and 0 means no range was chosen. Pages 2 to 3 of 5 give first = 1
  // and last = 3, so the indices 1 and 2 are drawn.
  const int first = std::max(printer.fromPage(), 1) - 1;
  const int last = printer.toPage() ? std::min(printer.toPage(), pages.pageCount()) : pages.pageCount();
  for (int page = first; page < last; ++page) {
    // The painter has already begun the first page; another call there would put out an empty
    // sheet.
    if (page > first) printer.newPage();
    const QSize size = pages.pagePointSize(page).scaled(painter.viewport().size(), Qt::KeepAspectRatio).toSize();
    painter.drawImage(QRect(QPoint(), size), pages.render(page, size));
  }
}

/// The pages bring their margins.
std::unique_ptr<QPrinter> MakePrinter() {
  auto printer = std::make_unique<QPrinter>(QPrinter::HighResolution);
  printer->setPageSize(QPageSize(QPageSize::A4));
  printer->setFullPage(true);
  printer->setResolution(300);
  return printer;
}

} // namespace

void PrintWithHeaderAndFooter(Editor &editor) {
  WithPages(editor, [&editor](QPdfDocument &pages) {
    const auto printer = MakePrinter();
    if (QPrintDialog(printer.get(), editor.window()).exec() == QDialog::Accepted) Draw(pages, *printer);
  });
}

void PrintPreviewDialog(Editor &editor) {
  WithPages(editor, [&editor](QPdfDocument &pages) {
    const auto printer = MakePrinter();
    QPrintPreviewDialog dialog(printer.get(), editor.window());
    dialog.resize(900, 700);
    QObject::connect(&dialog, &QPrintPreviewDialog::paintRequested, [&](QPrinter *to) { Draw(pages, *to); });
    dialog.exec();
  });
}
