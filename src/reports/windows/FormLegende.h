// What the pictures of the results mean, and what an opening can and can't tell. It stays open beside the main window.
#pragma once
#include "ui/TradForm.h"

class TFormLegende : public TTradForm {
  Q_OBJECT
public:
  explicit TFormLegende(QWidget *owner);
};
