/*
 * Writes HTML anew token by token: tags are rebuilt with the chosen case and quotes, while text
 * and other tokens are copied as they are. TWriter first learns from `before` the line end, the
 * indentation and whether it starts on a blank line. Write then puts line breaks before block tags
 * and before the ends of containers, with depth_ and pre_ counting what is open since the start of
 * the part. Each TWriter is good for one Write, which moves its output out.
 */
#include "editor/FreshHtml.h"
#include "message/HtmlTokens.h"
#include "shared/Entities.h"
#include <algorithm>

namespace {

/// Blanks around these show nothing.
bool IsBlock(std::string_view name) {
  return IsOneOf(name,
                 {"html",  "head",  "body", "meta",       "title", "style",  "link", "div", "p",  "table", "tbody",
                  "thead", "tfoot", "tr",   "td",         "th",    "ul",     "ol",   "li",  "h1", "h2",    "h3",
                  "h4",    "h5",    "h6",   "blockquote", "hr",    "center", "form", "dl",  "dt", "dd"});
}

/// Those that hold only others, so that their end stands on a line of its own.
bool IsContainer(std::string_view name) {
  return IsOneOf(name, {"html", "head", "body", "table", "tbody", "thead", "tfoot", "tr", "ul", "ol", "dl"});
}

/// These would have no height without a character in them.
bool NeedsContent(std::string_view name) {
  return IsOneOf(name, {"p", "div", "td", "th", "li", "h1", "h2", "h3", "h4", "h5", "h6"});
}

// With `lower` false the text becomes upper case; it isn't left as it was. Only ASCII letters
// change, so the bytes of UTF-8 characters survive.
std::string Cased(std::string_view text, bool lower) {
  std::string out(text);
  // Flipping bit 32 turns "A" (65) into "a" (97) and back; the condition lets only letters of the
  // wrong case through.
  for (char &c : out)
    if (lower ? c >= 'A' && c <= 'Z' : c >= 'a' && c <= 'z') c = char(c ^ 32);
  return out;
}

/// "color: red; font-size: 10pt" with its property names in that case.
std::string Style(std::string_view style, bool lower) {
  std::string out;
  bool inName = true;
  int depth = 0; // "url(data:...;...)"
  char quote = 0;
  for (size_t i = 0; i < style.size(); ++i) {
    const char c = style[i];
    if (const size_t reference = c == '&' ? ReferenceSize(style.substr(i)) : 0) {
      out += style.substr(i, reference); // its ";" ends nothing
      // One less, because the loop adds one itself.
      i += reference - 1;
      continue;
    }
    // Only a colon or semicolon outside quotes and brackets switches between name and value. In
    // lower case "Color:Red;Top:0" becomes "color:Red;top:0", and the semicolon in "url(data:a;b)"
    // begins no new name.
    if (quote) quote = c == quote ? 0 : quote;
    else if (c == '"' || c == '\'') quote = c;
    else if (c == '(') ++depth;
    else if (c == ')') --depth;
    else if (c == ':' && depth == 0) inName = false;
    else if (c == ';' && depth == 0) inName = true;
    out += inName ? Cased(std::string_view(&c, 1), lower) : std::string(1, c);
  }
  return out;
}

// An empty value would leave nothing after the "=", and a slash at the end would touch the closing
// ">".
bool NeedsQuotes(std::string_view value) {
  return value.empty() || value.find_first_of(" \t\r\n\f\"'=<>`") != std::string_view::npos || value.back() == '/';
}

std::string Tag(std::string_view tag, const THtmlToken &token, const TSourceOptions &options) {
  const std::string name = Cased(token.Name, options.LowercaseElementNames);
  if (token.Kind == HtmlTokenKind::ClosingTag) return "</" + name + ">";
  std::string out = "<" + name;
  for (const THtmlAttribute &attribute : HtmlAttributes(tag)) {
    // The value is cut from the source with its character references intact, so it needs no
    // encoding when written back.
    std::string value(tag.substr(attribute.ValueFrom, attribute.ValueTo - attribute.ValueFrom));
    out += ' ' + Cased(attribute.Name, options.LowercaseAttributeNames);
    if (attribute.Name == "style") value = Style(value, options.LowercaseStylePropertyNames);
    // The quote of the source is kept, since the value may contain the other kind, as in
    // title='say "yes"'.
    const char quote = attribute.Quote ? attribute.Quote : '"';
    if (options.QuoteAttributeValues || NeedsQuotes(value))
      out.append("=").append(1, quote).append(value).append(1, quote);
    else out.append("=").append(value);
  }
  return out + ">";
}

class TWriter {
public:
  TWriter(const TSourceOptions &options, std::string_view before) : options_(options) {
    const size_t line = before.rfind('\n') + 1; // 0 without one
    // Nothing but blanks gives npos, which becomes the size. For "<td>" with a line end and four
    // blanks, line is 5 and text is 9: the indentation is 4 and the writer is at a line start.
    const size_t text = std::min(before.find_first_not_of(" \t", line), before.size());
    lineEnd_ = before.find("\r\n") != std::string_view::npos ? "\r\n" : "\n";
    indent_ = int(text - line);
    isLineStart_ = text == before.size();
  }

  std::string Write(std::string_view html) {
    const auto tokens = HtmlTokens(html);
    for (size_t i = 0; i < tokens.size(); ++i) {
      const THtmlToken &token = tokens[i];
      const std::string_view text = html.substr(token.From, token.To - token.From);
      const bool opens = token.Kind == HtmlTokenKind::OpeningTag, closes = token.Kind == HtmlTokenKind::ClosingTag;
      if (!opens && !closes) {
        Add(text);
        continue;
      }
      const bool isPre = token.Name == "pre";
      // The part may close a "pre" that was opened before it, so the count stops at 0.
      if (closes && isPre) pre_ = std::max(0, pre_ - 1);
      // Counted down before the line break, so that the end tag lines up with its opening tag.
      if (closes && IsContainer(token.Name)) --depth_;
      // With indenting on, a list becomes "<ul>", then "<li>a</li>" two blanks further in, then
      // "</ul>": the end of "li" gets no line of its own because it isn't a container.
      if (opens ? IsBlock(token.Name) : IsContainer(token.Name)) NewLine();
      Add(Tag(text, token, options_));
      if (opens && isPre) ++pre_;
      if (opens && IsContainer(token.Name)) ++depth_;
      // Empty means that the closing tag follows at once: any token in between, even blanks,
      // prevents the filling.
      const bool isEmpty = opens && i + 1 < tokens.size() && tokens[i + 1].Kind == HtmlTokenKind::ClosingTag &&
                           tokens[i + 1].Name == token.Name;
      if (isEmpty && options_.AddNbsp && NeedsContent(token.Name)) Add("&nbsp;");
    }
    return std::move(out_);
  }

private:
  void Add(std::string_view text) {
    if (text.empty()) return;
    out_ += text;
    // If the text has a line end, only what follows the last one counts. In "a", line end, two
    // blanks, line is 1 and rest is 0, so the writer is at a line start. Without a line end,
    // blanks alone leave the state as it was.
    const size_t line = text.rfind('\n'), rest = text.find_last_not_of(" \t");
    isLineStart_ = line != std::string_view::npos ? rest == std::string_view::npos || rest <= line
                                                  : isLineStart_ && rest == std::string_view::npos;
  }

  void NewLine() {
    // A break inside "pre" would be visible, and a second one at a line start would leave an empty
    // line.
    if (!options_.IndentSource || pre_ || isLineStart_) return;
    constexpr int widest = 80; // deeper ones would write more blanks than text
    // With indent_ 4 and depth_ 2 this writes 8 blanks; at depth_ 50 it stops at 80 rather than
    // 104. An indentation already wider than 80 is kept, and a depth below zero can't lead to
    // fewer than 0 blanks.
    out_ += lineEnd_ + std::string(size_t(std::clamp(indent_ + depth_ * 2, 0, std::max(widest, indent_))), ' ');
    isLineStart_ = true;
  }

  const TSourceOptions &options_;
  std::string out_, lineEnd_;
  bool isLineStart_;
  int indent_ = 0, depth_ = 0, pre_ = 0; // a part may close what another one opened
};

} // namespace

std::string FreshHtml(std::string_view html, const TSourceOptions &options, std::string_view before) {
  return TWriter(options, before).Write(html);
}
