// Walks through a text of the message and tells its fields, and whether each stands inside an address.
//
// In HTML an address is the quoted value of href, action or src, or of a script call. In plain text it begins with a
// scheme and ends at a blank, since mail programs make a link of it.
#pragma once
#include <algorithm>
#include <cctype>
#include <string_view>

enum class TextForm { Header, Plain, Html };
enum class FieldPlace {
  Text,
  InAttribute, // the quoted value of another one than an address: a picture's description
  InAddress,   // behind its "?", where the charset of the message holds
  WholeAddress,
  BehindHttp, // all of the address but "http://", unless the value has a scheme of its own
  BehindHttps,
  InPath,       // which is UTF-8 in every message
  CarriedToPath // the same within a followed link, from which the service puts it there
};

constexpr bool IsInAddress(FieldPlace place) { return place > FieldPlace::InAttribute; }

/// Before the name of a field whose value the tracking service puts into the path of a link.
constexpr char PathMark = '\x03';
/// Before that of a field which stands for "http://{Page}", or "https://{Page}".
constexpr char HttpMark = '\x04', HttpsMark = '\x05';

/// Outlook reads what stands in such a comment, others don't: "<!--[if mso]>...<![endif]-->".
inline bool IsConditionalComment(std::string_view comment) { return comment.starts_with("<!--[if"); }

/// Calls literal(text) and field(name, place) in the order of the text. Braces in HTML comments and PHP blocks are
/// text.
template <class TLiteralHandler, class TFieldHandler>
void WalkFields(std::string_view text, TextForm form, TLiteralHandler literal, TFieldHandler field) {
  const auto begins = [&](size_t at, std::string_view what) {
    return text.size() - at >= what.size() &&
           std::equal(what.begin(), what.end(), text.begin() + static_cast<std::ptrdiff_t>(at),
                      [](char a, char b) { return a == std::tolower(static_cast<unsigned char>(b)); });
  };
  size_t from = 0, quoteAt = 0;
  bool skip = false, inCall = false, inPlainAddress = false, inQuery = false;
  char quote = '\0'; // of the address that is open
  bool inTag = false;
  char attribute = '\0'; // its quote
  for (size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if (form == TextForm::Plain) {
      if (static_cast<unsigned char>(c) <= ' ' || c == '<' || c == '>' || c == '"') inPlainAddress = false;
      for (std::string_view scheme : {"http://", "https://", "ftp://", "mailto:"})
        if (!inPlainAddress && begins(at, scheme)) {
          inPlainAddress = true;
          inQuery = false;
        }
    }
    switch (c) {
    case '{': {
      if (skip) break;
      const size_t end = text.find_first_of("{}", at + 1);
      if (end == std::string_view::npos || text[end] == '{') break;
      if (at > from) literal(text.substr(from, at - from));
      // The text version tells the address of a link as ( "{Link}" ).
      const bool isTold = form == TextForm::Plain && inCall && text[at - 1] == '"' && text.substr(end + 1, 1) == "\"";
      const bool isWhole =
          isTold || (quote != '\0' && at == quoteAt + 1 && end + 1 < text.size() && text[end + 1] == quote);
      const bool inAddress = quote != '\0' || inPlainAddress;
      field(text.substr(at + 1, end - at - 1), text[at + 1] == HttpMark    ? FieldPlace::BehindHttp
                                               : text[at + 1] == HttpsMark ? FieldPlace::BehindHttps
                                               : isWhole                   ? FieldPlace::WholeAddress
                                               : inAddress && !inQuery     ? FieldPlace::InPath
                                               : inAddress || inCall       ? FieldPlace::InAddress
                                               : attribute != '\0'         ? FieldPlace::InAttribute
                                                                           : FieldPlace::Text);
      at = end;
      from = end + 1;
      break;
    }
    case '<':
      if ((begins(at, "<!--") && !IsConditionalComment(text.substr(at))) || begins(at, "<?php")) skip = true;
      inTag = form == TextForm::Html && at + 1 < text.size() && std::isalpha(static_cast<unsigned char>(text[at + 1]));
      attribute = '\0';
      break;
    case '-':
      if (begins(at, "-->")) skip = false;
      break;
    case '?':
      if (begins(at, "?>")) skip = false;
      inQuery = true;
      break;
    case '>':
      quote = attribute = '\0';
      inTag = false;
      break;
    case '(':
      if (begins(at, "( \"")) inCall = true;
      break;
    case ')': inCall = false; break;
    case '"':
    case '\'':
      if (c == quote && at > quoteAt) quote = '\0';
      if (attribute == c) attribute = '\0';
      else if (inTag && attribute == '\0') attribute = c;
      break;
    default:
      if (quote == '\0')
        for (std::string_view name : {"href=", "action=", "src="})
          if (begins(at, name) && at + name.size() < text.size() &&
              (text[at + name.size()] == '"' || text[at + name.size()] == '\'')) {
            quoteAt = at + name.size();
            quote = text[quoteAt];
            inQuery = false;
          }
    }
  }
  if (from < text.size()) literal(text.substr(from));
}
