// The header that a scored message gets: its own fields, the subject with a tag when it is bad, and the state lines.
// A second run finds the subject that it had before in "X-SPAM-SUBJECT".
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"
#include <algorithm>
#include <cstring>

namespace {

// LongestTag cuts the tag before it is cleaned. LongestCause and LongestSubject cut the cleaned
// text and leave the field name out of the count.
constexpr size_t LineWidth = 72, LongestTag = 100, LongestCause = 512, LongestSubject = 256;
constexpr std::string_view LineEnd = "\r\n";

/// A line break or another control character inside would forge further lines.
std::string OneLine(std::string_view text) {
  std::string line(text);
  // The cast matters where char is signed: a byte from 0x80 up would be negative there and pass
  // for a control character. One space replaces one byte, so the length stays.
  std::replace_if(
      line.begin(), line.end(), [](char c) { return (static_cast<uint8_t>(c) < ' ' && c != '\t') || c == 0x7F; }, ' ');
  return line;
}

/// Breaks a long field between its words.
std::string Wrap(TBlock field) {
  std::string line;
  size_t width = 0;
  TBlock word;
  // A break comes only once the line has reached 72, so the last word may stick out: at width 70 a
  // word of 10 makes 81, and the next word starts a new line. The tab there marks it as a
  // continuation of the same field.
  for (BlockFirstAtom(field, word, cbBlank); IsNotEmptyBlock(word); BlockFirstAtom(field, word, cbBlank)) {
    if (line.empty()) {
      width = static_cast<size_t>(word.Len);
    } else if (width >= LineWidth) {
      line.append(LineEnd).append("\t");
      width = static_cast<size_t>(word.Len) + 1;
    } else {
      line += ' ';
      width += static_cast<size_t>(word.Len) + 1;
    }
    line += word.View();
  }
  return line;
}

} // namespace

std::vector<std::string> TlsMsg::StateHeaderLines(const char *subjectTag, bool withCause) {
  ParseHeader();
  TBlock tagText, subject;
  PCharToBlock(subjectTag, tagText);
  const bool bad = SpamState.State != lsClean && IsNotEmptyBlock(tagText);
  const std::string tag = OneLine(tagText.View().substr(0, LongestTag));
  ReadUntaggedSubject(subject, tag);
  const std::string untagged = OneLine(subject.View()), shown = (bad ? tag : std::string()) + untagged;

  std::vector<std::string> lines;
  bool hasSubject = false;
  // Fields keep their order, but old "x-spam-" ones drop out, so that a second run replaces the
  // state lines instead of piling them up.
  for (TBlock field : Mime.Fields) {
    if (BlockBeginByStr(field, "subject:")) {
      lines.push_back("subject: " + shown);
      hasSubject = true;
    } else if (!BlockBeginByStr(field, "x-spam-")) {
      lines.push_back(static_cast<size_t>(field.Len) < LineWidth ? OneLine(field.View()) : Wrap(field));
    }
  }
  if (bad && !hasSubject) lines.push_back("Subject: " + tag);
  lines.push_back("X-SPAM-STATE: " + std::to_string(SpamState.State));
  lines.push_back("X-SPAM-SCORE: " + std::to_string(SpamState.Score));
  if (withCause && !SpamState.Cause.empty())
    lines.push_back("X-SPAM-CAUSE: " + OneLine(SpamState.Cause).substr(0, LongestCause));
  if (bad) lines.push_back("X-SPAM-SUBJECT: " + untagged.substr(0, LongestSubject));
  lines.push_back("X-SPAM-AGENT: " + OneLine(SpamState.Agent));
  return lines;
}

// Returns the number of bytes written, with no closing null. The first test also keeps a negative
// capacity out of the unsigned arithmetic.
int32_t TlsMsg::BuildStateHeader(char *buffer, int32_t capacity, const char *subjectTag, bool withCause) {
  if (!buffer || capacity < static_cast<int32_t>(LineEnd.size())) return 0;
  const size_t room = static_cast<size_t>(capacity) - LineEnd.size();
  size_t length = 0;
  const auto write = [&](std::string_view text) {
    std::memcpy(buffer + length, text.data(), text.size());
    length += text.size();
  };
  for (const std::string &line : StateHeaderLines(subjectTag, withCause)) {
    // A line that does not fit is left out whole, and shorter ones after it may still get in. With
    // a capacity of 50 the room is 48, so a line of 46 just fits and the last break fills the
    // buffer.
    if (length + line.size() + LineEnd.size() > room) continue;
    write(line);
    write(LineEnd);
  }
  write(LineEnd);
  return static_cast<int32_t>(length);
}

std::string TlsMsg::StateHeader(const char *subjectTag, bool withCause) {
  std::string header;
  for (const std::string &line : StateHeaderLines(subjectTag, withCause)) header.append(line).append(LineEnd);
  return header.append(LineEnd);
}
