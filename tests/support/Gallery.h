// Pictures of windows as people see them, to look at: in each language, light and dark.
#pragma once
#include "support/OffscreenProgram.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include <QApplication>
#include <QDir>
#include <QKeyEvent>
#include <QTimer>
#include <QWidget>
#include <functional>
#include <memory>

/// `wait`: milliseconds until the window has drawn all.
inline void Save(QWidget &widget, const QString &path, int wait = 400) {
  WaitUntil([] { return false; }, wait);
  widget.grab().save(path);
}

/// Makes a picture of each box that the work opens. The last one is closed, the others get the answer that they propose.
inline void SaveBoxes(const QString &path, int boxes, const std::function<void()> &work) {
  const auto context = std::make_unique<QObject>();
  const std::function<void(int)> next = [&](int number) {
    QTimer::singleShot(500, context.get(), [&, number] {
      QWidget *const box = QApplication::activeModalWidget();
      if (!box) return next(number);
      Save(*box, path + (number > 1 ? QString::number(number) : "") + ".png", 100);
      if (number == boxes) return void(box->close());
      next(number + 1);
      QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
      QApplication::sendEvent(box, &press);
    });
  };
  next(1);
  work();
}

/// `take` makes the pictures; `folder` begins the name of each, `own` is a folder on the disk for what it needs besides.
using TTakePictures = std::function<void(TWindowWorkspace &windows, const QString &folder, const std::string &own)>;

/// The main function of a gallery: its argument is the folder for the pictures.
inline int MakeGallery(int argc, char **argv, const TTakePictures &take) {
  if (argc < 2) return 1;
  const TOffscreenProgram program(argc, argv);
  QDir().mkpath(argv[1]);
  for (const auto language : {"fr", "us", "de", "es"})
    for (const auto &[scheme, name] : {std::pair(Scheme::Light, "light"), std::pair(Scheme::Dark, "dark")}) {
      SetScheme(scheme);
      const std::string own = program.Home / (std::string(language) + name + "/");
      QDir().mkpath(QString::fromStdString(own));
      TWindowWorkspace windows(own, language);
      take(windows, QString("%1/%2-%3-").arg(argv[1], language, name), own);
    }
  return 0;
}
