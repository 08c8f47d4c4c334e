// The message laid out and painted out of sight, with the places of its links: people see in the report where was clicked.
// Nothing in the message runs, and nothing is fetched from the network.
#pragma once
#include "reports/statistics/HotZones.h"
#include "ui/web/IE4WebBrowser.h"
#include <QImage>
#include <functional>
#include <memory>
#include <string>
#include <vector>

struct TPaintedMessage {
  QImage Picture; // none when the message could not be shown in time
  std::vector<TFoundLink> Links;
};

/// A page with the files that it may show: those of some folders, and pictures at relative addresses.
struct TMessageToPaint {
  std::string Html;
  std::vector<std::string> Folders;
  TContent Files;
};

class TMessagePicture {
public:
  /// Calls back in any case, unless this object goes before; without HTML at once.
  void Take(const TMessageToPaint &message, std::function<void(TPaintedMessage)> then);
  int TimeLimit = 10'000; // milliseconds; a message that takes longer has no picture

private:
  void Paint();
  void End();
  std::unique_ptr<TIE4WebBrowser> browser_;
  std::function<void(TPaintedMessage)> then_;
  TPaintedMessage message_;
};

/// Colours the places of the links and writes "HotZones.bmp", at most 350 wide, with a sharper ".png" beside it. Gives the
/// places for the page.
std::vector<THotspotRect> WriteHotZones(const TPaintedMessage &message, const TReportFigures &figures,
                                        const std::string &folder);
