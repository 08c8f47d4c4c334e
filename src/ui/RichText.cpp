/*
 * Turns the program's small markup into HTML for Qt, and escapes foreign text so that it passes
 * through that step unchanged. Escaping has to come before the text is put into a marked-up one,
 * and RichText runs last.
 */
#include "ui/RichText.h"
#include <QRegularExpression>
#include <algorithm>

QString RichText(const std::string &text) {
  static const QRegularExpression link("<link>(.*?)</link>", QRegularExpression::CaseInsensitiveOption |
                                                                 QRegularExpression::DotMatchesEverythingOption);
  static const QRegularExpression color("<color\\s*=\\s*\"?([#\\w]+)\"?\\s*>",
                                        QRegularExpression::CaseInsensitiveOption);
  static const QRegularExpression colorEnd("</color>", QRegularExpression::CaseInsensitiveOption);
  auto html = QString::fromStdString(text);
  // "<link>x</link>" becomes an anchor to x that shows x. The shortest match is taken, so two
  // links in one text stay apart.
  html.replace(link, "<a href=\"\\1\">\\1</a>").replace(color, "<font color=\"\\1\">").replace(colorEnd, "</font>");
  return html.remove('\r').replace('\n', "<br>").replace('|', "<br>");
}

std::string EscapeHtml(std::string_view text) {
  std::string safe;
  for (const char c : text) switch (c) {
    case '<': safe += "&lt;"; break;
    case '>': safe += "&gt;"; break;
    case '&': safe += "&amp;"; break;
    case '"': safe += "&quot;"; break;
    // RichText would make a line break of a bare bar; as an entity it is shown as a bar.
    case '|': safe += "&#124;"; break;
    default: safe += c;
    }
  return safe;
}

std::string EscapeHtmlLines(std::string_view text) {
  std::string safe;
  while (true) {
    // Without a further bar this is the size, which ends the loop after the last piece. "a<|b"
    // gives "a&lt;|b".
    const auto end = std::min(text.find('|'), text.size());
    safe += EscapeHtml(text.substr(0, end));
    if (end == text.size()) return safe;
    safe += '|';
    text.remove_prefix(end + 1);
  }
}

QString PlainTip(const QString &text) {
  // Escaping goes first, or it would spoil the tags and entities added after it. Of two spaces one
  // becomes unbreakable, since HTML would merge them.
  return text.isEmpty() ? text : "<p>" + text.toHtmlEscaped().replace("\n", "<br>").replace("  ", "&nbsp; ") + "</p>";
}
