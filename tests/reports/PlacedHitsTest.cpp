// Hits on the map, and the marks that follow from a selection there.
#include "reports/PlacedHits.h"
#include <gmock/gmock.h>

using namespace testing;

namespace {

class PlacedHits : public Test {
protected:
  // Keys of 22 characters, chosen so that their order is plain: Anne, Bob, Zoe.
  static constexpr const char *Anne = "aaaaaaaaaaaaaaaaaaaaaa", *Bob = "bbbbbbbbbbbbbbbbbbbbbb",
                              *Zoe = "zzzzzzzzzzzzzzzzzzzzzz";
  static constexpr const char *Lyon = "FR\tB9\tLyon\t45.76\t4.84", *Madrid = "ES\tMD\tMadrid\t40.41\t-3.70";
  // The field between link and place stays empty; place itself brings five fields, from country to
  // longitude.
  static std::string Line(const char *minute, const char *person, int link, const char *place) {
    return std::string("2024120112") + minute + "\t" + person + "\t" + std::to_string(link) + "\t\t" + place + "\r\n";
  }
  PlacedHits() {
    AddContent(list, ContentKind::Email, "Email");
    AddContent(list, ContentKind::Md5, "MD5");
    // Rows 0 to 4 are Zoe, Anne, Bob, Anne, Anne, so one person can have several rows to mark.
    for (const char *key : {Zoe, Anne, Bob, Anne, Anne}) list.AddLine(std::string("x\t") + key);
  }
  static TRecipientKey Key(const char *text) { return *TRecipientKey::From(text); }
  /// By their places in the list.
  std::vector<int> Marked() const {
    std::vector<int> marked;
    for (int i = 0; i < list.GetCount(); ++i)
      if (view.IsMarked(list.Get(i))) marked.push_back(i);
    return marked;
  }
  std::vector<std::string> Towns() const {
    std::vector<std::string> towns;
    for (const TTrackingTowns::TTown &town : hits.Towns().Towns())
      towns.push_back(town.Name + " " + std::to_string(town.Hits));
    return towns;
  }
  // Anne has three hits in Lyon, two of them identical clicks, and one in Madrid; Bob has one in
  // Madrid, and Zoe's has no place.
  const std::string results = Line("00", Anne, -1, Lyon) + Line("05", Anne, 7, Lyon) + Line("05", Anne, 7, Lyon) +
                              Line("09", Anne, 7, Madrid) + Line("01", Bob, -1, Madrid) +
                              Line("02", Zoe, -1, "\t\t\t\t");
  // The order of these members matters: the view refers to the list, and hits and selection are
  // built on the same map.
  TDataList list;
  TRowView view{list, TRowView::Place::Second};
  std::shared_ptr<const TMapData> map = TMapData::Shared();
  TPlacedHits hits{map};
  TMapSelection selection{map};
};

TEST_F(PlacedHits, AHitStandsOnceInItsTown) {
  hits.AddResults(results, {.People = std::vector{Key(Anne)}, .Link = 7});
  EXPECT_THAT(Towns(), ElementsAre("Lyon 2", "Madrid 1")) << "two clicks within a minute are two";
  // Anne's clicks come a second time here, and just her opening is new, so Lyon goes from 2 to 3.
  // The next call adds Bob and brings Madrid to 2.
  hits.AddResults(results, {.People = std::vector{Key(Zoe), Key(Anne)}});
  hits.AddResults(results, {});
  EXPECT_THAT(Towns(), ElementsAre("Lyon 3", "Madrid 2"));
  // Zoe's hit has no town but is still counted, once, although it was added twice.
  EXPECT_EQ(hits.Elsewhere(), 1);
  hits.Clear();
  EXPECT_TRUE(hits.IsEmpty());
}

TEST_F(PlacedHits, CanBeStopped) {
  struct : TProgress {
    bool Step(int64_t, int64_t) override { return false; }
    void Say(std::string_view) override {}
  } stopped;
  // Stopping is reported by false and leaves no hits behind.
  EXPECT_FALSE(hits.AddResults(results, {}, &stopped));
  EXPECT_TRUE(hits.IsEmpty());
}

TEST_F(PlacedHits, ASelectionMarksItsPeopleAndKeepsTheListsOrder) {
  // This mark must vanish, as a selection replaces the marks that were there.
  view.Mark(list.Get(0), true);
  hits.AddResults(results, {});
  // The point takes longitude before latitude, the reverse of the order in the results.
  selection.SelectAt(TMapPoint::At(-3.7, 40.41), TargetKind::Region, true);
  hits.MarkTargeted(selection, view);
  // Madrid has one hit of Anne, which marks the first of her three rows, and one of Bob.
  EXPECT_THAT(Marked(), ElementsAre(1, 2)) << "one hit marks one of the rows of a person";
  selection.ClearSelections();
  selection.SelectAt(TMapPoint::At(4.84, 45.76), TargetKind::Department, true);
  hits.MarkTargeted(selection, view);
  // Three hits in Lyon mark three rows of Anne, and Bob's mark from Madrid is gone.
  EXPECT_THAT(Marked(), ElementsAre(1, 3, 4));
  EXPECT_EQ(list.Get(0).GetField(1), Zoe);
}

} // namespace
