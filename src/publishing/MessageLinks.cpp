/*
 * Keeps the links of the message with their marks, tracked or unsubscribe, and the results of
 * checking them. Update rebuilds links_ from the campaign's content when that changes. New marks
 * go through SetMarks, which stores them in the content or, while tracking is off, keeps them in
 * links_ with waiting_ set. InitCheck hands the filled addresses to check_, and the answers come
 * back through TakeResult into results_, under the address as written, so that they outlast a
 * rebuild. Marks can't be changed while a check runs.
 */
#include "publishing/MessageLinks.h"
#include "message/HtmlReferences.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/Template.h"
#include "message/WrittenAddresses.h"
#include "sending/UnsubscribePreview.h"
#include "session/TrackingSettings.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>
#include <utility>

namespace {

constexpr std::string_view NotTested = "-1";

bool IsWeb(std::string_view address) { return BeginsNoCase(address, "http://") || BeginsNoCase(address, "https://"); }

/// The links of the page that lead there, by their numbers.
std::vector<size_t> PlacesOf(const std::vector<TLinkPlace> &places, const std::string &address) {
  // A "place" elsewhere is a position in this list: for the links A, B, A and the address A it
  // holds 0 and 2, so place 1 is the third link of the page.
  std::vector<size_t> found;
  for (size_t i = 0; i < places.size(); ++i)
    if (IsSameLink(places[i].Address, address)) found.push_back(i);
  return found;
}

/// What people choose among: "Read more", "Read more (2)".
std::vector<std::string> NamesOf(const std::vector<TLinkPlace> &places, const std::vector<size_t> &chosen) {
  std::vector<std::string> names;
  std::map<std::string, int> counts;
  for (const size_t i : chosen) {
    // A link without text goes by its address, and repeated addresses are numbered in the same
    // way.
    const std::string &name = places[i].Text.empty() ? places[i].Address : places[i].Text;
    const int count = ++counts[name];
    names.push_back(count == 1 ? name : name + " (" + std::to_string(count) + ")");
  }
  return names;
}

/// The text version as somebody wrote it: it changes where it has the same links as the page.
std::string TextWithAddressAt(const std::string &text, const std::string &address, size_t place, size_t places,
                              const std::string &own) {
  constexpr char Mark = '\x01';
  // Each occurrence becomes a single character, so that they can be counted and told apart by
  // their order.
  std::string changed = ReplaceAddress(text, address, std::string(1, Mark));
  // Only with equal numbers can the second link of the page be taken for the second of the text.
  // Otherwise the text stays as it was.
  if (static_cast<size_t>(std::ranges::count(changed, Mark)) != places) return text;
  // With 3 occurrences and place 1, the first and third get the address back and the second gets
  // its own.
  std::string written;
  size_t count = 0;
  for (const char c : changed)
    if (c != Mark) written += c;
    else written += count++ == place ? own : address;
  return written;
}

/// Fills the fields of addresses with the values of the chosen recipient.
class TChosenRecipient {
public:
  TChosenRecipient(const TSession &session, const TRow &row)
      : campaign_(session.Snapshot(BuildPurpose::Preview)), context_(campaign_), isThere_(row) {
    // Without a recipient the fields stay empty, and addresses come back as they were written.
    if (!row) return;
    row.GetFields(fields_);
    index_ = session.Campaign.Recipients.IndexOf(row) + 1;
    // Starts as a copy and then loses what points to him: the e-mail column gets SampleAddress,
    // while the MD5 column and values that are his alone become empty. A town that others share
    // stays.
    nobody_ = fields_;
    for (int column = 0; column < static_cast<int>(fields_.size()); ++column)
      if (std::string_view &value = nobody_[static_cast<size_t>(column)]; column == context_.EmailColumn)
        value = SampleAddress;
      else if (column == context_.Md5Column || IsHisAlone(row, column)) value = "";
  }

  /// Many sites unsubscribe whoever's address or number comes with a request: it is somebody's who doesn't exist. Only whole
  /// addresses are his own, of a page for him alone.
  std::string SubstituteWithSelectedDest(const std::string &address) {
    if (!isThere_ || address.find('{') == std::string::npos) return address;
    const TRecipient recipient{address.starts_with('{') ? fields_ : nobody_, index_};
    return TTemplate(address, context_, TextForm::Plain).Render(&recipient);
  }

private:
  /// A number, a code or another address, and not a street or a price that others have, too.
  static bool IsHisAlone(const TRow &row, int column) {
    const std::string_view value = row.GetField(column);
    // A value without any digit or "@", such as a surname, is never taken for his alone, even if
    // nobody shares it.
    if (value.find_first_of("0123456789@") == value.npos) return false;
    // Bounds the search in long lists. A value shared only with somebody beyond the first 10,000
    // counts as his alone and is emptied, which is the cautious side.
    constexpr int enough = 10'000;
    const TCustomDataList &list = row.Table();
    for (int i = 0; i < std::min(list.GetCount(), enough); ++i)
      if (const TRow other = list.Get(i); other.Id() != row.Id() && other.GetField(column) == value) return false;
    return true;
  }

  // context_ is built from campaign_, and members are initialised in the order of their
  // declaration, so this one must stay in front.
  TMessageSnapshot campaign_;
  TTemplateContext context_;
  // These are views and not copies, so the recipient's data must outlive this object.
  std::vector<std::string_view> fields_, nobody_; // of him, and of somebody like him
  bool isThere_;
  int index_ = -1;
};

} // namespace

// The form of the address is judged before the result, so a "mailto:" link or one without a
// protocol has its verdict even if no check has run.
TLinkVerdict VerdictOf(const TMessageLink &link) {
  const std::string &result = link.Check;
  if (BeginsNoCase(link.Address, "mailto:"))
    return {TLinkVerdict::Untested, Loc("qsCannotTestLinkType"), Loc("qsCannotTestLinkType")};
  if (LacksProtocol(link.Address) || LacksBeginning(link.Address)) {
    const std::string text = Loc(LacksProtocol(link.Address) ? "qsLinkWithoutProtocol" : "qsLinkWithoutBeginning");
    return {TLinkVerdict::Bad, text, text};
  }
  if (result.empty()) return {};
  if (result == NotTested) return {TLinkVerdict::Untested, Loc("qsHttpPass"), Loc("qsHttpPass")};
  if (!IsMinusDigit(result)) {
    const bool isGood = BeginsNoCase(link.Address, "ftp://") && result.starts_with(Loc("qsHttpOk"));
    return {isGood ? TLinkVerdict::Good : TLinkVerdict::Bad, result, result};
  }
  // 204 and 301 are good, 404 and 503 are bad; a number outside 200 to 599, such as 102, gets no
  // star and the text for an unknown error.
  const int64_t status = converttoint(result);
  const auto [star, key] = status >= 200 && status < 300   ? std::pair(TLinkVerdict::Good, "qsHttpOk")
                           : status >= 300 && status < 400 ? std::pair(TLinkVerdict::Good, "qsHttpRedirection")
                           : status >= 400 && status < 500 ? std::pair(TLinkVerdict::Bad, "qsHttpClientError")
                           : status >= 500 && status < 600 ? std::pair(TLinkVerdict::Bad, "qsHttpServerError")
                                                           : std::pair(TLinkVerdict::None, "qsHttpUnknownError");
  const std::string text = Loc(key) + " (" + result + ")";
  return {star, text, Loc("qsHttpStatus") + "\n" + text};
}

TMessageLinks::TMessageLinks(TSession &session, const TInternetContext &internet, TRecipients &recipients)
    : session_(session), recipients_(recipients), check_(session, internet) {
  // The check counts by its own list. checked_ turns that number into an address, since links_ may
  // have been rebuilt in another order by the time the result comes.
  check_.OnResult = [this](size_t index, const std::string &result) { TakeResult(checked_[index], result); };
  check_.OnEnd = [this] { EndCheck(); };
  connect(&session.Campaign, &TCampaign::Opened, this, [this] {
    // The check is stopped before the results are cleared, and waiting_ is dropped, because marks
    // that still wait belong to the campaign before and mustn't be stored in this one.
    StopCheck();
    results_.clear();
    waiting_ = false;
    Update();
  });
  connect(&session.Campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    constexpr unsigned ours =
        TMessageContent::HtmlChanged | TMessageContent::LinksChanged | TMessageContent::TrackingChanged;
    if (changes & ours) Update();
  });
  // The links themselves stay; listeners only have to ask again for what depends on settings, such
  // as Caption and Verdict.
  connect(&session.Campaign, &TCampaign::PreferencesChanged, this, &TMessageLinks::Changed);
  Update();
}

/// Takes the links of the content, with the marks and results that they have.
void TMessageLinks::Update() {
  const TMessageContent &content = session_.Campaign.Content;
  // Marks made while tracking was off are stored as soon as it is on. waiting_ must be cleared
  // first: StoreMarks calls Update at its end, and the two would otherwise call each other without
  // end.
  if (waiting_ && content.TrackingActive) {
    waiting_ = false;
    return StoreMarks(); // comes back here
  }
  const std::vector<TMessageLink> former = std::exchange(links_, {});
  std::set<const TTrackedLink *> known; // the same address may be written with other letter case
  for (const std::string &address : content.ContentLinks()) {
    const TTrackedLink *entry = content.Links.Find(address);
    // A second spelling of an address that has the same entry is left out. Addresses without an
    // entry are kept as they come.
    if (entry && !known.insert(entry).second) continue;
    TMessageLink link{address};
    if (content.TrackingActive && entry && entry->Tracked) link = {address, true, entry->Unsubscribe};
    // Marks that still wait are nowhere but in the former list, so they are carried over by exact
    // address. A link whose address has been changed loses them.
    if (waiting_)
      for (const TMessageLink &old : former)
        if (old.Address == address) link = old;
    const auto result = results_.find(address);
    link.Check = result == results_.end() ? "" : result->second;
    links_.push_back(std::move(link));
  }
  emit Changed();
}

// Marks

bool TMessageLinks::Unsubscribes(const TMessageLink &link) const {
  // The placeholder unsubscribes without a mark, but only as long as no link is marked for it.
  return link.Unsubscribe ||
         (IsSameLink(link.Address, UnsubscribePlaceholder) && std::ranges::none_of(links_, &TMessageLink::Unsubscribe));
}

bool TMessageLinks::CanMark(size_t index) const {
  if (index >= links_.size() || IsChecking()) return false;
  const TMessageLink &link = links_[index];
  if (Unsubscribes(link) && IsSameLink(link.Address, UnsubscribePlaceholder)) return false; // it leads nowhere else
  return SupportedTrackingProtocol(link.Address);
}

void TMessageLinks::SetTracked(size_t index, bool on) {
  if (!CanMark(index)) return;
  std::vector<TMessageLink> links = links_;
  links[index].Tracked = on;
  // Unsubscribing needs tracking, so the mark goes when tracking is taken off. Switching tracking
  // on leaves it as it was.
  links[index].Unsubscribe &= on;
  SetMarks(std::move(links));
}

// Only asks and changes nothing. The answer is the place that SetUnsubscribe expects, and nullopt
// means that the link can't be marked or the person declined. GiveOwnAddress lists the places
// anew, so the source must not change between the two calls.
std::optional<size_t> TMessageLinks::AskUnsubscribePlace(size_t index) const {
  if (!CanMark(index)) return std::nullopt;
  const std::string &address = links_[index].Address;
  if (IsSameLink(address, UnsubscribePlaceholder)) return 0;
  const std::vector<TLinkPlace> links = LinkPlaces(session_.Campaign.Content.GetSource());
  // The same address several times: the person picks one, and the choice counts among these places
  // and not among all links of the page.
  if (const std::vector<size_t> places = PlacesOf(links, address); places.size() > 1) {
    const std::optional<int> place =
        session_.Ask.AskChoice({.text = LocFormat("qsUnsubscribeByPlace", address),
                                .choices = NamesOf(links, places),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .picture = Picture::Question,
                                .chosen = static_cast<int>(places.size()) - 1}); // newsletters have it at their end
    return place ? std::optional(static_cast<size_t>(*place)) : std::nullopt;
  }
  const TActQuestion question{.text = LocFormat("qsUnsubscribeByLink", address),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsUseThisLink"},
                              .leave = "qsDontUseThisLink",
                              .enterLeaves = true};
  return AskAct(session_.Ask, question) ? std::optional<size_t>(0) : std::nullopt;
}

void TMessageLinks::SetUnsubscribe(size_t index, bool on, size_t place) {
  if (!CanMark(index) || links_[index].Unsubscribe == on) return;
  // Copied, as is the list in the loop below: both helpers change the content, after which Update
  // may have rebuilt links_ and index may mean another link.
  std::string chosen = links_[index].Address;
  for (const TMessageLink &link : std::vector<TMessageLink>(links_))
    if (link.Unsubscribe) TakeOwnAddress(link.Address);
  // The former link has given its own address back by now, so at most one address is marked at the
  // end.
  if (on) chosen = GiveOwnAddress(chosen, place);
  // Read only now, when links_ can have the changed addresses in it.
  std::vector<TMessageLink> links = links_;
  for (TMessageLink &link : links) {
    link.Unsubscribe = on && IsSameLink(link.Address, chosen);
    // Marking also tracks the link. Taking the mark off leaves it tracked.
    link.Tracked |= link.Unsubscribe;
  }
  SetMarks(std::move(links));
}

/// Others may lead to the same page now or later. A page of the person's own that finds its way by what stands behind "#" gets
/// its address as it is, unless others have it already.
std::string TMessageLinks::GiveOwnAddress(const std::string &address, size_t place) {
  TMessageContent &content = session_.Campaign.Content;
  const std::vector<size_t> places = PlacesOf(LinkPlaces(content.GetSource()), address);
  const bool isOwnPage = TTrackingSettings(session_).Kind() == UnsubscribeKind::Own;
  // A place that the source doesn't have leaves the address alone, too.
  if (place >= places.size() || (isOwnPage && places.size() == 1 && address.find('#') != address.npos)) return address;
  const std::string own = AddressToUnsubscribe(address);
  // Of three links to the same page and place 2, only the third gets the new address; the other
  // two lead where they did. The text version follows if it has three as well.
  content.SetBoth(WithAddressAt(content.GetSource(), places[place], own, content.CorrectHtmlLinksSep),
                  TextWithAddressAt(content.GetText(), address, place, places.size(), own));
  return own;
}

void TMessageLinks::TakeOwnAddress(const std::string &address) {
  // GiveOwnAddress may have left the address as it was, and then there is nothing to undo.
  if (!IsAddressToUnsubscribe(address)) return;
  TMessageContent &content = session_.Campaign.Content;
  const std::string before = AddressBeforeUnsubscribing(address);
  content.SetBoth(ReplaceAddressInHtml(content.GetSource(), address, before, content.CorrectHtmlLinksSep),
                  ReplaceAddress(content.GetText(), address, before));
}

void TMessageLinks::SetMarks(std::vector<TMessageLink> links) {
  links_ = std::move(links);
  // While tracking is off the content isn't touched. links_ alone has the marks then, and Update
  // stores them once tracking is on.
  waiting_ = !session_.Campaign.Content.TrackingActive;
  if (!waiting_) return StoreMarks();
  // Nothing in the content has changed yet, so the campaign must be told that there is something
  // to save.
  session_.Campaign.SetDirty(true);
  emit Changed();
}

void TMessageLinks::StoreMarks() {
  // The marks are copied into the function, because a change of the content can make Update
  // replace links_.
  session_.Campaign.Content.Change([links = links_](TMessageRecords &message) {
    for (const TMessageLink &link : links) {
      const TTrackedLink *entry = message.Links.Find(link.Address);
      const bool isTracked = entry && entry->Tracked;
      if (link.Tracked && !isTracked) message.Links.AddTrackedLink(link.Address, false);
      if (!link.Tracked && isTracked) message.Links.RemoveTrackedLink(link.Address);
      // Comes after adding, so that a link tracked just now has its entry when it gets the mark.
      message.Links.UnsubscribeTrackedLink(link.Address, link.Unsubscribe);
    }
  });
  // Reads the list back from the content, so that links_ shows what has been stored.
  Update();
}

// Marks that wait aren't stored here but by Update, when it next finds tracking active.
void TMessageLinks::FollowMarks() { TTrackingSettings(session_).SetTrackingState(true); }

// What people see of a link

/// Its page is made by the service, whatever the address says.
bool TMessageLinks::HasServicePage(const TMessageLink &link) const {
  return (link.Unsubscribe || IsSameLink(link.Address, UnsubscribePlaceholder)) &&
         TTrackingSettings(session_).HasServicePage();
}

std::string TMessageLinks::Caption(const TMessageLink &link) const {
  if (!HasServicePage(link)) return link.Address;
  // The kind serves as an index into Kinds(), so both must keep the same order.
  const auto kind = static_cast<size_t>(TTrackingSettings(session_).Kind());
  return Loc("qsHitUnsubscribe") + " (" + TTrackingSettings::Kinds()[kind] + ")";
}

TLinkVerdict TMessageLinks::Verdict(const TMessageLink &link) const {
  if (!HasServicePage(link)) return VerdictOf(link);
  return VerdictOf({.Address = "", .Check = link.Check}); // also for "mailto:", since that isn't what was asked
}

std::string TMessageLinks::PreviewAddress(size_t index) const {
  if (index >= links_.size()) return "";
  const TMessageLink &link = links_[index];
  const TRow row = recipients_.GetCurrent();
  const TTrackingSettings tracking(session_);
  std::string address;
  // A marked link leads to the service's page only while tracking is on and the page isn't the
  // person's own. Otherwise the address is filled for the chosen recipient.
  if (link.Unsubscribe && tracking.IsTracked() && tracking.Kind() != UnsubscribeKind::Own)
    address = UnsubscribePreviewUrl(session_, row);
  else address = TChosenRecipient(session_, row).SubstituteWithSelectedDest(link.Address);
  // The address is also what was asked for, so one in the own network passes here. An empty result
  // means that there is nothing to show.
  const bool isShown = !IsSameLink(address, UnsubscribePlaceholder) && MayShow(address, address);
  return isShown ? address : "";
}

// Local servers that the account may reach are allowed before the other rules. Apart from them,
// nothing on this machine is shown, and an address in the own network only if the one asked for
// was there, too: a public address that ends up in the own network is refused.
bool TMessageLinks::MayShow(const std::string &address, const std::string &asked) const {
  if (!IsWeb(address)) return false;
  if (TLocalServers::Of(session_.Account).MayReach(address)) return true;
  return !IsOnThisMachine(address) && (!LeadsToOwnNetwork(address) || LeadsToOwnNetwork(asked));
}

// Checking

bool TMessageLinks::InitCheck() {
  if (IsChecking() || links_.empty()) return false;
  TChosenRecipient recipient(session_, recipients_.GetCurrent());
  std::vector<std::string> addresses;
  checked_.clear();
  for (TMessageLink &link : links_) {
    const bool isPlaceholder = IsSameLink(link.Address, UnsubscribePlaceholder);
    // A link with the service's page, and the placeholder, have no address of their own to check,
    // so the preview of that page is checked for them.
    const bool isByService = HasServicePage(link) || (isPlaceholder && TTrackingSettings(session_).HasServicePage());
    addresses.push_back(isByService ? UnsubscribePreviewUrl(session_, recipients_.GetCurrent())
                                    : recipient.SubstituteWithSelectedDest(link.Address));
    // Grows in step with addresses, one entry for each link, with the address as written and not
    // as filled. TakeResult needs that to find the link again.
    checked_.push_back(link.Address);
    link.Check.clear();
  }
  results_.clear();
  // Held until EndCheck. It is set before the check starts, so that a check that ends at once
  // finds it there to release.
  blocking_.emplace(session_.Flags, AppFlag::Blocking);
  check_.InitCheck(std::move(addresses));
  emit CheckingChanged();
  emit Changed();
  return true;
}

void TMessageLinks::TakeResult(const std::string &address, const std::string &result) {
  // Stored even if no link has this address at the moment; Update finds it here if the link comes
  // back.
  results_[address] = result;
  for (size_t i = 0; i < links_.size(); ++i) {
    if (links_[i].Address != address) continue;
    links_[i].Check = result;
    emit Checked(static_cast<int>(i));
  }
}

// Does nothing without a running check, so it can be called whenever a campaign is opened.
void TMessageLinks::StopCheck() {
  if (!IsChecking()) return;
  check_.Cancel();
  EndCheck();
}

// Reached from check_ at its end and from StopCheck. Resetting twice does no harm; listeners are
// just told again.
void TMessageLinks::EndCheck() {
  blocking_.reset();
  emit CheckingChanged();
}
