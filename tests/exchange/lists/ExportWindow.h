// Goes through the window for exports like a person.
#pragma once
#include "base/Files.h"
#include "shared/Charsets.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include <QCheckBox>
#include <QComboBox>

inline void Choose(QWidget &window, const char *name, int index) {
  if (const auto box = static_cast<QComboBox *>(Find(window, name))) {
    box->setCurrentIndex(index);
    emit box->activated(index);
  }
}

/// From the page of the format on, into a new CSV file.
inline void ExportCsv(QWidget &window, const std::string &file) {
  constexpr int csv = 1;
  DeleteFile(file);
  Choose(window, "FormatCombo", csv);
  Click(window, "BtnOK");
  EXPECT_TRUE(WaitUntil([&] { return Find(window, "FileNameEdit")->isVisible(); }));
  TypeInto(window, "FileNameEdit", file.c_str());
  Click(window, "BtnOK");
}

inline std::string ExportedText(const std::string &file) { return DecodeText(ReadFile(file).substr(2), 1200); }
