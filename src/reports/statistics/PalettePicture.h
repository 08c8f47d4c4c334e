// A picture with a byte for each pixel and the colours that they stand for: a third of its weight in documents.
#pragma once
#include "reports/statistics/ReportCharts.h"
#include <cstdint>
#include <string>
#include <vector>

struct TPalettePicture {
  std::vector<uint32_t> Colours; // 0xRRGGBB, at most 256
  std::string Pixels;            // in rows from the top
};

/// Up to 256 colours stay as they are; of more, those that are alike become one.
TPalettePicture WithPalette(const TReportBitmap &picture);
