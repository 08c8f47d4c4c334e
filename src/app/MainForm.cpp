#include "app/MainForm.h"

TMainForm::TMainForm() {
  setObjectName("MainForm");
  setWindowTitle("Tovarelle");
  resize(1024, 738);
}
