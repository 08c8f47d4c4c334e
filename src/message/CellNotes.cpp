#include "message/CellNotes.h"
#include "message/HtmlTokens.h"
#include "shared/Strings.h"

bool BeginsNote(std::string_view name, std::string_view tag) {
  return name == "comment" || (name == "a" && PosFromNoCase("comment-indicator", tag) != tag.npos);
}

std::string WithoutNotes(std::string_view html) {
  if (PosFromNoCase("<comment", html) == html.npos) return std::string(html);
  std::string out, note; // the name of the element whose end is awaited
  for (const THtmlToken &token : HtmlTokens(html)) {
    const std::string_view text = html.substr(token.From, token.To - token.From);
    if (note.empty() && token.Kind == HtmlTokenKind::OpeningTag && BeginsNote(token.Name, text)) note = token.Name;
    if (note.empty()) out += text;
    else if (token.Kind == HtmlTokenKind::ClosingTag && token.Name == note) note.clear();
  }
  return note.empty() ? out : std::string(html); // one without an end would take the rest of the page with it
}
