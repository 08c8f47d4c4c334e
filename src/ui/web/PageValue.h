// A value on its way between a page's script and the program: a text, a number, true or false, a list or nothing.
#pragma once
#include <QJsonArray>
#include <QJsonObject>
#include <QJsonValue>
#include <string>
#include <string_view>
#include <vector>

class TPageValue {
public:
  TPageValue() = default;
  TPageValue(bool value) : json_(value) {}
  TPageValue(int value) : json_(value) {}
  TPageValue(int64_t value) : json_(qint64(value)) {}
  TPageValue(double value) : json_(value) {}
  TPageValue(const char *text) : json_(QString::fromUtf8(text)) {}
  TPageValue(const std::string &text) : json_(QString::fromStdString(text)) {}
  TPageValue(std::string_view text) : json_(QString::fromUtf8(text.data(), qsizetype(text.size()))) {}
  TPageValue(const std::vector<std::string> &texts) {
    QJsonArray list;
    for (const auto &text : texts) list.append(QString::fromStdString(text));
    json_ = list;
  }
  TPageValue(const QJsonValue &json) : json_(json) {}

  /// Numbers and truth values are written as a script would.
  std::string Text() const { return json_.toVariant().toString().toStdString(); }
  double Number() const { return json_.isString() ? json_.toString().toDouble() : json_.toDouble(); }
  int Integer() const { return int(Number()); }
  bool Flag() const { return json_.isBool() ? json_.toBool() : Number() != 0; }
  bool IsEmpty() const { return json_.isNull() || json_.isUndefined(); }
  const QJsonValue &Json() const { return json_; }

private:
  QJsonValue json_;
};
