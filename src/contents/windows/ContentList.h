// The contents of one reference in their order, each with the beginning of its text and a mark when it needs care:
// nobody is told to read it, or a column that it asked for is gone.
#pragma once
#include "message/References.h"
#include <QListWidget>

class TContentList : public QListWidget {
  Q_OBJECT
public:
  explicit TContentList(const char *name);
  /// The captions are those that rules may name. Keeps what is chosen, by its name; else the first one is.
  void Show(const TReference *reference, const std::vector<std::string> &captions);
  std::string Selected() const; // empty without one
  /// Chooses one by its name, without a signal.
  void Select(const std::string &name);
};
