#include "message/ReferenceFiles.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "support/TemporaryFolder.h"
#include <ctime>
#include <gtest/gtest.h>

namespace {

std::string Utf16(const std::string &text) { return "\xFF\xFE" + EncodeText(text, 1200); }

TReferences Offer() {
  return {{{"Offer",
            {{"Paris",
              "Bonjour,\r\n \"Élodie\"",
              true,
              {{true, "city", SeekKind::Equal, "Paris"}, {false, "City", SeekKind::Pattern, "é|\t"}}},
             {"Others", "", false, {}}}},
           {"Été", {}}}};
}

} // namespace

TEST(ReferenceFiles, ReferencesAndRulesComeBack) {
  TTemporaryFolder folder;
  const TReferences written = Offer();
  SaveReferenceContentIntoFile(written, folder / "References.dat");
  SaveRuleIntoFile(written, folder / "Rules.dat");
  EXPECT_NE(ReadFile(folder / "References.dat").find("CT_utf8_1=Bonjour,¤ \"Élodie\"\r\n"), std::string::npos);
  EXPECT_EQ(ReadFile(folder / "Rules.dat"), Utf16("1000\r\nOffer\x1FParis\x1F"
                                                  "1\x1F"
                                                  "city\x1F"
                                                  "1\x1FParis\r\n"
                                                  "Offer\x1FParis\x1F"
                                                  "0\x1F"
                                                  "City\x1F"
                                                  "4\x1Fé|\t\r\n"));
  TReferences read;
  EXPECT_EQ(LoadReferenceContentFromFile(read, folder / "References.dat"), ReadState::Read);
  EXPECT_EQ(LoadRuleFromFile(read, folder / "Rules.dat"), ReadState::Read);
  EXPECT_EQ(read, written);
  EXPECT_EQ(LoadRuleFromFile(read, folder / "none"), ReadState::Missing);
  EXPECT_TRUE(read.Items[0].Contents[0].Rules.empty());
}

TEST(ReferenceFiles, WhatOtherVersionsWroteIsNeverReplaced) {
  TTemporaryFolder folder;
  TReferences references = Offer();
  const std::string newer = "[General]\r\nVersion=2000\r\nRefCount=1\r\n[R1]\r\nRefName_utf8=x\r\n",
                    newerRules = Utf16("2000\r\nx\r\n");
  WriteFile(folder / "References.dat", newer);
  WriteFile(folder / "Rules.dat", newerRules);
  EXPECT_THROW(SaveReferenceContentIntoFile(references, folder / "References.dat"), EOtherVersion);
  EXPECT_THROW(SaveRuleIntoFile(references, folder / "Rules.dat"), EOtherVersion);
  EXPECT_EQ(LoadRuleFromFile(references, folder / "Rules.dat"), ReadState::OtherVersion);
  EXPECT_EQ(LoadReferenceContentFromFile(references, folder / "References.dat"), ReadState::OtherVersion);
  EXPECT_TRUE(references.Items.empty());
  EXPECT_EQ(ReadFile(folder / "References.dat"), newer);
  EXPECT_EQ(ReadFile(folder / "Rules.dat"), newerRules);
}

TEST(ReferenceFiles, BadLinesAreSkipped) {
  TTemporaryFolder folder;
  TReferences references = Offer();
  WriteFile(folder / "Rules.dat", Utf16("1000\r\nOffer\x1FParis\x1Fx\x1F"
                                        "City\x1F"
                                        "1\x1FLyon\r\nOffer\x1FParis\x1F"
                                        "1\r\n"
                                        "Gone\x1FParis\x1F"
                                        "1\x1F"
                                        "City\x1F"
                                        "1\x1FLyon\r\nOFFER\x1Fparis\x1F"
                                        "0\x1FTown\x1F"
                                        "2\x1FLyon"));
  EXPECT_EQ(LoadRuleFromFile(references, folder / "Rules.dat"), ReadState::Read);
  EXPECT_EQ(references.Items[0].Contents[0].Rules,
            (std::vector<TRegle>{{false, "Town", SeekKind::BeginsWith, "Lyon"}}));
}

TEST(ReferenceFiles, RulesForContentsOfOtherInstallationsStay) {
  TTemporaryFolder folder;
  SaveRuleIntoFile(Offer(), folder / "Rules.dat");
  const std::string stored = ReadFile(folder / "Rules.dat");
  TReferences references; // knows none of the contents
  LoadRuleFromFile(references, folder / "Rules.dat");
  SaveRuleIntoFile(references, folder / "Rules.dat");
  EXPECT_EQ(ReadFile(folder / "Rules.dat"), stored);

  references.Items = Offer().Items; // it comes with a message, and is for others there
  references.Items[0].Contents[0].Rules = {{true, "Town", SeekKind::Equal, "Lyon"}};
  SaveRuleIntoFile(references, folder / "Rules.dat");
  TReferences read{.Items = Offer().Items};
  LoadRuleFromFile(read, folder / "Rules.dat");
  EXPECT_EQ(read.Items, references.Items);
}

TEST(ReferenceFiles, OlderFormAndRepeatedNames) {
  TTemporaryFolder folder;
  WriteFile(folder / "References.dat", "[General]\nVersion=1000\nrefCount=2000000000\n"
                                       "[R1]\nRefName=\xC9t\xE9\nContentCount=2\nCN1=A\nCT1=un\xA4"
                                       "deux\nCI1=1\nCN2=a\nCT2=trois\n"
                                       "[R2]\nRefName_utf8=ÉTÉ\nContentCount=1\nCN_utf8_1=B\n");
  TReferences references;
  LoadReferenceContentFromFile(references, folder / "References.dat");
  EXPECT_EQ(
      references,
      (TReferences{{{"Été", {{"A", "un\r\ndeux", true, {}}, {"a_2", "trois", false, {}}, {"B", "", false, {}}}}}}));

  references.SaveContentText("été", "B", "mine");
  WriteFile(folder / "References.dat",
            "[General]\nRefCount=1\n[R1]\nRefName=ete\nRefName_utf8=été\nContentCount=2\nCN1=b\nCT1=demo\nCN2=C\n");
  AddDemoReferences(references, folder.Path());
  AddDemoReferences(references, folder.Path());
  ASSERT_EQ(references.Items.size(), 1u);
  EXPECT_EQ(references.Items[0].Contents.size(), 4u);
  EXPECT_EQ(references.GetContentWithName("Été", "B")->Text, "mine");
}

TEST(ReferenceFiles, RulesMoveBetweenContents) {
  TTemporaryFolder folder;
  TReferences references = Offer();
  auto &from = references.Items[0].Contents[0], &to = references.Items[0].Contents[1];
  SaveContentRuleInFile(from, folder / "one.rul");
  LoadContentRuleFromFile(to, folder / "one.rul");
  EXPECT_EQ(to.Rules, from.Rules);
  SaveReferenceRuleInFile(references.Items[0], folder / "all.ref");
  LoadReferenceRuleFromFile(references.Items[0], folder / "all.ref", false);
  EXPECT_EQ(to.Rules.size(), 4u);
  LoadReferenceRuleFromFile(references.Items[0], folder / "all.ref", true);
  EXPECT_EQ(to.Rules, Offer().Items[0].Contents[0].Rules);
}

TEST(ReferenceFiles, AStrangersTensOfThousandsAreReadAtOnce) {
  constexpr size_t Many = 30'000;
  TReferences texts, contents, sameNames;
  for (size_t i = 0; i < Many; ++i) {
    const std::string number = std::to_string(i);
    texts.Items.push_back({"t" + number, {{"x", number, false, {{}}}}});
    contents.Items.resize(1, {"t", {}});
    contents.Items[0].Contents.push_back({"x" + number, number, false, {{}}});
    sameNames.Items.resize(1, {"t", {}});
    sameNames.Items[0].Contents.push_back({"x", number, false, {}});
  }
  TTemporaryFolder folder;
  const std::clock_t start = std::clock();
  for (const TReferences *written : {&texts, &contents, &sameNames}) {
    SaveReferenceContentIntoFile(*written, folder / "References.dat");
    TReferences read;
    EXPECT_EQ(LoadReferenceContentFromFile(read, folder / "References.dat"), ReadState::Read);
    ReadRules(read, RulesFileContent(*written));
    EXPECT_EQ(read.Items.size(), written->Items.size());
    EXPECT_EQ(read.Items[0].Contents.size(), written->Items[0].Contents.size());
    EXPECT_EQ(read.Items.back().Contents.back().Rules.size(), written->Items.back().Contents.back().Rules.size());
  }
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC); // each with each would take a minute
}
