#include "shared/TrackedAddress.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <charconv>

namespace {

constexpr std::string_view pageName = "/usb.htm?";
constexpr size_t keyLength = 22, proofLength = 12;

/// A "+" belongs to e-mail addresses and digests.
std::string DecodeField(std::string_view field) { return HTTPDecode(field, true); }

template <class TNumber> bool ReadNumber(std::string_view text, TNumber &number) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size();
}

void ReadRecipient(std::string_view field, TTrackedAddress &address) {
  std::string recipient = DecodeField(field);
  std::ranges::replace(recipient, ' ', '+');
  const bool whole = (recipient.size() == keyLength || recipient.size() == keyLength + proofLength) &&
                     std::ranges::all_of(recipient, [](unsigned char c) {
                       return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                              std::string_view("+/-_").find(static_cast<char>(c)) != std::string_view::npos;
                     });
  if (!whole) return;
  address.Recipient = recipient.substr(0, keyLength);
  address.Proof = recipient.substr(keyLength);
}

std::vector<std::string> SplitFields(std::string_view query) {
  const size_t first = query.find('&');
  const bool htmlSeparator = first != std::string_view::npos && query.substr(first).starts_with("&amp;");
  return StringToList(htmlSeparator ? Replace(query, "&amp;", "&") : std::string(query), '&');
}

std::optional<TTrackedAddress> FromFields(const std::vector<std::string> &fields) {
  TTrackedAddress address;
  address.AsksFirst = fields[0] == "2";
  if (fields.size() < (address.AsksFirst ? 8 : 3) || !ReadNumber(fields[2], address.Link)) return std::nullopt;
  address.Campaign = DecodeField(fields[1]);
  if (!address.AsksFirst) {
    if (fields.size() < 4) return address; // cut off
    ReadRecipient(fields[3], address);
    address.Fields.assign(fields.begin() + 4, fields.end());
    return address;
  }
  ReadNumber(fields[3], address.Theme);
  address.Admin = DecodeField(fields[4]);
  address.Language = DecodeField(fields[5]);
  ReadRecipient(fields[6], address);
  address.Email = DecodeField(fields[7]);
  return address;
}

/// "3" TAB recipient TAB campaign TAB link TAB address
std::optional<TTrackedAddress> FromRelayHit(std::string_view text) {
  const std::vector<std::string> fields = StringToList(text, '\t');
  TTrackedAddress address;
  if (fields.size() < 5 || fields[0] != "3" || !ReadNumber(fields[3], address.Link)) return std::nullopt;
  ReadRecipient(fields[1], address);
  address.Campaign = fields[2];
  address.Own = fields[4];
  return address;
}

std::optional<TTrackedAddress> FromRelayQuestion(std::string_view text) {
  // The mark "¤K¤" comes in the charset of the message.
  size_t mark = text.find("\xC2\xA4K\xC2\xA4"), markSize = 5;
  if (mark == std::string_view::npos) mark = text.find("\xA4K\xA4"), markSize = 3;
  if (mark == std::string_view::npos) return std::nullopt;
  std::optional<TTrackedAddress> address = FromRelayHit(text.substr(mark + markSize));
  const auto page = ReadPageAddress(text.substr(0, text.find("&lnk=")));
  if (!address || !page) return std::nullopt;
  address->AsksFirst = true;
  address->Own.clear();
  address->Theme = page->Theme;
  address->Language = page->Language;
  address->Email = page->Email;
  address->Admin = page->Admin;
  return address;
}

} // namespace

std::string ProofOfPerson(std::string_view personKey, std::string_view recipient) {
  return personKey.empty() ? "" : KeyedDigest(personKey, recipient).substr(0, proofLength);
}

std::string_view StemOfId(std::string_view campaign) {
  constexpr size_t length = 28; // "1-" and a secret name
  return campaign.size() == length && campaign[1] == '-' ? campaign.substr(0, length - EndOfId) : campaign;
}

std::optional<TTrackedAddress> ReadTrackedAddress(std::string_view query) {
  if (query.starts_with("3&") || query.starts_with("2&")) return FromFields(SplitFields(query));
  const std::string text = DecodeURLBase64(query, true);
  if (text.starts_with("3\t")) return FromRelayHit(text);
  if (text.starts_with("2\t")) return FromRelayQuestion(std::string_view(text).substr(2));
  return std::nullopt;
}

std::optional<TUnsubscribePageAddress> ReadPageAddress(std::string_view address) {
  const size_t name = address.find(pageName);
  if (name == std::string_view::npos) return std::nullopt;
  TUnsubscribePageAddress page;
  const size_t theme = address.find_last_not_of("0123456789", name - 1) + 1;
  if (name == 0 || !ReadNumber(address.substr(theme, name - theme), page.Theme)) return std::nullopt;
  const std::pair<std::string_view, std::string TUnsubscribePageAddress::*> keys[] = {
      {"l=", &TUnsubscribePageAddress::Language},
      {"p=", &TUnsubscribePageAddress::Page},
      {"mel=", &TUnsubscribePageAddress::Email},
      {"adm=", &TUnsubscribePageAddress::Admin}};
  for (const std::string &field : SplitFields(address.substr(name + pageName.size())))
    for (const auto &[key, member] : keys)
      if (field.starts_with(key) && (page.*member).empty())
        page.*member = DecodeField(std::string_view(field).substr(key.size()));
  return page;
}
