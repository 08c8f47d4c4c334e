// The addresses that stand in sent messages, as they come back when a recipient follows them. Behind the "?" are
// fields between "&" (or "&amp;", where a mail program showed the source of the message):
//
//   3 & campaign & link & recipient & fields of the link's own address ...   a click, or the opening: link -1
//   2 & campaign & link & theme & admin & language & recipient & e-mail      asks before it unsubscribes
//
// A recipient is named by the digest of his address, which everybody can reckon who knows the address. So that nobody clicks or
// unsubscribes for others, a proof follows it that only the message's sender and the service can make.
//
// The relay writes them as Base64, with TABs between campaign, link and the link's own address:
//
//   3 TAB recipient TAB campaign TAB link TAB address
//   2 TAB page of the question, which ends with "&lnk=", the address of hits, "¤K¤" and the text of that hit
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TTrackedAddress {
  bool AsksFirst = false; // an unsubscription that the person must confirm
  std::string Campaign;
  int32_t Link = 0;
  std::string Recipient;           // 22 characters of Base64; empty when the address was damaged
  std::string Proof;               // empty in messages of before there were any
  std::vector<std::string> Fields; // as they stand in the request, percent-encoded

  std::string Own; // the address that the relay's form carries

  // Of a question
  int Theme = 0;
  std::string Admin, Language, Email;
};

/// `personKey`: what sender and service know of the message; empty: its links prove nothing.
std::string ProofOfPerson(std::string_view personKey, std::string_view recipient);

/// What all ids of a campaign at the service have in common. One that was first sent by a program without proofs has another id in
/// the links that carry them; the last letters tell who proves.
std::string_view StemOfId(std::string_view campaign);
constexpr size_t EndOfId = 8; // letters behind the stem

/// `query` is what follows the "?". None when it isn't such an address.
std::optional<TTrackedAddress> ReadTrackedAddress(std::string_view query);

/// The page that unsubscribes: "<theme>/usb.htm?l=fr&p=cf&mel=me@example.com&adm=..." below the address of pages.
struct TUnsubscribePageAddress {
  int Theme = 0;
  std::string Language, Page, Email, Admin;
};
std::optional<TUnsubscribePageAddress> ReadPageAddress(std::string_view address);
