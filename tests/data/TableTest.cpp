// Rows, columns, keys and searches of a table in memory.
#include "data/RowView.h"
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Copies the values, in the order of the list given, so they can be compared whatever happens to
// the rows later.
std::vector<std::string> Column(const TRowList &rows, int field = 0) {
  std::vector<std::string> values;
  for (const TRow row : rows) values.emplace_back(row.GetField(field));
  return values;
}

// The first line is declared to be the captions, so nothing depends on how a header would be
// detected. A failed load is reported, but the table is returned all the same.
std::unique_ptr<TDataList> Table(std::string_view text) {
  auto table = std::make_unique<TDataList>();
  EXPECT_TRUE(table->LoadFromText(text, {.Header = HeaderLine::Present})) << table->LastError();
  return table;
}

TEST(Rows, FieldsAreReadAndWritten) {
  const auto table = Table("Nom\tVille\tNote\r\nLéa\tLyon\t1\r\nBob\r\n");
  const TRow bob = table->Get(1);
  EXPECT_EQ(bob.GetField(2), "");
  // A tab or line break inside a field would split the row when saved. Each becomes a space, and
  // \r\n together just one.
  bob.SetField(2, "a\tb\r\nc");
  EXPECT_EQ(bob.Getline(), "Bob\t\ta b c");
  // The source lies in the text that is being rewritten, so the write must not destroy it before
  // it is copied.
  bob.SetField(1, bob.GetField(2)); // a text of the row itself
  bob.SetField(2, "");
  // There is no column 7: the write is ignored and the row doesn't grow.
  bob.SetField(7, "outside");
  EXPECT_EQ(bob.Getline(), "Bob\ta b c\t");
  EXPECT_EQ(table->Get(0).GetInteger(2), 1);
  EXPECT_EQ(table->Get(0).GetInteger(0), 0);
  // A row past the end is an empty handle: it tests false, and reading from it gives an empty
  // text.
  EXPECT_FALSE(table->Get(2));
  EXPECT_EQ(table->Get(2).GetField(0), "");
}

TEST(Rows, HandlesSurviveSortingAndRemoval) {
  const auto table = Table("Nom\nc\na\nb\n");
  const TRow c = table->Get(0), a = table->Get(1);
  table->Rows().Sort(0, CompareType::Plain);
  // A handle stays with its row, not with its place: c moves from 0 to 2 by sorting, then to 1
  // when a is removed.
  EXPECT_EQ(table->IndexOf(c), 2);
  a.SetFlag(RowFlag::ToDelete, true);
  table->Rows().PackToDelete();
  EXPECT_FALSE(a);
  EXPECT_EQ(a.GetField(0), "");
  EXPECT_EQ(c.GetField(0), "c");
  EXPECT_EQ(table->IndexOf(c), 1);
  EXPECT_EQ(table->IndexOf(a), -1);
}

TEST(Rows, CopyOfATableGoesItsOwnWay) {
  const auto table = Table("Nom\na\nb\n");
  // Edited before the copy is made, so the copy has to take over changed texts as well as loaded
  // ones.
  table->Get(0).SetField(0, "edited");
  TDataList copy(*table);
  table->Get(0).SetField(0, "original again");
  copy.Get(1).SetField(0, "copied");
  copy.AddLine("new");
  EXPECT_THAT(Column(table->Rows()), ElementsAre("original again", "b"));
  EXPECT_THAT(Column(copy.Rows()), ElementsAre("edited", "copied", "new"));
}

TEST(Rows, AnotherTableTakesThePlace) {
  struct TListener : TTableListener {
    int columns = 0, rows = 0;
    void ColumnsChanged(const std::vector<int> &) override { ++columns; }
    void RowsChanged() override { ++rows; }
  } listener;
  const auto table = Table("Nom\na\nb\n"), other = Table("Ville\nx\n");
  table->AddListener(listener);
  *table = *other;
  // Comes after the assignment, so table must still show "x": the two share no changes.
  other->Get(0).SetField(0, "edited");
  EXPECT_EQ(table->getFieldCaption(0), "Ville");
  EXPECT_THAT(Column(table->Rows()), ElementsAre("x"));
  EXPECT_EQ(listener.columns, 1);
  EXPECT_EQ(listener.rows, 1);
  EXPECT_FALSE(table->IsDirty());

  const auto third = Table("Pays\nFR\nDE\n");
  *table = std::move(*third); // which can be used again
  EXPECT_THAT(Column(table->Rows()), ElementsAre("FR", "DE"));
  // Rows that were moved in belong to the table that took them, so it can find their places.
  EXPECT_EQ(table->IndexOf(table->Get(1)), 1);
  EXPECT_EQ(listener.rows, 2);
  EXPECT_EQ(third->GetCount(), 0);
  third->InsertColumn(-1, FieldType::Str, ContentKind::None, "Nom");
  EXPECT_EQ(third->AddLine("Léa").GetField(0), "Léa");
  EXPECT_EQ(table->Get(0).GetField(0), "FR");
}

TEST(Rows, AListOutlivesTheRowsThatItNames) {
  // The list beside holds far more rows than the table has after the assignment, so most of what
  // it names no longer exists.
  const auto table = Table("Nom\n" + std::string(100'000, '\n') + "last\n");
  TRowList beside(*table), shown(*table);
  beside.Assign(table->Rows());
  *table = std::move(*Table("Nom\na\nb\n")); // a view hears of it a moment later
  EXPECT_EQ(beside.IndexOf(table->Get(1)), 1);
  // Reads the flags of every row that the old list names; those that are gone must be skipped,
  // which leaves the two new rows.
  shown.AssignFlagged(beside, RowFlag::Shown);
  EXPECT_THAT(Column(shown), ElementsAre("a", "b"));
}

TEST(Rows, FieldsThatAWorkerHasChangedComeBack) {
  const auto table = Table("Nom\na\nb\nc\n");
  table->Get(1).SetFlag(RowFlag::Marked, true);
  const TRow c = table->Get(2);
  TDataList copy(*table);
  copy.Get(0).SetField(0, "mended");
  copy.Get(1).SetFlag(RowFlag::Marked, false);
  // Only the texts come back. The mark cleared in the copy stays set here, and the handle c keeps
  // its row.
  table->TakeFields(copy);
  EXPECT_THAT(Column(table->Rows()), ElementsAre("mended", "b", "c"));
  EXPECT_TRUE(table->Get(1).GetFlag(RowFlag::Marked));
  EXPECT_EQ(table->IndexOf(c), 2);
  EXPECT_TRUE(table->IsDirty());
}

// Each new text is longer than a thousand bytes, so keeping the replaced ones would take about 60
// MB. The limit of 30 MB holds only if their space is regained. In the last round, 59, row 500
// gets the number 559.
TEST(Rows, ManyEditsDontPileUp) {
  TDataList table;
  table.InsertColumn(-1, FieldType::Str, ContentKind::None, "Nom");
  for (int i = 0; i < 1000; ++i) table.AddLine(std::to_string(i));
  const std::string filling(1000, 'x');
  for (int round = 0; round < 60; ++round) // 60 MB written in all
    for (int i = 0; i < 1000; ++i) table.Get(i).SetField(0, std::to_string(i + round) + filling);
  EXPECT_LT(table.TextBytes(), 30u << 20);
  EXPECT_EQ(table.Get(500).GetField(0), "559" + filling);
}

TEST(Sorting, ByTextNumberAndSeveralKeys) {
  const auto table = Table("Nom\tNombre\tNote\nzoé\tA\t10\nÉmile\tB\t9\nemile\tA\t-2,5\n\tC\t\nZoe\tD\t9\n");
  table->Fields()[2].Type = FieldType::Dec;
  table->Rows().Sort(0, CompareType::Plain);
  EXPECT_THAT(Column(table->Rows()), ElementsAre("", "Émile", "emile", "zoé", "Zoe")); // equal ones keep their order
  // The comma is read as a decimal sign, so -2,5 comes before 9, and an empty field before any
  // number.
  table->Rows().Sort(2, CompareType::ByType);
  EXPECT_THAT(Column(table->Rows(), 2), ElementsAre("", "-2,5", "9", "9", "10"));
  // The true turns the order of names round: both Zoes come first, then both Emiles, then the
  // empty name. Within equal names the numbers rise: 9, 10, then -2,5, 9.
  const TSortKey keys[] = {{0, CompareType::Plain, true}, {2, CompareType::ByType, false}};
  table->Rows().Sort(keys);
  EXPECT_THAT(Column(table->Rows(), 2), ElementsAre("9", "10", "-2,5", "9", ""));
  // Longest first, counted in characters. By bytes Émile would come before emile and zoé before
  // Zoe; as they are equally long, they keep the order of the sort before.
  table->Rows().Sort(0, CompareType::Length, false);
  EXPECT_THAT(Column(table->Rows()), ElementsAre("emile", "Émile", "Zoe", "zoé", ""));
}

TEST(Sorting, LargeTablesSortLikeSmallOnes) {
  TDataList table;
  table.InsertColumn(-1, FieldType::Str, ContentKind::None, "Nom");
  table.BeginUpdate();
  uint32_t number = 1;
  for (int i = 0; i < 230000; ++i) { // enough for several threads
    // Unsigned overflow wraps, so the sequence is the same in each run. The top 12 bits give at
    // most 4096 names for 230,000 rows, so many rows share a name.
    number = number * 1664525 + 1013904223;
    table.AddLine("name " + std::to_string(number >> 20) + "\t" + std::to_string(i));
  }
  table.EndUpdate();
  table.Rows().Sort(0, CompareType::Plain);
  for (int i = 1; i < table.GetCount(); ++i) {
    const TRow before = table.Get(i - 1), row = table.Get(i);
    const int order = before.GetField(0).compare(row.GetField(0));
    // The second field holds the order in which rows were added. Among equal names it must rise,
    // which proves that the sort stays stable when the work is divided.
    ASSERT_TRUE(order < 0 || (order == 0 && before.GetInteger(1) < row.GetInteger(1))) << i;
  }
}

TEST(Sorting, DatesFollowTheirFormat) {
  const auto table = Table("Date\n03/02/2024\n2024-01-31\n01/12/2023\n01/03/2024 10:30\n01/03/2024 09:00\n");
  table->Fields()[0].Type = FieldType::Date;
  // With the day first, 03/02/2024 is in February and 01/03/2024 in March. With the month first,
  // as below, they are in March and January. 2024-01-31 means the same both ways.
  table->Fields()[0].Dates = TDateReader(TDateReader::Years::Near, TDateReader::Order::DayFirst);
  table->Rows().Sort(0, CompareType::ByType);
  EXPECT_THAT(Column(table->Rows()),
              ElementsAre("01/12/2023", "2024-01-31", "03/02/2024", "01/03/2024 09:00", "01/03/2024 10:30"));
  table->Fields()[0].Dates = TDateReader(TDateReader::Years::Near, TDateReader::Order::MonthFirst);
  table->Rows().Sort(0, CompareType::ByType);
  EXPECT_THAT(Column(table->Rows()),
              ElementsAre("01/12/2023", "01/03/2024 09:00", "01/03/2024 10:30", "2024-01-31", "03/02/2024"));
}

// The columns are plain text, yet ByType looks at the values. 31/01/2024 can only have the day
// first and 01/31/2024 only the month, which settles how the others are read. One value like "9
// rue X" makes it all text, so "10" comes before "9".
TEST(Sorting, TextsThatAreAllNumbersOrDatesSortAsSuch) {
  const struct {
    const char *what;
    std::vector<std::string> sorted;
  } columns[] = {{"numbers", {"", "-3", "9", "10", "100,5"}},
                 {"days first", {"01/02/2023", "31/01/2024", "02/02/2024"}},
                 {"months first", {"02/01/2023", "01/31/2024", "02/02/2024"}},
                 {"years first", {"2023-12-31", "2024-01-02 10:00"}},
                 {"texts", {"10", "9", "9 rue X"}}};
  for (const auto &[what, sorted] : columns) {
    TDataList table;
    AddContent(table, ContentKind::None, "A");
    // Added in reverse, so the expected order can't be there before the sort.
    for (auto value = sorted.rbegin(); value != sorted.rend(); ++value) table.AddLine(*value);
    table.Rows().Sort(0, CompareType::ByType);
    std::vector<std::string> values;
    for (const TRow row : table.Rows()) values.emplace_back(row.GetField(0));
    EXPECT_EQ(values, sorted) << what;
    // What the sort finds out about the values isn't written to the column.
    EXPECT_EQ(table.Fields()[0].Type, FieldType::Str);
  }
}

TEST(Finding, InASortedListBesideTheTable) {
  const auto table = Table("Email\nzoe@a.org\nBob@b.org\nbob@b.org\nanne@c.org\nbobby@b.org\n");
  TRowList sorted(*table);
  sorted.Assign(table->Rows());
  // Gives anne, Bob, bob, bobby, zoe. The searches below need this order, and their results are
  // places in this list, not in the table.
  sorted.Sort(0, CompareType::Plain);
  EXPECT_EQ(table->Get(0).GetField(0), "zoe@a.org"); // the table keeps its order
  EXPECT_EQ(sorted.Find(0, "BOB@b.org"), 1);
  EXPECT_EQ(sorted.Find(0, "bob"), -1);
  // The bounds go in as the part to search and come out as the first and last match, here 1 and 2.
  int first = 0, last = sorted.GetCount() - 1;
  EXPECT_TRUE(sorted.FindRangeFromTo(0, {}, first, last, "bob@b.org"));
  EXPECT_THAT((std::vector{first, last}), ElementsAre(1, 2));
  // Sets both bounds anew: 1 and 2 go in, yet bobby at 3 is found as well.
  EXPECT_TRUE(sorted.FindRange(0, {KeyKind::Begin}, first, last, "bob"));
  EXPECT_THAT((std::vector{first, last}), ElementsAre(1, 3));
  EXPECT_FALSE(sorted.FindRange(0, {}, first, last, "carl"));
  EXPECT_EQ(first, -1);
  int place = 0;
  // "carl" isn't there; it would belong between bobby at 3 and zoe at 4, so the place is 4.
  sorted.FindToInsertInRange(0, {}, place, 0, sorted.GetCount() - 1, "carl");
  EXPECT_EQ(place, 4);
}

TEST(Finding, ValuesAreComparedByCharacter) {
  const auto table = Table("Nom\nÉléonore\n");
  const TRow row = table->Get(0);
  EXPECT_EQ(row.CompareToValue(0, {}, false, "eleonore"), 0);
  // When one text begins with the other, the result is the number of characters left over: 8 - 6 =
  // 2.
  EXPECT_EQ(row.CompareToValue(0, {}, false, "eleono"), 2);
  EXPECT_LT(row.CompareToValue(0, {}, false, "f"), 0);
  EXPECT_GT(row.CompareToValue(0, {}, true, "f"), 0);
  // For Contains the result is the place of the match, counted from 1 in characters. In Éléonore,
  // "nore" starts at the fifth; in bytes it would be the seventh.
  EXPECT_EQ(row.CompareToValue(0, {KeyKind::Contains}, false, "NORE"), 5);
  EXPECT_EQ(row.CompareToValue(0, {KeyKind::Begin, 3, 0}, false, "élé"), 0);
  EXPECT_EQ(row.CompareToValue(0, {KeyKind::End, 2, 0}, false, "re"), 0);
  EXPECT_TRUE(row.RegExpr(0, "^.{8}$"));
  EXPECT_FALSE(row.RegExpr(4, "."));
}

TEST(Columns, InsertedAndDeletedWithTheirFields) {
  const auto table = Table("A\tB\tC\n1\t2\t3\n4\n\n7\t8\t9\textra\n");
  table->InsertColumn(1, FieldType::Str, ContentKind::None, "New");
  table->InsertColumn(-1, FieldType::Str, ContentKind::None, "Last");
  // A new column in the middle adds an empty field, but one at the end leaves the row as it is. A
  // short row such as "4" isn't filled up either.
  EXPECT_EQ(table->Get(0).Getline(), "1\t\t2\t3");
  EXPECT_EQ(table->Get(1).Getline(), "4");
  // Fills the gap: "4" becomes "4", an empty field and "5", so that deleting column 0 leaves a tab
  // and "5".
  table->Get(1).SetField(2, "5");
  table->DeleteColumn(0);
  EXPECT_EQ(table->Get(0).Getline(), "\t2\t3");
  EXPECT_EQ(table->Get(1).Getline(), "\t5");
  table->DeleteColumn(2);
  EXPECT_EQ(table->Get(0).Getline(), "\t2");
  // The row with "extra" had more fields than there were captions, so loading made a fourth
  // column. Its caption is made up by the program and is therefore asked for, not written here.
  EXPECT_EQ(table->Fields().Header('|'), "New|B|" + table->getFieldCaption(2) + "|Last");
}

TEST(Columns, OfALongListChangeLikeThoseOfAShortOne) {
  // Five kinds of row: full, short, with empty fields only, with one field too many, and with a
  // very long field. The long list repeats them 20,000 times, so its row i must always equal row i
  // % 5 of the short one.
  const std::string kinds = "1\t2\t3\n4\n\t\t\n7\t8\t9\textra\n" + std::string(300, 'x') + "\ty\n";
  const auto shortList = Table("A\tB\tC\n" + kinds);
  std::string rows = "A\tB\tC\n";
  for (int i = 0; i < 20'000; ++i) rows += kinds;
  const auto longList = Table(rows);
  ASSERT_EQ(longList->GetCount(), 100'000);
  const TDataList before = *longList;
  for (TDataList *list : {&*shortList, &*longList}) {
    list->DeleteColumn(1);
    list->InsertColumn(0, FieldType::Str, ContentKind::None, "New");
  }
  // A row must still be editable after the columns have changed. It is emptied again below, or the
  // comparison would count it as different.
  longList->Get(7).SetField(0, "edited");
  EXPECT_EQ(longList->Get(7).Getline(), "edited\t\t");
  longList->Get(7).SetField(0, "");
  int others = 0;
  for (int i = 0; i < longList->GetCount(); ++i)
    others += longList->Get(i).Getline() != shortList->Get(i % 5).Getline();
  EXPECT_EQ(others, 0);
  // Row 99,998 is of the fourth kind, as 99,998 % 5 = 3. The copy was made before the columns
  // changed and must still have the old ones.
  EXPECT_EQ(before.Get(99'998).Getline(), "7\t8\t9\textra") << "a copy keeps its own";
}

TEST(Columns, AWholeTableComesIntoAnEmptyOne) {
  const auto source = Table("A\tB\n1\t2\n3\t4\n5\t6\n");
  source->Get(0).SetFlag(RowFlag::Marked, true);
  source->Get(1).SetFlag(RowFlag::ToDelete, true);
  source->Rows().PackToDelete();
  TDataList target;
  target.LoadFromDatalist(*source);
  // The source is checked afterwards: it must still have "1" here, whether or not the two tables
  // share texts.
  target.Get(0).SetField(0, "x");
  target.AddLine("7\t8");
  EXPECT_THAT(Column(target.Rows()), ElementsAre("x", "5", "7"));
  EXPECT_EQ(target.GetFlagCount(RowFlag::Marked), 0);
  EXPECT_THAT(Column(source->Rows()), ElementsAre("1", "5"));
}

TEST(Columns, RowsOfAnotherTableComeThroughAMap) {
  const auto source = Table("Name\tEmail\nZoé\tz@a.org\nBob\tb@a.org\n");
  const auto target = Table("Courriel\tName\n");
  const std::vector<int> map = target->BuildFieldMapArray(*source);
  // Courriel is matched with Email although the captions differ. The map swaps the two columns, so
  // Bob arrives with his address first.
  ASSERT_THAT(map, ElementsAre(1, 0));
  source->Get(1).SetFlag(RowFlag::Marked, true);
  target->Rows().AddRows(source->Rows(), FlagMask(RowFlag::Marked), map);
  ASSERT_EQ(target->GetCount(), 1);
  EXPECT_EQ(target->Get(0).Getline(), "b@a.org\tBob");
  TDataList marked;
  marked.LoadFromDatalist(*source, FlagMask(RowFlag::Marked));
  EXPECT_THAT(Column(marked.Rows()), ElementsAre("Bob"));
}

TEST(Keys, GroupRowsAndFilterThem) {
  const auto table = Table("Email\na@x.org\nb@Y.org\nc@y.org\nnobody\n");
  TRowView view(*table);
  view.ChangeKeyField(0, {KeyKind::Domain});
  // Refers to the view's own list, so it shows the new keys after each ChangeKeyField.
  const TKeyList &keys = view.Keys();
  // The domains Y.org and y.org are one key, written as first met. A text without a domain goes
  // under the empty key, which sorts first.
  ASSERT_EQ(keys.GetCount(), 3);
  EXPECT_EQ(keys.getKeyValue(0), "");
  EXPECT_EQ(keys.getKeyValue(2), "Y.org");
  EXPECT_EQ(keys.GetKeyCount(2), 2);
  EXPECT_EQ(keys.IndexOf("y.ORG"), 2);
  view.Keys().SetKeySort(KeySort::ByCount);
  EXPECT_EQ(keys.getKeyValue(0), "Y.org");
  // Needed before the filter, which takes a key by its place: only in order of value is Y.org at
  // 2.
  view.Keys().SetKeySort(KeySort::ByValue);
  view.AddKeyFilter(2);
  view.ApplyFilters();
  EXPECT_EQ(table->GetFlagCount(RowFlag::Shown), 2);
  EXPECT_FALSE(table->Get(0).GetFlag(RowFlag::Shown));
  // Without a key field the key filter is gone too, and all four rows are shown.
  view.ChangeKeyField(-1);
  EXPECT_EQ(table->GetFlagCount(RowFlag::Shown), 4);
  table->Get(1).SetFlag(RowFlag::Marked, true);
  view.ChangeKeyField(0, {KeyKind::Mark});
  ASSERT_EQ(keys.GetCount(), 2);
  // The value to filter by is taken from a marked row, so the test needn't know how a mark is
  // written as a key.
  view.Filters().Add(0, {KeyKind::Mark}, table->Get(1).GetCalcField(0, {KeyKind::Mark}));
  view.ApplyFilters();
  EXPECT_EQ(table->GetFlagCount(RowFlag::ShownMarked), 1);
  EXPECT_EQ(table->GetFlagCount(RowFlag::Shown), 1);
}

// The expected rows are named by their first field, whichever field the match was in.
struct TSearchCase {
  const char *text;
  SearchMatch match;
  int field; // -1: all
  std::vector<std::string> found;
};

TEST(Searching, EveryKindOfMatch) {
  const auto table = Table("Prénom\tNom\nÉmile\tZola\nEmma\tBovary\nJulien\tSorel\n");
  // Case and accents don't count, so "EM" finds Émile. An empty text finds nothing, and neither
  // does one that runs across the tab between two fields.
  const TSearchCase cases[] = {
      {"EM", SearchMatch::Contains, -1, {"Émile", "Emma"}},
      {"o", SearchMatch::Contains, 1, {"Émile", "Emma", "Julien"}},
      {"o", SearchMatch::Contains, 0, {}},
      {"emma", SearchMatch::Equal, -1, {"Emma"}},
      {"mma", SearchMatch::Equal, -1, {}},
      {"zo", SearchMatch::Begins, -1, {"Émile"}},
      {"Y", SearchMatch::Ends, -1, {"Emma"}},
      {"ile", SearchMatch::Ends, -1, {"Émile"}},
      {"^.{5}$", SearchMatch::Pattern, 0, {"Émile"}},
      {"", SearchMatch::Contains, -1, {}},
      {"e\tz", SearchMatch::Begins, -1, {}},
  };
  for (const TSearchCase &test : cases) {
    SCOPED_TRACE(test.text);
    TSearchOptions options;
    options.Text = test.text;
    options.Match = test.match;
    options.Scope = test.field < 0 ? SearchScope::AllFields : SearchScope::OneField;
    options.Field = test.field;
    options.Action = SearchAction::Mark;
    // Without this the marks of the case before would be counted among the rows found.
    options.ClearMarks = true;
    EXPECT_EQ(FullSearch(TRowView(*table), table->Rows(), options), static_cast<int>(test.found.size()));
    std::vector<std::string> found;
    for (const TRow row : table->Rows())
      if (row.GetFlag(RowFlag::Marked)) found.emplace_back(row.GetField(0));
    EXPECT_EQ(found, test.found);
  }
  // Without the action Mark the result is the row counted from 1, or 0 for none. Continue starts
  // behind the row given: after row 0 it finds Emma, which is 2, and after row 1 nothing.
  TSearchOptions next;
  next.Text = "em";
  EXPECT_EQ(FullSearch(TRowView(*table), table->Rows(), next), 1);
  next.Continue = true;
  EXPECT_EQ(FullSearch(TRowView(*table), table->Rows(), next, 0), 2);
  EXPECT_EQ(FullSearch(TRowView(*table), table->Rows(), next, 1), 0);
}

// The stored domain is the ASCII form of müller.example. Both spellings must lead to Eva, the
// second row, in one field as in all.
TEST(Searching, AnAddressIsFoundAsItIsShownAndAsItIsSentTo) {
  const auto table = Table("Email\tNom\nann@x.example\tAnn\neva@xn--mller-kva.example\tEva\n");
  for (const SearchScope scope : {SearchScope::AllFields, SearchScope::OneField})
    for (const char *text : {"@Müll", "xn--mller"}) {
      TSearchOptions options;
      options.Text = text;
      options.Scope = scope;
      options.Field = 0;
      EXPECT_EQ(FullSearch(TRowView(*table), table->Rows(), options), 2) << text;
    }
}

// Counts what the table tells. origins has an entry for each column as it is now: the place it had
// before, or -1 for a new one.
struct TCountingListener : TTableListener {
  int rows = 0, single = 0;
  std::vector<int> origins;
  void ColumnsChanged(const std::vector<int> &from) override { origins = from; }
  void RowsChanged() override { ++rows; }
  void RowChanged(const TRow &) override { ++single; }
};

TEST(Changes, AreToldOnceAndCounted) {
  const auto table = Table("A\n1\n2\n");
  TCountingListener listener;
  table->AddListener(listener);
  EXPECT_FALSE(table->IsDirty());
  table->Get(0).SetFlag(RowFlag::Marked, true);
  EXPECT_EQ(listener.single, 1);
  EXPECT_FALSE(table->IsDirty()); // flags aren't saved
  // Until EndUpdate changes of rows are held back, then told as one, however many there were.
  table->BeginUpdate();
  for (const TRow row : table->Rows()) row.SetField(0, "x");
  table->AddLine("3");
  EXPECT_EQ(listener.rows, 0);
  table->EndUpdate();
  EXPECT_EQ(listener.rows, 1);
  EXPECT_TRUE(table->IsDirty());
  table->SetDirty(false);
  table->Fields()[0].FName = "B";
  EXPECT_TRUE(table->IsDirty());
  table->BeginUpdate();
  table->InsertColumn(-1, FieldType::Str, ContentKind::None, "C");
  // Columns are told at once, even during an update, and each time against the state just before:
  // after D is inserted in front, A comes from 0 and C from 1.
  EXPECT_THAT(listener.origins, ElementsAre(0, -1));
  table->InsertColumn(0, FieldType::Str, ContentKind::None, "D");
  EXPECT_THAT(listener.origins, ElementsAre(-1, 0, 1));
  table->EndUpdate();
  table->DeleteColumn(1);
  EXPECT_THAT(listener.origins, ElementsAre(0, 2));
}

TEST(Changes, WhoSetsWhatIsSetChangesNothing) {
  const auto table = Table("A\tB\n1\t2\n3\n");
  TCountingListener listener;
  table->AddListener(listener);
  // Does each change twice. The second time nothing differs, so the listener may hear of it only
  // once.
  const auto both = [&](const std::function<void()> &set) { set(), set(); };
  both([&] { table->SetFlagOfAll(RowFlag::Marked, true); });
  both([&] { table->SetFlags(RowFlag::Shown, [](const TRow &row) { return row.GetField(0) == "1"; }); });
  EXPECT_EQ(listener.rows, 2);
  both([&] { table->Get(0).SetFlag(RowFlag::Marked, false); });
  // The line break isn't stored as such, so the new text has to be compared in its stored form, or
  // the second call would count as a change.
  both([&] { table->Get(0).SetField(1, "x\n"); });
  both([&] { table->Get(1).SetLine("4"); });
  EXPECT_EQ(listener.single, 3);
  table->SetDirty(false);
  table->Get(1).SetLine("4");
  // This row has no second field. Setting it to empty reads the same as before, so the table stays
  // unchanged.
  table->Get(1).SetField(1, "");
  EXPECT_FALSE(table->IsDirty());
}

} // namespace
