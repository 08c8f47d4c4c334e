// Lists as files: every form that people bring along, and what must not happen to them.
#include "data/DataList.h"
#include "support/TestFolders.h"
#include <filesystem>
#include <gmock/gmock.h>

namespace {

std::string TempFolder() {
  const std::string folder = std::filesystem::temp_directory_path().string() + "/lists/";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder);
  return folder;
}

struct TFileForm {
  const char *name;
  std::string text;
  int codePage = Utf8CodePage;
};

// Each holds the columns Email and Nom, and the rows of Zoé and Bob.
const TFileForm FileForms[] = {
    {"tab", "Email\tNom\nzoe@example.com\tZoé; Léa\nbob@example.com\tBob\n"},
    {"tab, CR LF, no last line end", "Email\tNom\r\nzoe@example.com\tZoé; Léa\r\nbob@example.com\tBob"},
    {"UTF-8 mark", "\xEF\xBB\xBF" "Email\tNom\r\nzoe@example.com\tZoé; Léa\r\nbob@example.com\tBob\r\n\r\n"},
    {"mark in a Windows-1252 list", "\xEF\xBB\xBF" "Email\tNom\nzoe@example.com\tZoé; Léa\nbob@example.com\tBob", WindowsCodePage},
    {"Windows-1252", "Email\tNom\nzoe@example.com\tZo\xE9; L\xE9" "a\nbob@example.com\tBob", WindowsCodePage},
    {"UTF-8 with a field of Windows-1252", "Email\tNom\nzoe@example.com\tZo\xE9; L\xE9" "a\nbob@example.com\tBob"},
    {"quoted ;", "\"Email\";\"Nom\"\r\n\"zoe@example.com\";\"Zoé; Léa\"\r\n\"bob@example.com\";\"Bob\"\r\n"},
    {"quoted ; with a ; at the end", "\"Email\";\"Nom\";\r\n\"zoe@example.com\";\"Zoé; Léa\";\r\n\"bob@example.com\";\"Bob\";\r\n"},
    {"quoted only where needed", "Email;Nom\r\nzoe@example.com;\"Zoé; Léa\"\r\nbob@example.com;Bob\r\n"},
    {"line break inside quotes", "Email,Nom\r\nzoe@example.com,\"Zoé;\r\nLéa\"\r\nbob@example.com,Bob\r\n"},
    {"UTF-16 of a spreadsheet", std::string("\xFF\xFE" "E\0m\0a\0i\0l\0\t\0N\0o\0m\0\n\0z\0o\0e\0@\0e\0x\0a\0m\0p\0l\0e\0.\0c\0o\0m\0\t\0"
                                            "Z\0o\0\xE9\0;\0 \0L\0\xE9\0a\0\n\0b\0o\0b\0@\0e\0x\0a\0m\0p\0l\0e\0.\0c\0o\0m\0\t\0B\0o\0b\0", 114)},
};

TEST(ListFile, FormsAreRecognised) {
  const std::string path = TempFolder() + "list.txt";
  for (const TFileForm &form : FileForms) {
    SCOPED_TRACE(form.name);
    WriteFile(path, form.text);
    TDataList list;
    list.SetCodePage(form.codePage);
    ASSERT_TRUE(list.LoadFromFile(path)) << list.LastError();
    ASSERT_EQ(list.GetfieldCount(), 2);
    EXPECT_EQ(list.getFieldCaption(1), "Nom");
    EXPECT_EQ(list.GetFieldByContent(ContentKind::Email), 0);
    EXPECT_EQ(list.GetFieldByContent(ContentKind::LastName), 1);
    ASSERT_EQ(list.GetCount(), 2);
    EXPECT_EQ(list.Get(0).GetField(1), "Zoé; Léa");
    EXPECT_EQ(list.Get(1).GetField(0), "bob@example.com");
    EXPECT_FALSE(list.IsDirty());
  }
}

} // namespace
