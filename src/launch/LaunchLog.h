// What the jobs of the start tell, line by line, for their window and for whoever helps when something went wrong.
#pragma once
#include <QObject>
#include <cstdint>
#include <string>
#include <string_view>

class TLaunchLog : public QObject {
  Q_OBJECT
public:
  /// Of a job; a language key.
  void Title(std::string_view key);
  void Line(const std::string &text);
  /// What came of the line before.
  void Detail(const std::string &text);
  /// The same for what went wrong.
  void Failure(const std::string &text);
  /// The same for what people may want to read.
  void News(const std::string &text);

  /// What happens just now: a line that is seen until the next one comes, and kept nowhere.
  void Doing(int64_t done, int64_t total, const std::string &text);

  /// All lines since the program began, with CR LF between.
  const std::string &Text() const { return text_; }
  int Failures() const { return failures_; }
  bool HasNews() const { return hasNews_ || failures_ > 0; }

signals:
  void Added(const QString &line, bool isTitle);
  void Does(const QString &line);

private:
  void AddMessage(std::string text, bool isTitle);
  std::string text_;
  int failures_ = 0;
  bool hasNews_ = false;
};
