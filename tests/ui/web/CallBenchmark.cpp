// What a call of a page into the program costs, beside reading a value from the page.
//   PROGRAM_FOLDER=build/bin/ build/benchmarks/ui_web_benchmark
#include "support/WaitUntil.h"
#include "ui/web/IE4WebBrowser.h"
#include <QApplication>
#include <QElapsedTimer>
#include <cstdio>

int main(int argc, char **argv) {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  QApplication application(argc, argv);
  TIE4WebBrowser browser(PageKind::Program);
  const auto external = std::make_shared<TIEExternalAutoObject>();
  external->AddMethod("Get", [](TPageCall &call) { return call[0]; });
  external->AddAskingMethod("Ask", [](TPageCall &call) { return call[0]; });
  browser.SetExternal(external);
  // The scripts need a page of the program, not its content, so a style sheet will do.
  browser.Navigate2("look.css");

  constexpr int Calls = 200;
  // Times the calls with the page's own clock, within a single script, so the way to the page and
  // back isn't counted. A duration is never negative, so -1 means that no answer has come.
  const auto inPage = [&](const std::string &call) {
    double time = -1;
    browser.RunScript("(() => { const t = performance.now(); for (let i = 0; i < " + std::to_string(Calls) + "; ++i) " +
                          call + "; return performance.now() - t; })()",
                      [&](const TPageValue &result) { time = result.Number(); });
    WaitUntil([&] { return time >= 0; });
    return time / Calls;
  };
  // The first round is thrown away, so that what happens only once doesn't count for either
  // method.
  inPage("external.Get('warm')");
  const double get = inPage("external.Get('text')"), ask = inPage("external.Ask('text')");

  QElapsedTimer clock;
  clock.start();
  // Each reading waits for its answer before the next begins, so this is the time of a full round
  // trip.
  for (int i = 0; i < Calls; ++i) {
    bool answered = false;
    browser.RunScript("1", [&](const TPageValue &) { answered = true; });
    while (!answered) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
  }
  // Nanoseconds to milliseconds, then for one call: 400000000 ns over 200 calls are 2 ms.
  const double read = double(clock.nsecsElapsed()) / 1e6 / Calls;
  std::printf("%d calls each, milliseconds a call:\n  method %.2f\n  asking method %.2f\n  reading from the page %.2f "
              "(method / reading: %.2f)\n",
              Calls, get, ask, read, get / read);
}
