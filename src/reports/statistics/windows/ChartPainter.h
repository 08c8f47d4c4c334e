// Draws the charts of reports, on any thread. A chart is 1000 points wide; its ".svg" is sharp at every size, its ".bmp" has
// half as many pixels and is there for programs that take pictures out of the report's folder.
#pragma once
#include "reports/statistics/ReportCharts.h"

class TChartPainter : public TReportPainter {
public:
  void Draw(const TBarChart &chart, const std::string &path) const override;
  void Draw(const TPieChart &chart, const std::string &path) const override;
  TReportBitmap Read(const std::string &path) const override;
};
