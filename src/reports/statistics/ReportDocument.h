// The pages of a report as RTF documents: one page, or several joined into one. Their templates lie beside those of the
// HTML pages, in two forms: for word processors that know everything, and simple ones for all others (names with "_").
#pragma once
#include "reports/statistics/TrackingReport.h"
#include <string>
#include <vector>

enum class RtfForm { Word = 0, Simple = 1 };

struct TDocumentPage {
  ReportPage Page = ReportPage::Global;
  size_t Period = 0; // of the charts: its index
};

/// A page `alone` says which campaign it is about, and when it was made. Throws EFileError without the template.
std::string ExportPage(const TTrackingReport &report, const TDocumentPage &page, RtfForm form,
                       const TReportPainter &painter, bool alone = true);

/// The first page, which has to be the global one, with all others behind it, each on a new sheet.
std::string ExportPages(const TTrackingReport &report, const std::vector<TDocumentPage> &pages, RtfForm form,
                        const TReportPainter &painter, TProgress &progress);
