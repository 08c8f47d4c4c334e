// What the recipients page shows while the campaign has nobody: the ways to bring people in.
#pragma once
#include "ui/EmptyCard.h"

class TEmptyList : public TEmptyCard {
  Q_OBJECT
public:
  TEmptyList();

signals:
  void ImportWanted();
  void SourceWanted();
  void PasteWanted();
  void InsertWanted();
};
