// Draws the pictures by which the gallery shows templates: a page as on a desktop, at most three times as high as wide,
// 450 pixels wide with 256 colours. One page after the other; nothing waits for them. Pages may be anybody's: no script
// runs, no server is asked, and no file is read outside of the template's folder.
#pragma once
#include "jobs/Jobs.h"
#include "ui/web/IE4WebBrowser.h"
#include <QObject>
#include <deque>
#include <functional>
#include <memory>
#include <string>

class TThumbnailMaker : public QObject {
  Q_OBJECT
public:
  explicit TThumbnailMaker(TJobs &jobs) : jobs_(jobs) {}
  ~TThumbnailMaker() override;

  /// `picture` is the file to write. Its folder is made.
  void Add(const std::string &page, const std::string &picture);
  bool IsBusy() const { return browser_ || !pending_.empty() || job_.Running() || isStarting_; }
  /// `isMade` is false for a page that can't be drawn, or a folder that can't be written.
  std::function<void(const std::string &picture, bool isMade)> OnMade;

private:
  struct TPending {
    std::string Page, Picture;
  };
  void NextThumb();
  void CalcBrowserThumb();
  void Take(const QImage &page);
  /// While the next page is drawn.
  void WritePicture();
  void StartNext();
  /// No picture comes of this page.
  void GiveUp();

  TJobs &jobs_;
  std::deque<TPending> pending_;
  TPending now_;
  std::unique_ptr<TIE4WebBrowser> browser_;
  QImage drawn_;        // waits until the picture before it is written
  std::string picture_; // its file
  TJobHandle job_;
  bool isStarting_ = false;
};
