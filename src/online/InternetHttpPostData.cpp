/*
 * Joins the fields of a form into one text and splits such a text again, without encoding or
 * decoding; a field without an equals sign becomes a name with an empty value.
 */
#include "online/InternetHttpPostData.h"
#include "shared/Strings.h"

std::string TInternetHttpPostData::GetWWWUrlEncoded() const {
  std::string text;
  for (const TItem &item : Items) text += (text.empty() ? "" : "&") + item.Name + "=" + item.Value;
  return text + "\r\n";
}

void TInternetHttpPostData::SetWWWUrlEncoded(const std::string &text) {
  Items.clear();
  MultiPart = false;
  for (const std::string &field : ParseTokens(text, "&\r\n")) {
    const size_t equals = field.find('=');
    Items.push_back({field.substr(0, equals), equals == std::string::npos ? "" : field.substr(equals + 1)});
  }
}
