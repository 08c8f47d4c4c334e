#include "ui/RichText.h"
#include <QRegularExpression>

QString RichText(const QString &text) {
  static const QRegularExpression link("<link>(.*?)</link>", QRegularExpression::CaseInsensitiveOption |
                                                                 QRegularExpression::DotMatchesEverythingOption);
  static const QRegularExpression color("<color\\s*=\\s*\"?([#\\w]+)\"?\\s*>", QRegularExpression::CaseInsensitiveOption);
  static const QRegularExpression colorEnd("</color>", QRegularExpression::CaseInsensitiveOption);
  QString html = text;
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
    case '|': safe += "&#124;"; break;
    default: safe += c;
    }
  return safe;
}
