// A link of the message while a person enters it: what was typed and ticked goes in, the finished address comes out.
//
// Two kinds of unsubscribe link: with the service's own page the address is of no matter, since the service puts its own
// in its place; otherwise it is the person's own address.
#pragma once
#include "campaign/MessageContent.h"
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct TLinkKind {
  std::string_view Prefix; // empty: any other address
  bool CanTrack;
};
/// In the order in which they are offered.
const std::vector<TLinkKind> &LinkKinds();
size_t KindOfLink(std::string_view address);

/// What a person means by "www.example.com" or "me@example.com". Empty for a mere "http://".
std::string FinishedAddress(std::string_view typed);

struct THyperlink {
  std::string Address; // empty: no link
  bool Tracked = false, Unsubscribes = false;
  bool KeepsMarks = false; // nobody was asked: what the list of links says stays
};

class THyperlinkEdit {
public:
  /// `address` is that of the link to change, empty for a new one.
  THyperlinkEdit(const TMessageContent &content, bool servicePage, std::string_view address);

  void Type(std::string_view text) { typed_ = text; }
  const std::string &Typed() const { return typed_; }
  /// The address keeps what follows its former prefix.
  void ChooseKind(size_t kind);
  /// A new link is one of the web until something else is typed.
  size_t Kind() const;

  bool CanTrack() const { return ShowsServicePage() || LinkKinds()[Kind()].CanTrack; }
  bool Tracked() const;
  void Track(bool on);
  bool Unsubscribes() const;
  void Unsubscribe(bool on);
  /// The service's page is where the link leads: there is no address to type.
  bool ShowsServicePage() const { return servicePage_ && unsubscribes_ == true; }

  /// A file of this machine, which nobody else could open.
  bool IsLocalFile() const;
  /// A new unsubscribe link without an address. An old one is removed that way.
  bool LeadsNowhere() const { return former_.empty() && Unsubscribes() && Result().Address.empty(); }
  /// Another address of the person's own that is the unsubscribe link now; empty when there is none.
  std::string OtherUnsubscribeLink() const;
  THyperlink Result() const;

private:
  std::string Finished() const;
  const TTrackedLink *Listed() const;
  /// A link of a campaign that isn't followed, whose marks were left alone.
  bool IsDormant() const;
  bool IsSharedWithOthers(const std::string &address) const;
  const TMessageContent &content_;
  bool servicePage_;
  std::string former_, typed_;
  std::optional<bool> tracked_, unsubscribes_; // as the person ticked them; else as the list of links says
};

/// Notes whether the link is followed and unsubscribes. The message has to hold it already.
void StoreHyperlink(TMessageContent &content, const THyperlink &link);

/// The addresses and anchors of the message, to choose from.
std::vector<std::string> KnownAddresses(const TMessageContent &content);

/// What a person is told of a link that the mouse stands on.
struct TLinkHint {
  std::string Text;
  bool Tracked = false, Unsubscribes = false;
};
/// `servicePage` describes the service's unsubscribe page; empty when the campaign has none.
TLinkHint HintOfLink(const TMessageContent &content, std::string_view address, const std::string &servicePage);
