/*
 * Keeps a campaign's hits as one sorted text and answers from it directly, without a list of
 * parsed objects. Load fills file_ and ordered_, and hits_ is a view of whichever of the two holds
 * the valid lines, so neither string may change without hits_ being set anew. Lines are sorted by
 * recipient and, for one recipient, by time: From relies on the first to search by halves, the
 * history and the tracking dates on both.
 */
#include "reports/CampaignResults.h"
#include "reports/HitPlaces.h"
#include "reports/RecipientMarks.h"
#include "reports/StoredResults.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <deque>

namespace {

constexpr int LinesOfHint = 10;
constexpr int64_t MinuteLength = 60'000; // milliseconds

// MinuteLength is 64 bits wide so that the product is too: minute 28,000,000 gives
// 1,680,000,000,000 ms, far beyond int32_t.
TDateTime TimeOf(int32_t minute) { return TDateTime::FromUnixTime(minute * MinuteLength); }

struct TLinkDates {
  int32_t Link;
  std::string First, Last; // stamps
};

void AddHit(std::vector<TLinkDates> &links, const THit &hit) {
  const auto found = std::ranges::find(links, hit.Link, &TLinkDates::Link);
  if (found == links.end()) links.push_back({hit.Link, StampOf(hit), StampOf(hit)});
  else found->Last = StampOf(hit); // they come in the order of their times
}

} // namespace

void TCampaignResults::Load(const std::string &campaignFolder, const TUnsubscribeJudge &judge, const TNewKeys &moved) {
  ordered_.clear();
  file_ = ReadStoredResults(campaignFolder);
  hits_ = OrderedResults(file_, ordered_);
  // When a step yields a new text, that goes to ordered_ first and hits_ is then made to view it
  // there. The second step works on what the first has left.
  if (auto people = WithoutProgramClicks(hits_, judge)) hits_ = ordered_ = std::move(*people);
  if (auto people = WithNewKeys(hits_, moved)) hits_ = ordered_ = std::move(*people);
}

void TCampaignResults::TakeOver(TCampaignResults &loaded) {
  // A view doesn't survive the move by itself: a short string keeps its characters inside the
  // object, so they land at another address. Hence the offset is measured before the moves, in the
  // string that hits_ points into, and applied to the new owner after them.
  const bool isOrdered = loaded.hits_.data() >= loaded.ordered_.data() &&
                         loaded.hits_.data() <= loaded.ordered_.data() + loaded.ordered_.size();
  const size_t start = static_cast<size_t>(loaded.hits_.data() - (isOrdered ? loaded.ordered_ : loaded.file_).data()),
               size = loaded.hits_.size();
  file_ = std::move(loaded.file_);
  ordered_ = std::move(loaded.ordered_);
  hits_ = size ? std::string_view(isOrdered ? ordered_ : file_).substr(start, size) : std::string_view();
  loaded.hits_ = {};
}

std::string_view TCampaignResults::From(const TRecipientKey &recipient) const {
  // Lines before begin have smaller keys, lines from end on don't. With three lines of 10 bytes,
  // middle is 15, the line feed before it is at 9 and the line starts at 10; a smaller key there
  // moves begin to 20, any other moves end to 10. For a person without hits the result starts with
  // somebody else or is empty, so the caller compares keys.
  size_t begin = 0, end = hits_.size(); // both at the start of a line
  while (begin < end) {
    const size_t middle = begin + (end - begin) / 2;
    const size_t before = middle == 0 ? std::string_view::npos : hits_.rfind('\n', middle - 1);
    const size_t line = before == std::string_view::npos ? 0 : before + 1;
    std::string_view rest = hits_.substr(line);
    if (ReadStoredHit(TakeLine(rest))->Recipient < recipient) begin = hits_.size() - rest.size();
    else end = line;
  }
  return hits_.substr(begin);
}

THitHistory TCampaignResults::GetHistoryHitOnLink(std::string_view md5, int32_t link, const THistoryForm &form) const {
  THitHistory history;
  const auto recipient = TRecipientKey::From(TrimView(md5));
  if (!recipient) return history;
  std::deque<THit> hits; // the newest, in the order of their times
  int32_t first = 0, last = 0;
  for (std::string_view rest = From(*recipient); !rest.empty();) {
    const THit hit = *ReadStoredHit(TakeLine(rest));
    if (hit.Recipient != *recipient) break;
    if (hit.Link != link) continue;
    if (!history.Count++) first = hit.Minute;
    last = hit.Minute;
    hits.push_back(hit);
    // Count, first and last cover all hits, the queue just the newest: with MostLines 10 and 12
    // hits it holds the third to the twelfth.
    if (form.MostLines >= 0 && std::ssize(hits) > form.MostLines) hits.pop_front();
  }
  if (!history.Count) return history;
  history.First = UTCToLocal(TimeOf(first));
  history.Last = UTCToLocal(TimeOf(last));
  // Judged by the hits kept. Once one place is known, lines without one get a substitute, so that
  // each line has the same fields.
  const bool places =
      form.Places && std::ranges::any_of(hits, [](const THit &hit) { return !PlaceText(hit.Place).empty(); });
  const int lines = static_cast<int>(hits.size());
  for (int i = 0; i < lines; ++i) {
    const THit &hit = hits[hits.size() - 1 - static_cast<size_t>(i)];
    const TDateTime time = UTCToLocal(TimeOf(hit.Minute));
    if (i > 0) {
      history.Dates += form.Separator;
      history.Lines += "\r\n";
    }
    history.Dates += InterfaceDateTime(time);
    (history.Lines += InterfaceDate(time)).append(form.Separator) += InterfaceTime(time);
    if (!places) continue;
    const std::string place = PlaceText(hit.Place);
    history.Lines.append(form.Separator) += place.empty() ? Loc("qsna") : place;
  }
  if (form.Ellipsis && lines < history.Count) {
    history.Dates += "...";
    history.Lines += "\r\n...";
  }
  return history;
}

std::string TCampaignResults::Hint(std::string_view md5, int32_t link, bool places) const {
  const THitHistory history = GetHistoryHitOnLink(
      md5, link, {.MostLines = LinesOfHint, .Separator = "   ", .Ellipsis = true, .Places = places});
  if (history.Count == 0) return Loc("qsNoHits");
  return Loc(history.Count == 1 ? "qsLastHit" : "qsLastHits") + "\r\n" + history.Lines;
}

TDateTime TCampaignResults::GetFirstDateofHit() const {
  if (IsEmpty()) return UTCTimeNow();
  int32_t first = INT32_MAX;
  // The order is by person first, so the earliest hit can stand anywhere and all lines are read.
  for (std::string_view rest = hits_; !rest.empty();) first = std::min(first, ReadStoredHit(TakeLine(rest))->Minute);
  return TimeOf(first);
}

void TCampaignResults::CalculTrackingDate(TDataList &list) const {
  list.BeginUpdate();
  ClearColumns(list, {ContentKind::FirstHitDate, ContentKind::LastHitDate});
  TRecipientMarks people(list);
  std::vector<TLinkDates> links;
  for (std::string_view rest = hits_; !rest.empty();) {
    const THit first = *ReadStoredHit(rest.substr(0, rest.find('\r')));
    links.clear();
    while (!rest.empty()) {
      // Read from a copy: a line of the next person ends the loop and must stay in rest for the
      // next round.
      std::string_view next = rest;
      const THit hit = *ReadStoredHit(TakeLine(next));
      if (hit.Recipient != first.Recipient) break;
      AddHit(links, hit);
      rest = next;
    }
    const int32_t person = people.Find(first.Recipient);
    if (person < 0) continue;
    people.Begin(static_cast<size_t>(person));
    for (const TLinkDates &dates : links) people.SetDates(dates.Link, dates.First, dates.Last);
    people.End();
  }
  list.EndUpdate();
}
