// Which places of the message's picture lead to which followed link, and how strongly each is coloured.
#pragma once
#include "reports/statistics/TrackingReport.h"
#include <string>
#include <vector>

/// A link as it was found in the message that was laid out.
struct TFoundLink {
  std::string Address;
  std::vector<THotspotRect::TRect> Rects; // in pixels of the page
};

/// Links that nobody follows, or has clicked, are left out. Places are scaled with the picture; parts of a link on one line are one.
std::vector<THotspotRect> HotLinksThumb(const std::vector<TFoundLink> &found, const TReportFigures &figures,
                                        double scale);

/// From blue for none over yellow to red for all: 0xRRGGBB.
uint32_t HeatColour(int percent);
