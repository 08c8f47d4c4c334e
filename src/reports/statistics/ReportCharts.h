// The charts of a report as data, and who draws them: a painter of the window rooms, on whatever thread the report is made.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

struct TBarChart {
  std::string Title, LeftTitle;
  std::vector<std::string> Labels; // of the bars
  struct TSeries {
    std::string Name;
    uint32_t Colour; // 0xRRGGBB
    std::vector<int64_t> Values;
  };
  std::vector<TSeries> Series; // on top of each other; several have a legend
};

struct TPieChart {
  std::string Title;
  struct TSlice {
    std::string Caption;
    int64_t Value;
  };
  std::vector<TSlice> Slices;
};

/// Pixels in rows from the top, three bytes each: blue, green, red.
struct TReportBitmap {
  int Width = 0, Height = 0;           // in pixels
  int ShownWidth = 0, ShownHeight = 0; // on a screen of ordinary density
  std::string Pixels;
};

class TReportPainter {
public:
  virtual ~TReportPainter() = default;
  /// Write the picture file. The path has no extension: the painter may write further forms beside the ".bmp".
  virtual void Draw(const TBarChart &chart, const std::string &path) const = 0;
  virtual void Draw(const TPieChart &chart, const std::string &path) const = 0;
  /// Such a picture for a document; an empty one when there is none.
  virtual TReportBitmap Read(const std::string &path) const = 0;
};
