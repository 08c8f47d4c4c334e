// Lets a person point at one column of the list.
#pragma once
#include "ui/TradForm.h"
#include <optional>
#include <vector>

class QListWidget;

class TFSelectColumnDest : public TTradForm {
  Q_OBJECT
public:
  TFSelectColumnDest(const std::vector<std::string> &captions, const std::string &message, const std::string &caption);
  /// The index of the caption; none when the person gives up.
  std::optional<int> Execute();

private:
  QListWidget *columns_;
};
