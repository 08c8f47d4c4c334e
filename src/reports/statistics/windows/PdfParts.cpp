/*
 * Places pages of finished PDF documents on new sheets and gives the result as bytes. JoinPdf
 * makes one TJoinedPdf, adds the sheets in order and writes last. Source documents are parsed at
 * their first use and stay open, since their content may be read only when the result is written.
 */
#include "reports/statistics/windows/PdfParts.h"
#include "base/Errors.h"
#include "shared/Loc.h"
#include <QSizeF>
#include <fmt/format.h>
#include <map>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFPageObjectHelper.hh>
#include <qpdf/QPDFWriter.hh>

namespace {

class TJoinedPdf {
public:
  explicit TJoinedPdf(const std::string &title) {
    joined_.emptyPDF();
    auto about = QPDFObjectHandle::newDictionary();
    about.replaceKey("/Title", QPDFObjectHandle::newUnicodeString(title));
    joined_.getTrailer().replaceKey("/Info", joined_.makeIndirectObject(about));
  }
  void AddSheet(const QSizeF &paper, const std::vector<TPdfPart> &parts) {
    auto forms = QPDFObjectHandle::newDictionary();
    std::string drawing;
    for (const TPdfPart &part : parts) {
      // Page counts from 0; at() throws for a page that isn't there, which JoinPdf turns into its
      // own error.
      QPDFPageObjectHelper page = PagesOf(*part.Document).at(static_cast<size_t>(part.Page));
      const std::string name = fmt::format("/Part{}", forms.getKeys().size());
      forms.replaceKey(name, joined_.copyForeignObject(page.getFormXObjectForPage()));
      const auto box = page.getMediaBox().getArrayAsRectangle();
      // A page 595 wide in a place 297.5 wide gets scale 0.5, for its height as well. On paper 842
      // high, a place that ends 300 from the top starts 842 - 300 = 542 from the bottom.
      const double scale = part.Place.width() / (box.urx - box.llx); // a PDF counts from the bottom
      drawing += fmt::format("q {0:.5f} 0 0 {0:.5f} {1:.3f} {2:.3f} cm {3} Do Q\n", scale, part.Place.left(),
                             paper.height() - part.Place.bottom(), name);
    }
    auto resources = QPDFObjectHandle::newDictionary(), sheet = QPDFObjectHandle::newDictionary();
    resources.replaceKey("/XObject", forms);
    sheet.replaceKey("/Type", QPDFObjectHandle::newName("/Page"));
    sheet.replaceKey("/MediaBox", QPDFObjectHandle::newArray({0, 0, paper.width(), paper.height()}));
    sheet.replaceKey("/Resources", resources);
    sheet.replaceKey("/Contents", QPDFObjectHandle::newStream(&joined_, drawing));
    // False adds the sheet at the end, which keeps the order of the sheets.
    joined_.addPage(joined_.makeIndirectObject(sheet), false);
  }
  std::string Write() {
    QPDFWriter writer(joined_);
    writer.setOutputMemory();
    writer.write();
    const auto bytes = writer.getBufferSharedPointer();
    // The length is passed because a PDF can contain zero bytes.
    return {reinterpret_cast<const char *>(bytes->getBuffer()), bytes->getSize()};
  }

private:
  std::vector<QPDFPageObjectHelper> PagesOf(const QByteArray &document) {
    // The address is the key, so parts that share a QByteArray share one parsed file. The bytes
    // aren't copied: the arrays must stay in place, unchanged, until Write is done.
    std::unique_ptr<QPDF> &known = documents_[&document];
    if (!known) {
      known = std::make_unique<QPDF>();
      known->processMemoryFile("page", document.data(), static_cast<size_t>(document.size()));
    }
    return QPDFPageDocumentHelper(*known).getAllPages();
  }
  std::map<const QByteArray *, std::unique_ptr<QPDF>> documents_; // read from until the new one is written
  QPDF joined_;
};

} // namespace

std::string JoinPdf(const std::string &title, const QSizeF &paper, const std::vector<std::vector<TPdfPart>> &sheets) {
  try {
    TJoinedPdf joined(title);
    for (const auto &parts : sheets) joined.AddSheet(paper, parts);
    return joined.Write();
  } catch (const std::exception &) { // of the library: a page that it can't read
    throw ETovarelle(Loc("qsReportNotPrinted"));
  }
}
