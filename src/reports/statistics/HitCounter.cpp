/*
 * Hits are read line by line, gathered until the recipient changes, and then counted for that
 * person at once. This rests on the order of the file: if a person came up twice, he would be
 * counted as two people. CountHits therefore watches the order and, when it is broken, starts over
 * with a new counter on sorted lines. Finish must come last, since it counts the person still
 * waiting and gives the counts away.
 */
#include "reports/statistics/HitCounter.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "reports/StoredResults.h"
#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <functional>
#include <memory>
#include <utility>

TReportHits ActiveHits(const std::vector<TLinkResult> &results, const TTrackedLinks &links) {
  TReportHits hits;
  for (const TLinkResult &link : results) {
    // A link that isn't tracked any more keeps its place in the list, with an empty address.
    const TTrackedLink *tracked = links.FindId(link.LinkId);
    hits.push_back(
        {link.LinkId, link.Kind, link.Caption, tracked ? tracked->Url : "", link.Text, link.Short, link.Note});
  }
  return hits;
}

// Counting

THitCounter::THitCounter(const TReportHits &links, const TReportPeriod &period, const TUnsubscribeJudge &judge,
                         const TKeyCounts *people)
    : period_(period), people_(people), links_(links), judge_(judge), hit_(links.size()), hitEver_(links.size()) {
  counts_.Links.resize(links.size());
  counts_.Cells.resize(links.size() * static_cast<size_t>(period.Hours()));
  counts_.Passed.resize(links.size() * TReportCounts::MostPassed);
}

TReportPeriod::TBounds THitCounter::BoundsOf(const THit &hit) {
  const auto first = static_cast<int32_t>(LocalToUTC(period_.FirstDate()).Milliseconds() / 60'000);
  // Without a letter of his own in `people`, a person's time begins with the first date of the
  // period.
  const std::optional<int32_t> since = people_ ? TRecord::LetterSince(*people_, hit.Key) : std::nullopt;
  const int32_t minute = std::max(since.value_or(first), first); // a planned letter is written down before its time
  // Bounds depend on the minute alone, so people whose mail left in the same minute share them.
  const auto known = bounds_.find(minute);
  return known != bounds_.end() ? known->second : bounds_[minute] = period_.BoundsFrom(minute);
}

THitCounter::TPlace THitCounter::PlaceOf(const TOwnHit &hit) {
  constexpr int32_t Before = 2; // minutes: there earlier versions put the opening that a click had proved
  // With a period from minute 1000 a virtual opening at 998 still counts and one at 997 doesn't; a
  // real one at 999 is too early.
  if (hit.Minute > time_.Last || hit.Minute + (hit.Virtual ? Before : 0) < time_.First) return {false, -1, -1};
  const int hour = period_.HourOf(hit.Minute);
  if (hour < 0 && hit.Virtual && period_.HourOf(hit.Minute + Before) == 0) return {true, 0, 0};
  return {true, hour, period_.HoursPassed(hit.Minute)};
}

void THitCounter::Add(const THit &hit) {
  // The person before must be finished first: that still needs his time_ and recipient_, which are
  // overwritten below. The test for 0 hits sets the time for the very first person even if his key
  // equals the initial recipient_.
  if (hit.Recipient != recipient_) EndRecipient();
  if (hit.Recipient != recipient_ || counts_.Counters.Hits == 0) time_ = BoundsOf(hit);
  recipient_ = hit.Recipient;
  ++counts_.Counters.Hits;
  own_.push_back({hit.Minute, hit.Link, hit.Virtual});
}

void THitCounter::Take(const TOwnHit &hit) {
  TReportCounters &counters = counts_.Counters;
  const TPlace place = PlaceOf(hit);
  if (place.Counts) {
    ++counters.HitsInPeriod;
    counters.BeyondCharts += place.Hour < 0 || place.Hour >= period_.ChartHours();
    // Set before the link is looked up, so hits on links outside the list still make someone one
    // of the people of the period.
    current_.IsSeen = true;
  } else {
    ++(hit.Minute > time_.Last ? counters.LaterHits : counters.EarlierHits);
  }
  // The index found last is tried first, which saves the search when hits on one link follow each
  // other.
  if (lastLink_ < 0 || links_[static_cast<size_t>(lastLink_)].LinkId != hit.Link) {
    const auto found = std::ranges::find(links_, hit.Link, &TMapHitRec::LinkId);
    if (found == links_.end()) return;
    lastLink_ = static_cast<int>(found - links_.begin());
  }
  Count(static_cast<size_t>(lastLink_), place, hit.Virtual);
}

void THitCounter::Count(size_t link, const TPlace &place, bool isVirtual) {
  // Comes before the test of the period, because PeopleEver counts those outside it, too.
  hitEver_[link] = true;
  if (!place.Counts) return;
  switch (links_[link].Kind) {
  case LinkKind::Opening: ++(isVirtual ? current_.VirtualOpens : current_.RealOpens); break;
  case LinkKind::Unsubscribe: ++current_.Unsubscriptions; break;
  case LinkKind::Link: ++current_.Clicks; break;
  }
  // One row for each hour, with a column for each link: with 5 links, hour 2 of link 3 is at 2 * 5
  // + 3 = 13.
  if (place.Hour >= 0) ++counts_.Cells[static_cast<size_t>(place.Hour) * links_.size() + link];
  if (place.Passed >= 0 && place.Passed < TReportCounts::MostPassed)
    ++counts_.Passed[static_cast<size_t>(place.Passed) * links_.size() + link];
  ++counts_.Links[link].Hits;
  hit_[link] = true;
}

bool THitCounter::IsUnconfirmed() {
  const auto unsubscribes = [this](const TOwnHit &hit) { return judge_.Clicks.Unsubscribes(hit.Link); };
  if (!judge_.Clicks.MayBeServer() || std::ranges::none_of(own_, unsubscribes)) return false;
  // The list is asked for once, when the first person needs it, and then kept. It has to be sorted
  // for the binary search.
  if (!unconfirmed_) unconfirmed_ = judge_.Unconfirmed ? judge_.Unconfirmed() : std::vector<TRecipientKey>();
  return std::ranges::binary_search(*unconfirmed_, recipient_);
}

void THitCounter::EndRecipient() {
  // Has to come before Take, as hits can't be taken back once they are counted.
  if (IsUnconfirmed()) DropProgramHits(own_, judge_.Clicks);
  for (const TOwnHit &hit : own_) Take(hit);
  own_.clear();
  for (size_t link = 0; link < hitEver_.size(); ++link) counts_.Links[link].PeopleEver += hitEver_[link];
  hitEver_.assign(hitEver_.size(), false);
  // Nothing is left to reset here: current_ and hit_ change only with hits that count, and those
  // set IsSeen.
  if (!current_.IsSeen) return;
  const TRecipient person = std::exchange(current_, {});
  TReportCounters &counters = counts_.Counters;
  for (size_t link = 0; link < hit_.size(); ++link) counts_.Links[link].People += hit_[link];
  hit_.assign(hit_.size(), false);
  // Someone with 3 clicks and one virtual opening adds 1 to Openers, Clickers and
  // ClickersWithoutOpen, 3 to Clicks and nothing to RealOpeners.
  const bool hasClicked = person.Clicks > 0, hasOpened = person.RealOpens > 0;
  ++counters.People;
  counters.Openers += hasOpened || person.VirtualOpens > 0;
  counters.RealOpeners += hasOpened;
  counters.ClickersWithoutOpen += hasClicked && !hasOpened;
  counters.ClickersWithOpen += hasClicked && hasOpened;
  counters.Clickers += hasClicked;
  counters.Unsubscribers += person.Unsubscriptions > 0;
  counters.Clicks += person.Clicks;
  counters.RealOpens += person.RealOpens;
  counters.VirtualOpens += person.VirtualOpens;
}

TReportCounts THitCounter::Finish(int64_t emailCount) {
  EndRecipient();
  TReportCounters &c = counts_.Counters;
  // Those who clicked have opened in any case: how many of them were seen opening tells how much is seen.
  if (c.ClickersWithOpen > 1 && c.RealOpeners > 1) {
    // With 40 clickers seen opening, 10 not seen and 200 real openers it is 50 * 200 / 40 = 250. A
    // result above the number of mails is dropped to 0 below.
    const double estimate =
        double(c.ClickersWithOpen + c.ClickersWithoutOpen) * double(c.RealOpeners) / double(c.ClickersWithOpen);
    c.EstimatedOpeners = std::max<int64_t>(std::llrint(estimate), c.Openers); // it adds to them
    if (c.EstimatedOpeners > emailCount) c.EstimatedOpeners = 0;
  }
  return std::move(counts_);
}

// Reading

namespace {

constexpr size_t BlockSize = 1 << 20;

struct TCloseFile {
  void operator()(FILE *file) const { std::fclose(file); }
};

/// False ends the reading.
using THandleHit = std::function<bool(const THit &)>;

/// A file line by line without the whole of it in the memory. False when `handle` said so.
bool ReadHits(const std::string &path, const THandleHit &handle, TProgress &progress) {
  RefuseEndless(path);
  const std::unique_ptr<FILE, TCloseFile> file(std::fopen(path.c_str(), "rb"));
  if (!file) {
    // A missing file counts as read to its end, without hits.
    if (errno == ENOENT) return true;
    throw EFileError(path, errno);
  }
  const int64_t total = FileSize(path);
  std::string block;
  for (int64_t done = 0;;) {
    const size_t left = block.size(); // of a line that the last block has cut
    block.resize(left + BlockSize);
    const size_t read = std::fread(block.data() + left, 1, BlockSize, file.get());
    if (std::ferror(file.get())) throw EFileError(path, errno);
    block.resize(left + read);
    const bool isLast = read < BlockSize;
    // The cut line at the end stays in `block` and the next read is appended to it. Without any
    // line break rfind gives npos, and npos + 1 is 0, so the block grows until the line is whole.
    // The last block is taken entirely, even if no line break ends it.
    const size_t whole = isLast ? block.size() : block.rfind('\n') + 1;
    std::string_view lines = std::string_view(block).substr(0, whole);
    while (!lines.empty())
      if (const auto hit = ReadStoredHit(TakeLine(lines)); hit && !handle(*hit)) return false;
    block.erase(0, whole);
    done += static_cast<int64_t>(read);
    if (!progress.Step(done, total)) throw EAbort();
    if (isLast) return true;
  }
}

TDateTime FirstHitDate(const std::string &path, TProgress &progress) {
  int32_t first = INT32_MAX;
  // All hits must be read, as the file is ordered by recipient and not by time.
  ReadHits(
      path, [&](const THit &hit) { return first = std::min(first, hit.Minute), true; }, progress);
  return UTCToLocal(first == INT32_MAX ? UTCTimeNow() : TDateTime::FromUnixTime(first * int64_t(60'000)));
}

} // namespace

TReportCounts CountHits(const std::string &resultsFile, const TReportHits &links, TReportPeriod &period,
                        int64_t emailCount, TProgress &progress, const TUnsubscribeJudge &judge,
                        const TKeyCounts *people) {
  // Must precede the counter, which takes a copy of the period.
  if (!period.FirstDate()) period = TReportPeriod(FirstHitDate(resultsFile, progress));
  THitCounter counter(links, period, judge, people);
  TRecipientKey last;
  const bool isOrdered = ReadHits(
      resultsFile,
      [&](const THit &hit) {
        // Equal recipients are in order. The first one that is smaller ends the reading, and what
        // `counter` has so far is thrown away.
        if (hit.Recipient < last) return false;
        last = hit.Recipient;
        counter.Add(hit);
        return true;
      },
      progress);
  if (isOrdered) return counter.Finish(emailCount);

  // Other hands were at the file.
  const std::string text = ReadFile(resultsFile);
  // `lines` may point into `text` or `room`, so both have to live until the loop ends. Here the
  // whole file is in memory.
  std::string room;
  THitCounter again(links, period, judge, people);
  for (std::string_view lines = OrderedResults(text, room); !lines.empty();) again.Add(*ReadStoredHit(TakeLine(lines)));
  return again.Finish(emailCount);
}
