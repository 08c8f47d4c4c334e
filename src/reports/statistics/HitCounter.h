// What the hits of a campaign come to: for each link by the hour, and people by what they did. The hits are read once,
// in the order of "Results.txt" (see Hits.h), where those of one person stand together.
//
// The time that counts begins for each person with his own mail: a campaign goes to other people months later, too. Charts
// show the days after the first sending.
#pragma once
#include "campaign/Record.h"
#include "reports/Hits.h"
#include "reports/LinkResults.h"
#include "reports/ProgramClicks.h"
#include "reports/statistics/ReportPeriod.h"
#include "shared/Ask.h"
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// A link that is followed, as the report calls it.
struct TMapHitRec {
  int32_t LinkId = 0;
  LinkKind Kind = LinkKind::Link;
  std::string Caption, Address;
  std::string Text = {}, Short = {}, Note = {}; // as in TLinkResult
  /// "Link 3 · Our offer"
  std::string Title() const { return Text.empty() ? Caption : Caption + " · " + Text; }
};
using TReportHits = std::vector<TMapHitRec>;
TReportHits ActiveHits(const std::vector<TLinkResult> &results, const TTrackedLinks &links);

/// Real openings were seen; virtual ones are concluded from a click.
struct TReportCounters {
  int64_t Openers = 0;             // people who opened, really or not
  int64_t RealOpeners = 0;         //
  int64_t ClickersWithoutOpen = 0; // people who clicked and didn't really open
  int64_t ClickersWithOpen = 0;    //
  int64_t RealOpens = 0;           // each time
  int64_t VirtualOpens = 0;        //
  int64_t Hits = 0;                // all that were read
  int64_t HitsInPeriod = 0;        //
  int64_t People = 0;              // who did anything in the period
  int64_t Clickers = 0;            // people who clicked a link but that to unsubscribe
  int64_t Clicks = 0;              // each time
  int64_t Unsubscribers = 0;       //
  int64_t EstimatedOpeners = 0;    // with those whose mail program hides it; 0 when there are too few to tell
  int64_t LaterHits = 0;           // after the period
  int64_t EarlierHits = 0;         // before it: on tests
  int64_t BeyondCharts = 0;        // in the period of their people, after the days of the charts

  int64_t Opens() const { return RealOpens + VirtualOpens; }
  bool operator==(const TReportCounters &) const = default;
};

struct TReportCounts {
  TReportCounters Counters;
  struct TLinkTotal {
    int64_t Hits = 0, People = 0;
    int64_t PeopleEver = 0; // also outside the period
  };
  std::vector<TLinkTotal> Links; // in the order of the active links
  std::vector<int32_t> Cells;    // for each hour of the period one for each link
  /// The same for the first days by the hours that had passed since the sending. The clocks may change in between, and two
  /// hours with one name would look like one in which people read twice as much.
  std::vector<int32_t> Passed;
  static constexpr int MostPassed = 72;

  int32_t CellPassed(int hour, size_t link) const { return Passed[static_cast<size_t>(hour) * Links.size() + link]; }
  int32_t Cell(int hour, size_t link) const { return Cells[static_cast<size_t>(hour) * Links.size() + link]; }
};

class THitCounter {
public:
  /// `people` have got the letter that is counted; all others did with the first ones. Null: everybody did.
  THitCounter(const TReportHits &links, const TReportPeriod &period, const TUnsubscribeJudge &judge = {},
              const TKeyCounts *people = nullptr);
  void Add(const THit &hit);
  /// After the last hit. The number of people to whom the campaign went bounds the estimate.
  TReportCounts Finish(int64_t emailCount);

private:
  /// When a hit was, in both ways of counting; -1 outside of the charts.
  struct TPlace {
    bool Counts;
    int Hour, Passed;
  };
  /// Of the present recipient.
  struct TOwnHit {
    int32_t Minute, Link;
    bool Virtual;
  };
  void Take(const TOwnHit &hit);
  void Count(size_t link, const TPlace &place, bool isVirtual);
  bool IsUnconfirmed();
  void EndRecipient();
  TReportPeriod period_;
  const TKeyCounts *people_;
  std::map<int32_t, TReportPeriod::TBounds> bounds_; // by when the mail of a person left
  TReportPeriod::TBounds time_{};                    // of the present recipient
  TReportHits links_;
  int lastLink_ = -1; // the index found last
  TReportCounts counts_;
  TRecipientKey recipient_;
  struct TRecipient {
    bool IsSeen = false;
    int64_t Clicks = 0, Unsubscriptions = 0, RealOpens = 0, VirtualOpens = 0;
  } current_;
  std::vector<TOwnHit> own_; // until all are known: some may be those of a program
  TUnsubscribeJudge judge_;
  std::optional<std::vector<TRecipientKey>> unconfirmed_;
  TPlace PlaceOf(const TOwnHit &hit);
  TReportPeriod::TBounds BoundsOf(const THit &hit);
  std::vector<bool> hit_, hitEver_; // the links that the present recipient hit, in the period and at any time
};

/// Counts the results of a file, which is read in parts: it may be larger than the memory. Without a first date the period
/// begins with the first hit; `period` tells. A campaign without the file has no hits. Throws EFileError, and EAbort when
/// it was stopped.
TReportCounts CountHits(const std::string &resultsFile, const TReportHits &links, TReportPeriod &period,
                        int64_t emailCount, TProgress &progress, const TUnsubscribeJudge &judge = {},
                        const TKeyCounts *people = nullptr);
