/*
 * Builds and edits HTML as plain strings, searching for tags without parsing the page, and
 * converts font sizes and colours for it.
 */
#include "shared/Html.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
#include <fmt/format.h>

std::string HtmlToText(std::string_view text) {
  std::string html;
  for (size_t at = 0; at < text.size(); ++at) {
    switch (text[at]) {
    case '&': html += "&amp;"; break;
    case '<': html += "&lt;"; break;
    case '>': html += "&gt;"; break;
    case '"': html += "&quot;"; break;
    // Takes the LF of a CR LF along, so that the pair gives one line break.
    case '\r': at += text.substr(at + 1, 1) == "\n"; [[fallthrough]];
    case '\n': html += "<BR>"; break;
    default: html += text[at];
    }
  }
  return html;
}

void AddLnToStr(std::string &text, std::string_view line, bool html) {
  text.append(line).append(html ? "<BR>" : "\r\n");
}

void AddMetaCharset(std::string &html, std::string_view charset) {
  // Looks through the META tags one after the other; one that names a charset, whichever it is,
  // leaves the page unchanged.
  for (size_t at = 0; (at = PosFromNoCase("<META ", html, at)) != std::string::npos; ++at)
    if (PosFromNoCase("charset=", html, at, html.find('>', at)) != std::string::npos) return;
  if (const size_t head = PosFromNoCase("</HEAD>", html); head != std::string::npos)
    html.insert(head,
                "<META content=\"text/html; charset=" + StringToHtml(charset) + "\" http-equiv=Content-Type>\r\n");
}

int DeleteTagContaining(std::string_view text, std::string &html) {
  const size_t start = PosFromNoCase("<" + std::string(text), html);
  const size_t end = start == std::string::npos ? start : html.find('>', start);
  // A tag that isn't closed stays, and counts as none.
  if (end == std::string::npos) return 0;
  const size_t lineEnd = std::string_view(html).substr(end + 1).starts_with("\r\n") ? 2 : 0;
  html.erase(start, end + 1 + lineEnd - start);
  return 1;
}

// 48 is half of 96 and rounds to the nearest point: 13 pixels give 984 / 96 = 10.
int FontSizePx2Pt(int pixels) { return (pixels * 72 + 48) / 96; }

std::string ColorToHtml(uint32_t colour) {
  // 0x112233 gives "#332211"; the top byte is ignored.
  return fmt::format("#{:02x}{:02x}{:02x}", colour & 0xFF, colour >> 8 & 0xFF, colour >> 16 & 0xFF);
}

uint32_t ToLongword(uint32_t colour) { return 0xFF000000 | colour; }
