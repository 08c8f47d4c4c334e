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

void TLaunchLog::AddMessage(std::string text, bool isTitle) {
  for (const char *lineEnd : {"\r\n", "\n", "|"}) text = Replace(text, lineEnd, " "); // servers and files say anything
  if (!text_.empty()) text_ += "\r\n";
  text_ += isTitle ? text : "  " + text;
  emit Added(QString::fromStdString(text), isTitle);
}
