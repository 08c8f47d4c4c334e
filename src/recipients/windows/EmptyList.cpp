/*
 * Fills a card with four buttons and turns the click on each into a signal of its own; what
 * happens then is up to whoever connects to it.
 */
#include "recipients/windows/EmptyList.h"
#include <QPushButton>

TEmptyList::TEmptyList() : TEmptyCard("users-three") {
  const auto add = [this](const char *name, const char *icon, void (TEmptyList::*signal)()) {
    connect(AddButton(name, icon), &QPushButton::clicked, this, signal);
  };
  add("BtnEmptyImport", "file-csv", &TEmptyList::ImportWanted);
  add("BtnEmptySource", "download-simple", &TEmptyList::SourceWanted);
  add("BtnEmptyPaste", "clipboard", &TEmptyList::PasteWanted);
  add("BtnEmptyInsert", "user-plus", &TEmptyList::InsertWanted);
}
