/*
 * Turns pages into small palette PNG files. Add queues a page, and StartNext lets NextThumb load
 * it into a browser of its own; then the page is pictured, measured by a script, cropped and
 * handed to a job that shrinks and writes it. While that job runs the next page is already loaded,
 * and `drawn_` holds at most one picture that waits for its turn to be written. A page that fails
 * on the way to its picture ends in GiveUp, which reports it and goes on with the next.
 */
#include "templates/windows/ThumbnailMaker.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "composition/pictures/PalettePng.h"
#include "composition/pictures/Quantize.h"
#include "composition/pictures/Resample.h"
#include "shared/Programs.h"
#include "shared/TextImport.h"
#include <QTimer>
#include <QWebEngineSettings>
#include <algorithm>
#include <filesystem>
#include <stop_token>
#include <utility>

namespace {

constexpr int PageWidth = 800, LowView = 60, TimeLimit = 15'000;
constexpr int PictureWidth = 450, LeastPageWidth = 320, HighestTimesWidth = 3;

/// Where the page shows something: pages hold less than the view is wide when they don't care for it. What has its own
/// background across the view counts.
constexpr const char *ExtentOfPage = R"((() => {
  const box = [1e9, 1e9, 0, 0];
  const add = r => { if (r.width > 1 && r.height > 1) {
    box[0] = Math.min(box[0], r.left + scrollX); box[1] = Math.min(box[1], r.top + scrollY);
    box[2] = Math.max(box[2], r.right + scrollX); box[3] = Math.max(box[3], r.bottom + scrollY); } };
  const body = document.body;
  if (!body) return [];
  const whole = body.getBoundingClientRect();
  if (whole.width < innerWidth - 40) add(whole);
  for (const e of body.querySelectorAll('*')) add(e.getBoundingClientRect());
  const texts = document.createRange();
  texts.selectNodeContents(body);
  for (const r of texts.getClientRects()) add(r);
  return box[2] > box[0] ? box.map(Math.round) : [];
})())";

/// Takes the charset that fits best where people would be asked.
class TBestGuess : public TAsk {
public:
  TAnswer Ask(const TQuestion &) override { return {.button = Modal::Yes}; }
  TTextAnswer AskText(const TTextQuestion &) override { return {}; }
  std::optional<int> AskChoice(const TChoiceQuestion &question) override { return question.chosen; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return {}; }
  bool AskCredentials(TCredentials &) override { return false; }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &) override {}
};

/// The file that the page names, if it lies in the folder, also when links are followed.
std::optional<TContentFile> FileOfPage(const std::string &folder, const std::string &path) {
  std::error_code error;
  const std::string file = std::filesystem::canonical(folder + path, error).string();
  // The links are resolved before the comparison, so a link that leads out of the folder is
  // refused. The slash at the end keeps "/a/bc" from passing as a part of "/a/b". `error` is
  // looked at twice because the second call sets it anew.
  if (error || !IsInside(file, std::filesystem::canonical(folder, error).string() + "/") || error) return {};
  if (!FileExists(file)) return {};
  try {
    return TContentFile{NewExtToMimeType(ExtensionOf(file)), ReadFile(file)};
  } catch (const EFileError &) {
    return {};
  }
}

// Cuts the page to what it shows, with a small margin; without a usable extent it stays whole. For
// a box of 20, 5, 600, 1000 on a page of 800 x 1200, the margin is 8, the width 600 - 20 + 16 =
// 596 and the bottom 1005, so the cut runs from 12 to 608.
QRect RectOf(const TPageValue &extent, QSize page) {
  const QJsonArray box = extent.Json().toArray();
  if (box.size() != 4) return QRect(QPoint(), page);
  // As much room on the right as the page has on its left.
  const int left = std::clamp(box[0].toInt(), 0, page.width() - 1), margin = std::min(left, 8);
  const int width = std::max(box[2].toInt() - left + 2 * margin, LeastPageWidth);
  const int bottom = box[3].toInt() + std::min(std::max(box[1].toInt(), 0), 8);
  return QRect(left - margin, 0, width, std::max(bottom, 1)).intersected(QRect(QPoint(), page));
}

void MakePicture(const QImage &page, const std::string &file, const std::stop_token &stop) {
  // A page of 800 x 1600 becomes 450 x 900; a very flat one still gets one row.
  const int height = std::max(1, page.height() * PictureWidth / page.width());
  const std::string png = WritePalettePng(QuantizePicture(LanczosResize(page, {PictureWidth, height})));
  if (stop.stop_requested()) throw EAbort(); // its folder may be gone
  ForcePath(FolderOf(file));
  WriteFile(file, png);
}

} // namespace

TThumbnailMaker::~TThumbnailMaker() = default;

void TThumbnailMaker::Add(const std::string &page, const std::string &picture) {
  pending_.push_back({page, picture});
  StartNext();
}

void TThumbnailMaker::StartNext() {
  // One page at a time: nothing starts while a browser is open, a start is due already, or a drawn
  // picture still waits for the job.
  if (browser_ || isStarting_ || !drawn_.isNull() || pending_.empty()) return;
  isStarting_ = true;
  // Goes through the event loop, so Add returns at once and a row of failing pages doesn't nest
  // calls. `isStarting_` keeps a second Add from setting a second timer.
  QTimer::singleShot(0, this, &TThumbnailMaker::NextThumb);
}

void TThumbnailMaker::NextThumb() {
  isStarting_ = false;
  now_ = pending_.front();
  pending_.pop_front();
  std::optional<std::string> html;
  try {
    TBestGuess guess;
    html = StreamConvertCodePageToUnicode(ReadFile(now_.Page), true, guess);
  } catch (const EFileError &) {
  }
  if (!html) return GiveUp();
  browser_ = std::make_unique<TIE4WebBrowser>(PageKind::Content);
  browser_->settings()->setAttribute(QWebEngineSettings::ShowScrollBars, false);
  browser_->resize(PageWidth, LowView); // a picture is never lower than its view
  // The timer belongs to this browser and goes with it, so a late limit can't hit the page after
  // it.
  QTimer::singleShot(TimeLimit, browser_.get(), [this] { GiveUp(); });
  browser_->ShowHtml(*html, {},
                     [folder = FolderOf(now_.Page)](const std::string &path) { return FileOfPage(folder, path); });
  browser_->WhenReady([this](bool loaded) { loaded ? CalcBrowserThumb() : GiveUp(); });
}

void TThumbnailMaker::CalcBrowserThumb() {
  browser_->TakePicture(PageWidth, [this](const QImage &page) {
    // The time limit may have let the browser go before the answer came.
    if (!browser_) return;
    page.isNull() ? GiveUp() : Take(page);
  });
}

void TThumbnailMaker::Take(const QImage &page) {
  browser_->RunScript(ExtentOfPage, [this, page](const TPageValue &extent) {
    if (!browser_) return;
    const double pixels = page.devicePixelRatio();
    QRect shown = RectOf(extent, (QSizeF(page.size()) / pixels).toSize());
    // A cut 596 wide keeps at most 1788 rows.
    shown.setHeight(std::min(shown.height(), HighestTimesWidth * shown.width()));
    QImage cut =
        page.copy(QRect((QPointF(shown.topLeft()) * pixels).toPoint(), (QSizeF(shown.size()) * pixels).toSize()));
    cut.setDevicePixelRatio(1);
    drawn_ = cut.convertToFormat(QImage::Format_RGB32);
    picture_ = now_.Picture;
    // This runs in a callback of the browser, so it is deleted later and not under its own feet.
    // The empty `browser_` is what lets StartNext go on.
    browser_.release()->deleteLater();
    // Otherwise the end of the running job finds `drawn_` filled and writes it.
    if (!job_.Running()) WritePicture();
  });
}

void TThumbnailMaker::WritePicture() {
  // Emptying `drawn_` here frees the place for the next page, which StartNext below may load at
  // once. The file name is copied because `picture_` changes with the next page.
  job_ = jobs_.Start<bool>(
      [shown = std::exchange(drawn_, {}), file = picture_](TJob &job, bool &isMade) {
        try {
          MakePicture(shown, file, job.Stop());
          isMade = true;
        } catch (const ETovarelle &) { // the gallery shows the template without a picture
        }
      },
      {.OnEnd = [this, file = picture_](bool &isMade) {
        if (!drawn_.isNull()) WritePicture();
        if (OnMade) OnMade(file, isMade);
      }});
  StartNext();
}

void TThumbnailMaker::GiveUp() {
  if (browser_) browser_.release()->deleteLater();
  StartNext();
  // StartNext has only set a timer, so `now_` still names the page that failed.
  if (OnMade) OnMade(now_.Picture, false);
}
