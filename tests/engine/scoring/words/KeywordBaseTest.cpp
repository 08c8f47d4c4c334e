/*
 * Checks which compiled keyword databases are accepted, what is dropped from them and where they
 * are loaded from. Sources are compiled in memory, single bytes or records are then overwritten,
 * and the result goes to TKeywordBase::FromBytes. Structural damage must raise EKeywordBase, while
 * a line that merely can't be used is left out and listed. The file tests work in the temporary
 * folder and rely on the order of their steps, since each step replaces or adds files.
 */
#include "base/Files.h"
#include "engine/scoring/keywords/KeywordData.h"
#include "engine/scoring/words/KeywordDictionaries.h"
#include "engine/scoring/words/Keywords.h"
#include <filesystem>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The tests reach sections, lines and terms by index and look for "second" in the bytes, so a
// change in the order or the wording here has to be followed there.
constexpr const char *Source = "=== A: phrases\na b|c+d\n=== P: patterns\nfirst\nsecond\nthird\n=== K: "
                               "named-patterns\nX:first\nY:second\n=== S: sections\nA\nP\n=== D: digest-array\nx\n";

// Copied out with memcpy, since the bytes of a string needn't be aligned for the header. The
// database must be at least as long as the header.
TLsHeader HeaderOf(const std::string &database) {
  TLsHeader header;
  std::memcpy(&header, database.data(), sizeof header);
  return header;
}

// The table's offset counts bytes from the start of the database, the index counts records. The
// reference writes straight into the string and holds until the string is resized. The index isn't
// checked.
template <class TRecord> TRecord &Record(std::string &database, const TLsTable &table, uint32_t index) {
  return *reinterpret_cast<TRecord *>(database.data() + table.Offset + index * sizeof(TRecord));
}

/// A database from outside with patterns that don't compile.
std::string WithBadPatterns() {
  std::string database = KeywordDatabase(Source);
  // Both texts have six bytes, so offsets and lengths stay right and only the pattern is bad. The
  // first hit is the line of P; "Y:second" in K remains as it is.
  database.replace(database.find("second"), 6, "sec(nd");
  return database;
}

} // namespace

TEST(KeywordBase, RefusesDamagedDatabases) {
  const std::string good = KeywordDatabase(Source);
  const TLsHeader header = HeaderOf(good);
  // Shows that the undamaged bytes pass, without which the refusals below would prove nothing.
  EXPECT_NO_THROW(TKeywordBase::FromBytes(good));
  using TDamage = std::function<void(std::string &)>;
  // Entries break the total size, a table in the header, or a range by which one record points to
  // others. The extreme values matter: FirstLine 0xFFFFFFFF plus the 3 lines of P wraps to 2 in 32
  // bits and would look like a valid end.
  const TDamage table[] = {
      [](std::string &bytes) { bytes.clear(); },
      [](std::string &bytes) { bytes.resize(59); },
      [](std::string &bytes) { bytes[0] = 'X'; },
      [](std::string &bytes) { bytes.pop_back(); },
      [](std::string &bytes) { bytes += ' '; },
      [](std::string &bytes) { reinterpret_cast<TLsHeader *>(bytes.data())->Lines.Count = 0x10000000; },
      [](std::string &bytes) { reinterpret_cast<TLsHeader *>(bytes.data())->Terms.Offset += 4; },
      [&](std::string &bytes) { Record<TLsSection>(bytes, header.Sections, 0).LineCount = 1000; },
      [&](std::string &bytes) { Record<TLsSection>(bytes, header.Sections, 0).LineCount = -1; },
      [&](std::string &bytes) { Record<TLsSection>(bytes, header.Sections, 1).FirstLine = 0xFFFFFFFF; },
      [&](std::string &bytes) { Record<TLsSection>(bytes, header.Sections, 4).LineCount = 1000; },
      [&](std::string &bytes) { Record<TLsSection>(bytes, header.Sections, 0).Name = header.Strings.Count - 15; },
      [&](std::string &bytes) { Record<TLsLine>(bytes, header.Lines, 0).Length = 1000; },
      [&](std::string &bytes) { Record<TLsLine>(bytes, header.Lines, 1).First = header.Strings.Count; },
      [&](std::string &bytes) { Record<TLsLine>(bytes, header.Lines, 1).Counter = 0; },
      [&](std::string &bytes) { Record<TLsTerm>(bytes, header.Terms, 0).GroupCount = 1000; },
      [&](std::string &bytes) { Record<TLsGroup>(bytes, header.Groups, 0).FirstElement = 1000; },
      [&](std::string &bytes) { Record<TLsElement>(bytes, header.Elements, 0).Offset = 0xFFFFFFFE; },
  };
  for (const TDamage &damage : table) {
    std::string bytes = good;
    damage(bytes);
    // The lambdas have no names, so a failure prints the index of its entry in the table.
    EXPECT_THROW(TKeywordBase::FromBytes(bytes), EKeywordBase) << &damage - table;
  }
}

TEST(KeywordBase, LeavesOutLinesThatWouldStopAScan) {
  TLsDico dico(TKeywordBase::FromBytes(WithBadPatterns()));
  EXPECT_THAT(dico.Base()->LeftOut(), ElementsAre(HasSubstr("\"sec(nd\": Parenthese manquante")));
  EXPECT_EQ(dico.Lines("p").size(), 2U);
  // "third" stands after the dropped line, so this match shows that the scan gets past the gap.
  EXPECT_NE(dico.MatchRegex("p", "the third"), nullptr);
}

TEST(KeywordBase, EndsACircleOfNames) {
  std::string database = KeywordDatabase("=== A: sections\nBB\nCC\n=== BB: sections\nCC\n=== CC: phrases\n<5>free\n");
  // Both lines of A and that of BB name BB now.
  const TLsHeader header = HeaderOf(database);
  const TLsLine name = Record<TLsLine>(database, header.Lines, 0);
  // Only the start of the name changes. The lengths still fit because BB and CC are equally long.
  // BB now names itself, and following the names without a stop would never end.
  for (const uint32_t line : {1U, 2U}) Record<TLsLine>(database, header.Lines, line).First = name.First;
  TLsDico dico(TKeywordBase::FromBytes(database));
  dico.ClearMatchCount("a");
  EXPECT_EQ(dico.GetSectionScore("a", 1), 0);
}

TEST(KeywordDictionaries, LoadTheBuiltInOneAndTheFileBesideTheProgram) {
  const std::string folder = testing::TempDir() + "keywords/", path = folder + "Lumasieve.kwo";
  // Files of an earlier run would change the first step, which needs an empty folder.
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder);
  TBlock builtIn;
  GetKeywordData(builtIn);
  const auto load = [&](const std::string &first = {}) { return LoadKeywordDictionaries(builtIn, first, folder); };

  TKeywordDictionaries loaded = load();
  ASSERT_TRUE(loaded.Embedded);
  EXPECT_FALSE(loaded.File);
  EXPECT_EQ(loaded.KeywordFilePath, "");
  EXPECT_THAT(loaded.Problems, ElementsAre());
  EXPECT_TRUE(TLsDico(loaded.Embedded).HashFind("blackemailaddr", "Prize@lottery.example"));

  WriteFile(path, WithBadPatterns());
  // The missing first path isn't reported as a problem; the file in the folder is taken instead.
  // Its bad pattern is reported, yet the file still counts as loaded.
  loaded = load(folder + "missing.kwo");
  ASSERT_TRUE(loaded.File);
  EXPECT_EQ(loaded.KeywordFilePath, path);
  EXPECT_THAT(loaded.Problems, ElementsAre(HasSubstr("sec(nd")));
  EXPECT_TRUE(TLsDico(loaded.File).SectionByName("k"));

  WriteFile(folder + "own.kwo", KeywordDatabase("=== Own: values\nx\n"));
  // A first path that exists wins over the file in the folder, which is still there.
  EXPECT_TRUE(TLsDico(load(folder + "own.kwo").File).SectionByName("own"));

  // A file that is no database costs one problem and leaves the built-in dictionary in use.
  WriteFile(path, "no database");
  loaded = load();
  EXPECT_TRUE(loaded.Embedded);
  EXPECT_FALSE(loaded.File);
  EXPECT_EQ(loaded.Problems.size(), 1U);
  // Damaged built-in data gives an empty pointer, not an exception.
  EXPECT_FALSE(LoadKeywordDictionaries("damaged", {}, folder).Embedded);
  EXPECT_TRUE(std::filesystem::exists(ModuleFolder()));
}

TEST(LsDico, KeepsItsDatabaseWhenAFileIsMissing) {
  TLsDico dico = Keywords(Source);
  dico.LoadFromFile(testing::TempDir() + "missing.kwo");
  EXPECT_TRUE(dico.SectionByName("a"));
  // A damaged file, unlike a missing one, takes the old database away, and lookups then find
  // nothing.
  WriteFile(testing::TempDir() + "damaged.kwo", "LSKW");
  dico.LoadFromFile(testing::TempDir() + "damaged.kwo");
  EXPECT_FALSE(dico.IsLoaded());
  EXPECT_FALSE(dico.SectionByName("a"));
}
