// One call of a page into the program, as its method sees it.
#pragma once
#include "ui/web/PageChanges.h"

class TPageCall {
public:
  explicit TPageCall(const QJsonObject &call) : arguments_(call["args"].toArray()), form_(call["form"].toObject()) {}

  /// The arguments in the script's order; one that was not given is empty. An element arrives as its id.
  TPageValue operator[](int index) const { return arguments_.at(index); }
  int Count() const { return int(arguments_.size()); }
  /// What a field of the page holds during the call: its value, or whether it is checked.
  TPageValue Field(std::string_view id) const { return form_[QString::fromUtf8(id.data(), qsizetype(id.size()))]; }

  /// Written into the page before its script goes on.
  TPageChanges Changes;

private:
  QJsonArray arguments_;
  QJsonObject form_;
};
