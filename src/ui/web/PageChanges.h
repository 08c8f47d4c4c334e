// What the program writes into the elements of a page, gathered so that it arrives as one script.
#pragma once
#include "ui/web/PageValue.h"

class TPageChanges {
public:
  /// Any property of the element with this id: "value", "checked", "disabled", "title" ...
  TPageChanges &Set(std::string_view id, std::string_view property, const TPageValue &value) {
    list_.append(QJsonArray{TPageValue(id).Json(), TPageValue(property).Json(), value.Json()});
    return *this;
  }
  TPageChanges &Value(std::string_view id, const TPageValue &value) { return Set(id, "value", value); }
  TPageChanges &Checked(std::string_view id, bool checked) { return Set(id, "checked", checked); }
  TPageChanges &Enabled(std::string_view id, bool enabled) { return Set(id, "disabled", !enabled); }
  TPageChanges &Shown(std::string_view id, bool shown) { return Set(id, "hidden", !shown); }
  TPageChanges &Text(std::string_view id, std::string_view text) { return Set(id, "textContent", text); }
  /// What comes from outside is escaped in it (EscapeHtml).
  TPageChanges &Html(std::string_view id, std::string_view html) { return Set(id, "innerHTML", html); }

  struct TOption {
    std::string value, text;
  };
  /// The entries of a select. Those whose value begins with "-" belong to the page and stay, behind the new ones.
  TPageChanges &Options(std::string_view id, const std::vector<TOption> &options) {
    QJsonArray list;
    for (const auto &option : options)
      list.append(QJsonArray{TPageValue(option.value).Json(), TPageValue(option.text).Json()});
    return Set(id, "options", QJsonValue(list));
  }

  bool IsEmpty() const { return list_.isEmpty(); }
  const QJsonArray &Json() const { return list_; }
  void Append(const TPageChanges &later) {
    for (const auto &change : later.list_) list_.append(change);
  }

private:
  QJsonArray list_;
};
