// What a person waits for on the map of a large campaign. Run by hand: build/benchmarks/map_benchmark [hits]
#include "reports/PlacedHits.h"
#include "reports/map/MapOptions.h"
#include "reports/map/windows/MapView.h"
#include "shared/Ciphers.h"
#include "support/OffscreenProgram.h"
#include <QImage>
#include <QTest>
#include <chrono>
#include <cstdio>

namespace {

// Uses the steady clock, which a change of the system's time doesn't disturb.
double Milliseconds(const std::function<void()> &work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

/// In their order.
std::vector<std::string> Keys(int count) {
  std::vector<std::string> keys;
  for (int i = 0; i < count; ++i) keys.push_back(lowercaseStringToMd5(std::to_string(i) + "@example.com"));
  // Sorted by the TRecipientKey made from each text, not by the text itself. From's result is
  // dereferenced unchecked, so each text has to be a valid key.
  std::ranges::sort(keys, {}, [](const std::string &key) { return *TRecipientKey::From(key); });
  return keys;
}

} // namespace

int main(int argc, char **argv) {
  // One person for every four hits, rounded up: 2,000,000 hits give 500,000 people and 5 hits give
  // 2. The rounding keeps index i / 4 within the keys for the last hits too.
  const int hits = argc > 1 ? std::atoi(argv[1]) : 2'000'000, people = (hits + 3) / 4;
  const TOffscreenProgram program(argc, argv);
  std::shared_ptr<const TMapData> map;
  // The map is loaded inside the measured work; everything below needs it.
  std::printf("read the map          %6.0f ms\n", Milliseconds([&] { map = TMapData::Shared(); }));

  std::vector<std::string> places;
  for (const TMapData::TTown &town : map->Towns) {
    char position[40];
    std::snprintf(position, sizeof position, "%.4f\t%.4f", town.Place.Latitude(), town.Place.X);
    const int region = map->Areas[static_cast<size_t>(town.Area)].Region;
    // The end of a result line, put together once per town so that the loop over the hits has only
    // to append it.
    places.push_back(town.Country + "\t" + map->Regions[static_cast<size_t>(region)].Name + "\t" + town.Name + "\t" +
                     position);
  }
  const std::vector<std::string> keys = Keys(people);
  std::string results;
  // Four hits in a row share a person and differ in the last digit of their time: hit 5 ends in 1
  // and belongs to keys[1]. Steps of 7919 scatter neighbouring hits over the towns. The product is
  // taken as size_t because two million times 7919 is far beyond an int.
  for (int i = 0; i < hits; ++i)
    results += "20241201120" + std::to_string(i % 4) + "\t" + keys[static_cast<size_t>(i) / 4] + "\t-1\t\t" +
               places[static_cast<size_t>(i) * 7919 % places.size()] + "\r\n";
  TPlacedHits placed(map);
  std::printf("place %d hits    %6.0f ms\n", hits, Milliseconds([&] { placed.AddResults(results, {}); }));

  TDataList list;
  AddContent(list, ContentKind::Email, "Email");
  AddContent(list, ContentKind::Md5, "MD5");
  // Every row has the same address, so people differ by the key in the second column alone.
  for (const std::string &key : keys) list.AddLine("somebody@example.com\t" + key);
  TRowView view(list, TRowView::Place::Second);
  TMapSelection selection(map);
  selection.SelectAll(true, "FR");
  std::printf("mark the French       %6.0f ms\n", Milliseconds([&] { placed.MarkTargeted(selection, view); }));
  // Shows how many were marked, without which the time above says little.
  std::printf("  %d of %d people\n", view.MarkedCount(), people);

  const TMapOptions options;
  TMapView widget(map, placed.Towns(), options);
  widget.resize(1100, 1000);
  widget.show();
  // Lets the events of showing and sizing pass before anything is painted.
  QCoreApplication::processEvents();
  QImage screen(widget.size(), QImage::Format_RGB32);
  const auto paint = [&] { widget.render(&screen); };
  // Painted once unmeasured, so that the cost of the very first picture doesn't fall into the next
  // figure.
  paint();
  std::printf("draw anew, %zu towns %4.0f ms\n", placed.Towns().Towns().size(), Milliseconds([&] {
                widget.ApplySettings();
                paint();
              }));
  widget.SetMouseMode(MouseMode::Move);
  QTest::mousePress(&widget, Qt::LeftButton, {}, {300, 300});
  double all = 0, most = 0;
  constexpr int Steps = 60;
  for (int i = 1; i <= Steps; ++i) {
    const double time = Milliseconds([&] {
      // Each step moves 8 to the right and 5 down from the press at 300, 300. The sixtieth ends at
      // 780, 600, still inside the widget of 1100 by 1000.
      QTest::mouseMove(&widget, QPoint(300 + 8 * i, 300 + 5 * i));
      paint();
    });
    all += time;
    // The slowest picture is kept as well, since a single halt would vanish in the average of
    // sixty.
    most = std::max(most, time);
  }
  std::printf("a picture in dragging %6.1f ms, at most %.1f ms\n", all / Steps, most);
}
