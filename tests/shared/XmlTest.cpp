/*
 * Checks that objects come through XML unchanged and what is still read from damaged or foreign
 * files. Small classes list their properties in Publish, which serves both writing and reading, so
 * the order of those calls is the order of the written elements. MakeCopies and storedCopies
 * describe the same data as objects and as text. LoadCopies takes text through a real file in the
 * shared folder, each time over the same copies.xml.
 */
#include "shared/Xml.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>

namespace {

enum class TPageType { Asp, Php };

struct TPiece : TXmlDomObject {
  std::string Text;
  uint32_t FontColor = 0;
  unsigned FontStyle = 0;
  int FontSize = 0;
  void Publish(TXmlProperties &properties) override {
    properties.Text("Text", Text);
    properties.Color("FontColor", FontColor);
    // The names stand in bit order, bold first: a style of 5 has bits 0 and 2 and is written
    // [fsBold,fsUnderline].
    properties.Set("FontStyle", FontStyle, {"fsBold", "fsItalic", "fsUnderline"});
    properties.Integer("FontSize", FontSize);
  }
};

struct TCopy : TXmlDomObject {
  // Stays when the file has no Name element, which ReadsOtherMachinesFiles relies on.
  std::string Name = "unnamed";
  TPageType PageType = TPageType::Php;
  TPiece Link;
  bool UseAdvanced = false;
  void Publish(TXmlProperties &properties) override {
    properties.Text("Name", Name);
    // The names follow the order of TPageType; another order would store the wrong page type.
    properties.Enum("PageType", PageType, {"wcptASP", "wcptPHP"});
    properties.Object("Link", Link);
    properties.Bool("UseAdvanced", UseAdvanced);
  }
};

struct TCopies : TXmlDomObject {
  std::vector<TCopy> Items;
  void Publish(TXmlProperties &properties) override { properties.Items("WebCopyItem", Items); }
};

const TTemporaryFolder xmlFolder;

const char *const storedCopies = R"(<?xml version="1.0" encoding="UTF-8"?>
<WebCopies>
  <WebCopyItem>
    <Name>Été &lt;2024&gt; &amp; après</Name>
    <PageType>wcptASP</PageType>
    <Link>
      <Text>"Lire"</Text>
      <FontColor>clBlack</FontColor>
      <FontStyle>[fsBold,fsUnderline]</FontStyle>
      <FontSize>12</FontSize>
    </Link>
    <UseAdvanced>True</UseAdvanced>
  </WebCopyItem>
  <WebCopyItem>
    <Name> </Name>
    <PageType>wcptPHP</PageType>
    <Link>
      <Text></Text>
      <FontColor>$00C08040</FontColor>
      <FontStyle>[]</FontStyle>
      <FontSize>-3</FontSize>
    </Link>
    <UseAdvanced>False</UseAdvanced>
  </WebCopyItem>
</WebCopies>
)";

TCopies MakeCopies() {
  TCopies copies;
  copies.Items.resize(2);
  TCopy &first = copies.Items[0], &second = copies.Items[1];
  first.Name = "Été <2024> & après";
  first.PageType = TPageType::Asp;
  first.UseAdvanced = true;
  first.Link.Text = "\"Lire\"";
  first.Link.FontStyle = 5;
  first.Link.FontSize = 12;
  second.Name = " ";
  second.Link.FontColor = 0xC08040;
  second.Link.FontSize = -3;
  return copies;
}

// Here whole is the result expected of Load, false for a damaged file. The check is EXPECT and not
// ASSERT, because ASSERT can't leave a function that returns a value.
TCopies LoadCopies(std::string_view content, bool whole = true) {
  WriteFile(xmlFolder.Path() + "copies.xml", content);
  TCopies copies;
  EXPECT_EQ(TXmlClassManager::Load(xmlFolder.Path() + "copies.xml", copies, "WebCopies"), whole);
  return copies;
}

} // namespace

TEST(Xml, WritesTheStoredForm) {
  TCopies copies = MakeCopies();
  const std::string written = TXmlClassManager::Write(copies, "WebCopies", "UTF-8");
  EXPECT_EQ(written, storedCopies);
  TCopies none;
  EXPECT_TRUE(TXmlClassManager::Write(none, "UploadSites").starts_with("<?xml version=\"1.0\"?>\n<UploadSites"));
}

TEST(Xml, ReadsTheStoredForm) {
  TCopies read = LoadCopies(storedCopies), expected = MakeCopies();
  // The classes have no ==, so both sides are compared in written form.
  EXPECT_EQ(TXmlClassManager::Write(read, "x"), TXmlClassManager::Write(expected, "x"));
}

TEST(Xml, TextsComeBackAsTheyWere) {
  TCopies copies;
  copies.Items.resize(1);
  // XML readers turn a plain \r\n into \n and may drop text made of spaces alone, so these must be
  // written in a way that survives. The text that is itself a reference shows that nothing is
  // decoded twice.
  for (const std::string text : {"", "  two  ", "a\r\nb\n", "\t", "]]>", "&amp;", "\"'<>"}) {
    copies.Items[0].Name = text;
    EXPECT_EQ(LoadCopies(TXmlClassManager::Write(copies, "WebCopies")).Items[0].Name, text);
  }
}

TEST(Xml, ReadsOtherMachinesFiles) {
  // A lone byte E9 is no valid UTF-8, so without a declared encoding it is read in a one-byte
  // charset where it is é. The byte E8 is č in windows-1250 but è in windows-1252, so the
  // declaration must be obeyed.
  const struct {
    const char *what, *content, *name;
  } cases[] = {
      {"letter case", "<WEBCOPIES><webcopyitem><NAME>a</NAME></webcopyitem></WEBCOPIES>", "a"},
      {"no encoding, no UTF-8",
       "<?xml version=\"1.0\"?><WebCopies><WebCopyItem><Name>\xE9t\xE9</Name></WebCopyItem></WebCopies>", "été"},
      {"declared encoding",
       "<?xml version='1.0' "
       "encoding='windows-1250'?><WebCopies><WebCopyItem><Name>\xE8</Name></WebCopyItem></WebCopies>",
       "č"},
      {"missing property", "<WebCopies><WebCopyItem><Other/></WebCopyItem></WebCopies>", "unnamed"},
  };
  for (const auto &[what, content, name] : cases) {
    const TCopies copies = LoadCopies(content);
    ASSERT_EQ(copies.Items.size(), 1u) << what;
    EXPECT_EQ(copies.Items[0].Name, name) << what;
  }
}

TEST(Xml, SenselessValuesChangeNothing) {
  const TCopies copies =
      LoadCopies("<WebCopies><WebCopyItem><PageType>wcptJSP</PageType><UseAdvanced>perhaps</UseAdvanced><Link>"
                 "<FontSize>12pt</FontSize><FontColor>$red</FontColor><FontStyle>fsBold</FontStyle></Link>"
                 "</WebCopyItem></WebCopies>");
  const TCopy &copy = copies.Items.at(0);
  EXPECT_EQ(copy.PageType, TPageType::Php);
  EXPECT_FALSE(copy.UseAdvanced);
  // The defaults are 0, so the sum shows that all three were left alone; 12pt must not be read as
  // 12.
  EXPECT_EQ(copy.Link.FontSize + copy.Link.FontColor + copy.Link.FontStyle, 0u);
}

TEST(Xml, ADamagedFileIsReadAsFarAsItGoesAndKept) {
  // Cuts inside the second item, after its Name, so two items are still there to be read.
  const std::string cut = std::string(storedCopies).substr(0, std::string(storedCopies).rfind("<PageType>"));
  const TCopies copies = LoadCopies(cut, false);
  ASSERT_EQ(copies.Items.size(), 2u);
  EXPECT_EQ(copies.Items[0].Link.FontSize, 12);
  EXPECT_EQ(ReadFile(xmlFolder.Path() + "copies.xml.damaged"), cut);

  // Another root element counts as damage; a file that doesn't exist does not, and Load returns
  // true for it.
  LoadCopies("<Other/>", false);
  TCopies missing;
  EXPECT_TRUE(TXmlClassManager::Load(xmlFolder.Path() + "none.xml", missing, "WebCopies"));
}

TEST(Xml, FindsItemsByPathAndLabel) {
  pugi::xml_document document;
  ASSERT_TRUE(ParseXml(R"(<c:contact xmlns:c="x"><c:EmailAddressCollection>
    <c:EmailAddress><c:Address>first@a.fr</c:Address></c:EmailAddress>
    <c:EmailAddress><c:Address>best@a.fr</c:Address>
      <c:LabelCollection><c:Label>Preferred</c:Label><c:Label>Business</c:Label></c:LabelCollection></c:EmailAddress>
    </c:EmailAddressCollection></c:contact>)",
                       document));
  // A path starts below the root and ignores prefixes and letter case. Business finds nothing
  // although it is the second label of the second address. The child_value of an empty node is an
  // empty string, so a search without result can be compared like the others.
  const struct {
    const char *path, *label, *value;
  } cases[] = {
      {"EmailAddressCollection.EmailAddress.Address", "", "first@a.fr"},
      {"emailaddresscollection.emailaddress.address", "preferred", "best@a.fr"},
      {"EmailAddressCollection.EmailAddress.Address", "Business", ""},
      {"EmailAddressCollection.Other.Address", "", ""},
  };
  for (const auto &[path, label, value] : cases)
    EXPECT_STREQ(XMLGetItem(document.document_element(), path, label).child_value(), value) << path << " " << label;
}
