#include "launch/LaunchLog.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

void TLaunchLog::Title(std::string_view key) { AddMessage(Loc(key), true); }

void TLaunchLog::Line(const std::string &text) { AddMessage(text, false); }

void TLaunchLog::Detail(const std::string &text) {
  if (!text.empty()) AddMessage("   >" + text, false);
}

void TLaunchLog::Failure(const std::string &text) {
  ++failures_;
  Detail(text);
}

void TLaunchLog::News(const std::string &text) {
  hasNews_ = true;
  Detail(text);
}

static std::string OnOneLine(std::string text) {
  for (const char *lineEnd : {"\r\n", "\n", "|"}) text = Replace(text, lineEnd, " "); // servers and files say anything
  return text;
}

void TLaunchLog::Doing(int64_t done, int64_t total, const std::string &text) {
  const std::string share = total > 0 ? LocFormat("qsPercentOf", static_cast<int>(done * 100 / total)) : "";
  if (!text.empty() || !share.empty())
    emit Does(QString::fromStdString("   >" + OnOneLine(text) + (text.empty() || share.empty() ? "" : " ") + share));
}

void TLaunchLog::AddMessage(std::string text, bool isTitle) {
  text = OnOneLine(std::move(text));
  if (!text_.empty()) text_ += "\r\n";
  text_ += isTitle ? text : "  " + text;
  emit Added(QString::fromStdString(text), isTitle);
}
