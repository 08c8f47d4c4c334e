// Lists as files: every form that people bring along, and what must not happen to them.
#include "data/DataContents.h"
#include "data/DataList.h"
#include "data/DicoCodePostaux.h"
#include "data/DictionaryList.h"
#include "data/FieldDef.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include "support/TestFolders.h"
#include <chrono>
#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Gives an empty folder with a slash at its end, so that file names can be appended directly. The
// place is the same at each call and is cleared each time: a second call within a test would
// delete the files of the first.
std::string TempFolder() {
  const std::string folder = std::filesystem::temp_directory_path().string() + "/lists/";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder);
  return folder;
}

// One way to write the same small list. The code page is what the list is told before it loads,
// not necessarily what the bytes are in. Literals are broken after \xE9 where an "a" follows,
// because the compiler would take that letter as another digit of the hexadecimal number.
struct TFileForm {
  const char *name;
  std::string text;
  int codePage = Utf8CodePage;
};

// Each holds the columns Email and Nom, and the rows of Zoé and Bob.
const TFileForm FileForms[] = {
    {"tab", "Email\tNom\nzoe@example.com\tZoé; Léa\nbob@example.com\tBob\n"},
    {"tab, quoted where a blank is", "Email\tNom\nzoe@example.com\t\"Zoé; Léa\"\nbob@example.com\tBob\n"},
    {"tab inside quotes", "Email\tNom\nzoe@example.com\t\"Zoé;\tLéa\"\nbob@example.com\tBob\n"},
    {"tab, CR LF, no last line end", "Email\tNom\r\nzoe@example.com\tZoé; Léa\r\nbob@example.com\tBob"},
    {"UTF-8 mark", "\xEF\xBB\xBF"
                   "Email\tNom\r\nzoe@example.com\tZoé; Léa\r\nbob@example.com\tBob\r\n\r\n"},
    {"mark in a Windows-1252 list",
     "\xEF\xBB\xBF"
     "Email\tNom\nzoe@example.com\tZoé; Léa\nbob@example.com\tBob",
     WindowsCodePage},
    {"Windows-1252",
     "Email\tNom\nzoe@example.com\tZo\xE9; L\xE9"
     "a\nbob@example.com\tBob",
     WindowsCodePage},
    {"UTF-8 with a field of Windows-1252", "Email\tNom\nzoe@example.com\tZo\xE9; L\xE9"
                                           "a\nbob@example.com\tBob"},
    {"quoted ;", "\"Email\";\"Nom\"\r\n\"zoe@example.com\";\"Zoé; Léa\"\r\n\"bob@example.com\";\"Bob\"\r\n"},
    {"quoted ; with a ; at the end",
     "\"Email\";\"Nom\";\r\n\"zoe@example.com\";\"Zoé; Léa\";\r\n\"bob@example.com\";\"Bob\";\r\n"},
    {"quoted only where needed", "Email;Nom\r\nzoe@example.com;\"Zoé; Léa\"\r\nbob@example.com;Bob\r\n"},
    {"line break inside quotes", "Email,Nom\r\nzoe@example.com,\"Zoé;\r\nLéa\"\r\nbob@example.com,Bob\r\n"},
    {"UTF-16 of a spreadsheet",
     "\xFF\xFE" + EncodeText("Email\tNom\r\nzoe@example.com\tZoé; Léa\r\nbob@example.com\tBob\r\n", 1200)},
    {"UTF-16 with a line appended in UTF-8",
     "\xFF\xFE" + EncodeText("Email\tNom\r\nzoe@example.com\tZoé; Léa\r\n", 1200) + "bob@example.com\tBob\n"},
};

// All the forms must end in the same two columns and two rows. A tab or a line break inside quotes
// is expected to come out as one blank: "Zoé;\tLéa" and "Zoé;\r\nLéa" both read as "Zoé; Léa".
TEST(ListFile, FormsAreRecognised) {
  const std::string path = TempFolder() + "list.txt";
  for (const TFileForm &form : FileForms) {
    SCOPED_TRACE(form.name);
    WriteFile(path, form.text);
    TDataList list;
    // Set before loading, since it says how bytes without a mark are to be read. In the form that
    // has a UTF-8 mark and the Windows page, the mark has to win.
    list.SetCodePage(form.codePage);
    ASSERT_TRUE(list.LoadFromFile(path)) << list.LastError();
    ASSERT_EQ(list.GetfieldCount(), 2);
    EXPECT_EQ(list.getFieldCaption(1), "Nom");
    EXPECT_EQ(list.GetFieldByContent(ContentKind::Email), 0);
    EXPECT_EQ(list.GetFieldByContent(ContentKind::LastName), 1);
    ASSERT_EQ(list.GetCount(), 2);
    EXPECT_EQ(list.Get(0).GetField(1), "Zoé; Léa");
    EXPECT_EQ(list.Get(1).GetField(0), "bob@example.com");
    // Decoding and taking off quotes are not changes by the user, so a list just loaded has
    // nothing to save.
    EXPECT_FALSE(list.IsDirty());
  }
}

// A text with the captions and the number of rows that must be found in it, the header not being
// counted as a row.
struct TShape {
  const char *name, *text;
  std::string header; // the captions, joined
  int rows;
};

// The first line is a header only if it does not look like data: "Portable" is a known caption,
// but beside an address it belongs to a person. Rows longer than the header add columns with
// made-up names. An unclosed quote is plain text and must not swallow the next row. Empty rows
// count inside the list but not at its end, so "A", an empty one and "B" make 3.
TEST(ListFile, HeadersAndColumnsAreRecognised) {
  const TShape shapes[] = {
      {"addresses alone", "a@example.com\nb@example.com\n", "Champ_1", 2},
      {"a header that nobody knows", "Kunde\na@example.com\n", "Kunde", 1},
      {"a person called like a header", "a@example.com\tPortable\nb@example.com\tX\n", "Champ_1|Champ_2", 2},
      {"no header and no address", "Zoé\t1\nBob\t2\n", "Champ_1|Champ_2", 2},
      {"rows longer than the header", "Email\tNom\na@example.com\tA\tmore\n", "Email|Nom|Champ_3", 1},
      {"a quote inside a field", "Nom\tTaille\nZoé\t5\"\nBob\t6\"\n", "Nom|Taille", 2},
      {"a quote that is never closed", "Nom;Email\n\"Zoé;a@example.com\nBob;b@example.com\n", "Nom|Email", 2},
      {"empty rows inside", "Nom\nA\n\nB\n\n\n", "Nom", 3},
      {"nothing", "", "", 0},
  };
  for (const TShape &shape : shapes) {
    SCOPED_TRACE(shape.name);
    TDataList list;
    ASSERT_TRUE(list.LoadFromText(shape.text)) << list.LastError();
    std::string header = list.Fields().Header('|');
    // Made-up captions begin with a word from the language files. It is replaced by "Champ" so
    // that the expected headers hold in any language: "qsDTL_ChampStr_1" becomes "Champ_1".
    const std::string word = Loc("qsDTL_ChampStr"); // the key itself when no language is loaded
    for (size_t at; (at = header.find(word)) != std::string::npos;) header.replace(at, word.size(), "Champ");
    EXPECT_EQ(header, shape.header);
    EXPECT_EQ(list.GetCount(), shape.rows);
  }
}

/// Sizes in inches, or a file that wants to freeze the window.
TEST(ListFile, ThousandsOfOpenQuotesAreReadAtOnce) {
  for (const char separator : {',', '\t'}) {
    std::string text = std::string("Email") + separator + "Taille\n";
    // One row of 50,000 fields, each opening a quote that never closes, 150,000 bytes in all. A
    // reader that searched the rest of the row for the closing quote at each field would take
    // 50,000 times 75,000 steps on average, nearly four billion.
    for (int i = 0; i < 50'000; ++i) text += std::string("\"x") + separator;
    const auto start = std::chrono::steady_clock::now();
    TDataList list;
    ASSERT_TRUE(list.LoadFromText(text + "\n", {.Separator = separator}));
    // The quote stays in the value, for without a partner it is part of the text. The header names
    // just two columns, so the others had to be added for this row.
    EXPECT_EQ(list.Get(0).GetField(49'999), "\"x");
    // The limit is far above what a linear reader needs, so that a slow machine does not fail the
    // test.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10))
        << "the time grew with the square of its length";
  }
}

// Captions in several languages, with and without accents, and with the prefix "M_". Some of those
// are cut to ten characters, such as "M_first_na" and "M_Code_pos", and must still be recognised.
// A word that points to somebody else counts against a match: "Geburtsdatum Vater" is not the
// birth date of the person in the row.
TEST(ListFile, ColumnsAreKnownByTheNamesThatProgramsGiveThem) {
  const std::pair<const char *, ContentKind> names[] = {{"Geburtstag", ContentKind::BirthDate},
                                                        {"Geboren am", ContentKind::BirthDate},
                                                        {"Geb. am", ContentKind::BirthDate},
                                                        {"Geburtsdatum Vater", ContentKind::None},
                                                        {"Nacimiento", ContentKind::BirthDate},
                                                        {"Ansprechpartner", ContentKind::LastName},
                                                        {"Vollständiger Name", ContentKind::LastName},
                                                        {"Full name", ContentKind::LastName},
                                                        {"C.P.", ContentKind::Zip},
                                                        {"street", ContentKind::Address},
                                                        {"Straße", ContentKind::Address},
                                                        {"Mobil", ContentKind::Mobile},
                                                        {"Téléphone portable", ContentKind::Mobile},
                                                        {"Cell phone", ContentKind::Mobile},
                                                        {"Teléfono móvil", ContentKind::Mobile},
                                                        {"Telefonnummer", ContentKind::Phone},
                                                        {"M_Email", ContentKind::Email}, // our own tables
                                                        {"M_Telephon", ContentKind::Phone},
                                                        {"M_first_name", ContentKind::FirstName},
                                                        {"M_first_na", ContentKind::FirstName},
                                                        {"M_Date_de_", ContentKind::BirthDate},
                                                        {"M_Code_pos", ContentKind::Zip},
                                                        {"M_Ville", ContentKind::City},
                                                        {"M_Taille", ContentKind::None},
                                                        {"M_CUSTOMER", ContentKind::None}, // customer no.
                                                        {"M_", ContentKind::None}};
  for (const auto &[name, kind] : names) EXPECT_EQ(TDataContents::FromHeader(name), kind) << name;
}

// Tells captions whose dates can only lie in the past from the others. This is a wider question
// than the kind of the column: "Geburtsdatum Vater" has no kind in the test above, yet its years
// are past. The match must not be too loose either: "Gebiet" begins like "Geb." and "Né" like "Né
// le", but both stay with the near years.
TEST(ListFile, NobodyIsStillToBeBorn) {
  for (const char *caption : {"Geburtsdatum Vater", "Geb.-Datum", "Geb. am", "Date of birth (child)", "Né le"})
    EXPECT_EQ(TFieldDef{.FName = caption}.Years(), TDateReader::Years::Past) << caption;
  for (const char *caption : {"", "Gebiet", "Termin", "Né"})
    EXPECT_EQ(TFieldDef{.FName = caption}.Years(), TDateReader::Years::Near) << caption;
}

// How a list is saved, and the exact bytes expected in the list file and in the side file. An
// empty side means that no definitions are written beside the list.
struct TSavedForm {
  const char *name;
  char separator;
  unsigned flags;
  int codePage;
  std::string bytes, side;
};

// The definitions expected for the two columns, whether embedded or in a side file. 39 and
// "oui|non" are set by the test; 135 is the width of a column that nobody has changed.
const std::string Columns =
    "Nom\tStr\t3\t0\t0\t25\t135\t\r\nEnvoy\xC3\xA9\tInt\t4096\t0\t0\t25\t39\toui|non\r\n#END\r\n";
// Fields are saved without quotes, so a separator inside a field gives way to a blank: with ; the
// name "Zoé;" is written as "Zoé " and with a tab it stays as it is. Bob has no second field, but
// his row still gets its separator.
const TSavedForm SavedForms[] = {
    {"tab", '\t', ffHeader, Utf8CodePage, "Nom\tEnvoy\xC3\xA9\r\nZo\xC3\xA9;\t1\r\nBob\t\r\n", ""},
    {"Windows-1252, ;", ';', ffHeader, WindowsCodePage, "Nom;Envoy\xE9\r\nZo\xE9 ;1\r\nBob;\r\n", ""},
    {"no header", '\t', 0, Utf8CodePage, "Zo\xC3\xA9;\t1\r\nBob\t\r\n", ""},
    {"embedded definitions", '\t', ffHeader | ffEmbedded, Utf8CodePage,
     "#TABDEF\t1\t9\t3\r\n" + Columns + "Nom\tEnvoy\xC3\xA9\r\nZo\xC3\xA9;\t1\r\nBob\t\r\n", ""},
    {"side file", '\t', ffHeader | ffSideFile, Utf8CodePage, "Nom\tEnvoy\xC3\xA9\r\nZo\xC3\xA9;\t1\r\nBob\t\r\n",
     "#TABDEF\t1\t9\t5\r\n" + Columns},
};

TEST(ListFile, SavedFormsAreExactAndReadBack) {
  for (const TSavedForm &form : SavedForms) {
    SCOPED_TRACE(form.name);
    const std::string folder = TempFolder(), path = folder + "list.txt";
    TDataList list;
    list.LoadFromText("Nom\tEnvoyé\nZoé;\t1\nBob\n");
    // A width and a list of values cannot be guessed from the text, so they come back only if the
    // definitions were really written and read.
    list.Fields()[1].Width = 39;
    list.Fields()[1].ValueList = {"oui", "non"};
    list.SetSplit(form.separator);
    list.SetFormatFlags(form.flags);
    list.SetCodePage(form.codePage);
    ASSERT_EQ(list.Save(path), 0) << list.LastError();
    EXPECT_EQ(ReadFile(path), form.bytes);
    // A missing side file counts as an empty one.
    EXPECT_EQ(ReadFileIfExists(folder + "list.tabdeftvl").value_or(""), form.side);
    EXPECT_FALSE(list.IsDirty());

    TDataList back;
    // Nothing in a plain file names its code page, so the reader has to be told the same one as
    // the writer.
    back.SetCodePage(form.codePage);
    ASSERT_TRUE(back.LoadFromFile(path));
    // Two rows also for the form without a header: its first row must not be taken for captions.
    ASSERT_EQ(back.GetCount(), 2);
    EXPECT_EQ(back.Get(0).GetField(1), "1");
    // The other forms carry captions at most, so the width and the values are lost there and the
    // columns cannot be equal.
    if (form.flags & (ffEmbedded | ffSideFile)) {
      EXPECT_EQ(back.Fields(), list.Fields());
    }
  }
}

TEST(ListFile, CompressedBody) {
  const std::string path = TempFolder() + "list.txt";
  TDataList list;
  list.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Email");
  for (int i = 0; i < 200000; ++i) list.AddLine("person" + std::to_string(i) + "@example.com");
  list.SetFormatFlags(ffHeader | ffEmbedded | ffCompressed);
  ASSERT_EQ(list.Save(path), 0) << list.LastError();
  // The addresses alone take about 4.7 million bytes, so a file below one million shows that the
  // body was compressed.
  EXPECT_LT(FileSize(path), 1000000);
  TDataList back;
  ASSERT_TRUE(back.LoadFromFile(path)) << back.LastError();
  // The reader was given no flags. It takes them from the file, so that saving again keeps the
  // form.
  EXPECT_EQ(back.GetFormatFlags() & ffCompressed, ffCompressed);
  ASSERT_EQ(back.GetCount(), 200000);
  EXPECT_EQ(back.Get(199999).GetField(0), "person199999@example.com");

  std::string damaged = ReadFile(path);
  // Half of the file is left: the body breaks off in the middle.
  damaged.resize(damaged.size() / 2);
  WriteFile(path, damaged);
  EXPECT_FALSE(back.LoadFromFile(path, {.Force = true}));
  // The 200,000 rows of the earlier load are gone too, so a failed load leaves neither old rows
  // nor a part of the new ones.
  EXPECT_EQ(back.GetCount(), 0);
  EXPECT_FALSE(back.LastError().empty());
  EXPECT_EQ(back.Save(), -1); // what could not be read is not replaced by an empty list
  EXPECT_EQ(ReadFile(path), damaged);
}

// A side file is used only if it fits the list beside it. This one describes Code and then Nom
// with a width of 77, which the first list has. The others have the columns in another order, lack
// one, or are separated by ; and so keep the usual 135.
TEST(ListFile, SideFileOfAnotherListIsIgnored) {
  const std::string folder = TempFolder(), path = folder + "list.txt";
  const std::string side = "#TABDEF\t1\t9\t5\r\nCode\tInt\t6\t0\t0\t9\t50\t\r\nNom\tStr\t3\t0\t0\t25\t77\t\r\n#END\r\n";
  WriteFile(folder + "list.tabdeftvl", side);
  const std::pair<const char *, int> lists[] = {
      {"Code\tNom\n1\tA\n", 77}, {"Nom\tCode\nA\t1\n", 135}, {"Nom\nA\n", 135}, {"Code;Nom\n1;A\n", 135}};
  for (const auto &[text, width] : lists) {
    SCOPED_TRACE(text);
    WriteFile(path, text);
    TDataList list;
    ASSERT_TRUE(list.LoadFromFile(path));
    EXPECT_EQ(list.Fields()[list.Fields().FindByCaption("Nom")].Width, width);
    // Whatever becomes of the side file, the values must stay under their own captions.
    EXPECT_EQ(list.Get(0).GetField(list.Fields().FindByCaption("Nom")), "A");
  }
}

// Windows-1252 has no Ł. Saving is refused, and the file stays as it was, until the loss is
// allowed; then the letter becomes a question mark.
TEST(ListFile, CharactersThatTheCharsetLacksAreReported) {
  const std::string path = TempFolder() + "list.txt";
  WriteFile(path, "Nom\r\nold\r\n");
  TDataList list;
  list.SetCodePage(WindowsCodePage);
  ASSERT_TRUE(list.LoadFromFile(path));
  list.AddLine("Łukasz");
  // Row 0 is "old", which can be written, so the row just added is the first that would lose
  // something.
  EXPECT_EQ(list.FindLoss(), list.Get(1));
  EXPECT_EQ(list.Save(), -1);
  EXPECT_NE(list.LastError(), "");
  EXPECT_EQ(ReadFile(path), "Nom\r\nold\r\n");
  list.AllowLoss(true);
  EXPECT_EQ(list.Save(), 0);
  EXPECT_EQ(ReadFile(path), "Nom\r\nold\r\n?ukasz\r\n");
}

// A limit on the size of files stands in for the full disk. A save that fails halfway must leave
// the list and its side file as they were, and the next one must succeed.
TEST(ListFile, FullDiskLeavesTheOldFile) {
  const std::string folder = TempFolder(), path = folder + "list.txt";
  TDataList list;
  list.SetFormatFlags(ffHeader | ffSideFile);
  list.InsertColumn(-1, FieldType::Str, ContentKind::None, "Nom");
  list.AddLine("old");
  ASSERT_EQ(list.Save(path), 0);
  const std::string side = ReadFile(folder + "list.tabdeftvl");
  list.InsertColumn(-1, FieldType::Str, ContentKind::None, "Ville");
  // At least 900,000 bytes, well over the limit of 100,000 set below, while the first save was far
  // under it.
  for (int i = 0; i < 100000; ++i) list.AddLine("a new row");

  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  // Only the soft limit is lowered. The hard one is kept, as a process without privileges could
  // not raise it again.
  const rlimit small{100000, limit.rlim_max};
  // By default this signal ends the process at the first write beyond the limit; when it is
  // ignored, the write fails with an error that Save can report.
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  const int result = list.Save();
  // Taken back before anything is checked, so that it holds for nothing but the one save.
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_EQ(result, -1);
  EXPECT_NE(list.LastError(), "");
  // The changes are still only in memory, so the list must go on asking to be saved.
  EXPECT_TRUE(list.IsDirty());
  EXPECT_EQ(ReadFile(path), "Nom\r\nold\r\n");
  // The column Ville was added since, so a new side file beside the old list would no longer fit
  // it.
  EXPECT_EQ(ReadFile(folder + "list.tabdeftvl"), side);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2); // nothing is left beside them
  EXPECT_EQ(list.Save(), 0);
}

// /dev/zero can be read forever, and opening a pipe that nobody writes to normally waits. Both
// must be refused with an error; a reader that tried them would hang here instead of failing.
TEST(ListFile, WhatHasNoEndIsNoList) {
  TTemporaryFolder disk;
  ASSERT_EQ(symlink("/dev/zero", (disk / "device.txt").c_str()), 0);
  ASSERT_EQ(mkfifo((disk / "pipe.txt").c_str(), 0600), 0);
  for (const char *name : {"device.txt", "pipe.txt"}) {
    TDataList list;
    EXPECT_FALSE(list.LoadFromFile(disk / name));
    EXPECT_NE(list.LastError(), "");
  }
}

TEST(ListFile, ChangesByOthersAreSeen) {
  const std::string path = TempFolder() + "list.txt";
  WriteFile(path, "Nom\r\nA\r\n");
  TDataList list;
  list.LoadFromFile(path);
  EXPECT_FALSE(list.GetChangedFromDisk());
  // The content stays the same, so the time alone must be enough. Five seconds ahead is a clear
  // difference even where the file system keeps coarse times.
  std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() + std::chrono::seconds(5));
  EXPECT_TRUE(list.GetChangedFromDisk());
}

// Case and accents do not matter: "ELODIE" finds Élodie. A double name is taken whole if the file
// has it, like Marie-Pierre; otherwise its first part decides, so "Jean-Luc" and "Jean Marie" are
// men because of Jean.
TEST(Dictionary, FirstNamesGiveTheGender) {
  const std::string path = TempFolder() + "names.dico";
  WriteFile(path, "Prénom\tSexe\r\nJean\tM\r\nMarie\tF\r\nDominique\tMF\r\nMarie-Pierre\tF\r\nÉlodie\tF\r\n");
  const TDicoPrenoms names(path);
  const std::pair<const char *, Gender> people[] = {{"jean", Gender::Man},           {"ELODIE", Gender::Woman},
                                                    {"Dominique", Gender::Either},   {"Jean Marie", Gender::Man},
                                                    {"Marie-pierre", Gender::Woman}, {"Jean-Luc", Gender::Man},
                                                    {"Xavier", Gender::Unknown},     {"", Gender::Unknown}};
  for (const auto &[name, gender] : people) {
    TDicoPrenoms::TPrenom found;
    // A name that suits both is still a find: Dominique gives true with Either, and false is kept
    // for names that are not there.
    EXPECT_EQ(names.GetBestPrenom(name, found), gender != Gender::Unknown) << name;
    EXPECT_EQ(found.Sex, gender) << name;
  }
}

TEST(Dictionary, PostalCodesAreFoundByEachOfTheirColumns) {
  // The shared pointer keeps the dictionary alive after this statement, when the result of
  // LockDictionaries is gone. The cast gives null if the dictionary is missing or of another type,
  // and the next line then stops the test.
  const auto codes = std::dynamic_pointer_cast<const TDicoCodePostaux>(LockDictionaries().Get("Cat2/d3"));
  ASSERT_TRUE(codes);
  // Looks the value up in the rows sorted by that same column, as a search by order needs, and
  // gives the town of the row found. An unknown column or value gives an empty string.
  const auto townOf = [&](const char *column, const char *value) {
    const TRowList *rows = codes->SortedBy(column);
    int index = 0;
    if (!rows || !rows->FindExact(codes->FindColumn(column), value, index)) return std::string();
    return std::string(rows->Get(index).GetField(codes->FindColumn("Ville")));
  };
  EXPECT_EQ(townOf("Cp", "69005"), "Lyon");
  EXPECT_EQ(townOf("Code INSEE", "42218"), "Saint-Étienne");
  EXPECT_EQ(townOf("Ville", "Villeurbanne"), "Villeurbanne");
  // A column that the file lacks gives null and not an unsorted list, which is why townOf checks
  // the pointer first.
  EXPECT_FALSE(codes->SortedBy("Clé")) << "the file has none";
}

} // namespace
