#include "app/MainForm.h"
#include <QApplication>

int main(int argc, char **argv) {
  QApplication application(argc, argv);
  TMainForm window;
  window.show();
  return application.exec();
}
