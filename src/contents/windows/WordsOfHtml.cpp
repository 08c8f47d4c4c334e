#include "contents/windows/WordsOfHtml.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlTokens.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include <QRegularExpression>
#include <algorithm>
#include <array>

namespace {

bool EndsLine(const THtmlToken &token) {
  constexpr std::array blocks = {"p", "div", "li", "td", "th", "tr", "blockquote", "h1", "h2", "h3", "h4", "h5", "h6"};
  return token.Kind == HtmlTokenKind::ClosingTag ? std::ranges::find(blocks, token.Name) != blocks.end()
                                                 : token.Kind == HtmlTokenKind::OpeningTag && token.Name == "br";
}

bool IsLinkTag(std::string_view source, std::string_view start) {
  return BeginsNoCase(source, start) && source.substr(start.size()).find_first_of(" \t\r\n>") == 0;
}

} // namespace

TWordsOfHtml::TWordsOfHtml(const std::string &html) {
  const QRegularExpression blanks("[ \\t\\r\\n]+"); // others are meant
  bool isLineStart = true;
  for (const THtmlToken &token : HtmlTokens(html)) {
    TPart part{html.substr(token.From, token.To - token.From)};
    if (token.Kind == HtmlTokenKind::Text) {
      part.Words = QString::fromStdString(DecodeEntities(part.Source)).replace(blanks, " ");
      if (isLineStart && part.Words.startsWith(' ')) part.Words.remove(0, 1);
      part.IsText = !part.Words.isEmpty();
      if (part.IsText) isLineStart = false;
    } else if (EndsLine(token) && !isLineStart) {
      part.Words = "\n";
      isLineStart = true;
    }
    hasPicture_ |= token.Name == "img";
    parts_.push_back(std::move(part));
  }
  for (auto part = parts_.rbegin(); part != parts_.rend() && !part->IsText; ++part) part->Words.clear();
}

QString TWordsOfHtml::Text() const {
  QString text;
  for (const TPart &part : parts_) text += part.Words;
  return text;
}

void TWordsOfHtml::Change(qsizetype at, qsizetype removed, const QString &added) {
  qsizetype start = 0;
  for (TPart &part : parts_) {
    const qsizetype length = part.Words.size(), from = std::clamp<qsizetype>(at - start, 0, length),
                    to = std::clamp<qsizetype>(at + removed - start, 0, length);
    start += length;
    if (from == to) continue;
    part.Words.remove(from, to - from);
    part.IsChanged = true;
    if (IsLinkTag(part.Source, "<br")) part.Source.clear();
  }
  if (!added.isEmpty()) Insert(at, added);
}

/// Words go on as the letter before them, but a link ends where it ended.
void TWordsOfHtml::Insert(qsizetype at, const QString &added) {
  const TPart words{"", added, true, true};
  qsizetype start = 0;
  for (auto part = parts_.begin(); part != parts_.end(); start += part++->Words.size()) {
    if (!part->IsText && !part->Words.isEmpty() && at == start)
      return void(parts_.insert(part, words)); // in an empty line
    if (!part->IsText || at > start + part->Words.size()) continue;
    const auto next = std::next(part);
    if (at == start && part != parts_.begin() && IsLinkTag(std::prev(part)->Source, "<a"))
      return void(parts_.insert(std::prev(part), words));
    if (at == start + part->Words.size() && next != parts_.end() && IsLinkTag(next->Source, "</a"))
      return void(parts_.insert(std::next(next), words));
    part->Words.insert(std::max<qsizetype>(at - start, 0), added);
    part->IsChanged = true;
    return;
  }
  parts_.push_back(words);
}

std::string TWordsOfHtml::Html() const {
  std::string html;
  for (const TPart &part : parts_)
    html += part.IsText && part.IsChanged ? HtmlToText(part.Words.toStdString()) : part.Source;
  return html;
}
