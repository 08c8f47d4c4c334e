/*
 * Looks through whole campaigns for fields and conditional contents that would reach readers
 * unfilled. Most tests set up a snapshot with columns and texts and compare the reported names in
 * order; the others check which column a misspelt field was meant for, and how tags inside braces
 * are moved out so that a field's name is in one piece.
 */
#include "message/MergeFields.h"
#include <gtest/gtest.h>

TEST(MergeFields, WhatRecipientsWouldReadAsItStandsIsFound) {
  TMessageSnapshot campaign;
  campaign.Columns = {{"Email", ContentKind::Email}, {"Prénom", ContentKind::FirstName}};
  campaign.HasHtml = true;
  // Columns are known here, so {Prénom without its closing brace is reported, while the doubled
  // braces around a whole field are not.
  campaign.HeaderLines = {{"Subject", "{Prénom, {Prénom} {{Prénom}}"}};
  // {Nmae} names no column and is reported once, though the page has it too; {$date}, empty braces
  // and a brace before a number are passed over.
  campaign.Text = "{$date} {Nmae} {} { 5 {";
  // Braces in styles and plain comments are no fields, but {Outlook} in a conditional comment is
  // read by some programs. The entity counts as é, so the page's field is the one already found in
  // the subject.
  campaign.Html = "<style>p {x</style><!-- p {color:red} --><p>{Nmae} Chère {Pr&eacute;nom!</p>"
                  "<!-- {Old} --><!--[if mso]><style>@media x{td{a:b}}</style>{Outlook}<![endif]-->";
  campaign.Signature = {"{Shop}", "{In the text}"};
  EXPECT_EQ(FieldsWithoutValue(campaign),
            (std::vector<std::string>{"{Prénom", "{Nmae}", "{In the text}", "{Outlook}", "{Shop}"}));
}

/// One press too many beside it takes a field's first brace away.
TEST(MergeFields, ANameThatHasLostItsFirstBraceIsFound) {
  TMessageSnapshot campaign;
  campaign.Columns = {{"Email", ContentKind::Email}, {"Prénom", ContentKind::FirstName}};
  campaign.HasHtml = true;
  campaign.HeaderLines = {{"Subject", "Prénom}, news"}};
  // A closing brace counts only behind the name of a column, so the smiley and the brace behind a
  // are left alone.
  campaign.Text = "{Prénom} {{Prénom}} :-} a } {Email}";
  campaign.Html = "<style>p {x:y}}</style><p>Dear Pr&eacute;nom}, <b>{Email}</b></p>";
  EXPECT_EQ(FieldsWithoutValue(campaign), (std::vector<std::string>{"Prénom}"}));
  EXPECT_EQ(LikelyField(campaign, "Prénom}"), "{Prénom}");
}

TEST(MergeFields, AnyNumberOfCommentsMayStandWithinEachOther) {
  TMessageSnapshot campaign;
  campaign.HasHtml = true;
  campaign.Html = "{Nmae}";
  // With a call of itself for each of the 100,000 openings, a search would run out of stack.
  for (int i = 100'000; i-- > 0;) campaign.Html += "<!--[if mso]>";
  campaign.Html += "-->";
  EXPECT_EQ(FieldsWithoutValue(campaign), (std::vector<std::string>{"{Nmae}"}));
}

TEST(MergeFields, AFieldThatIsWrittenOtherwiseThanItsColumnIsRecognised) {
  TMessageSnapshot campaign;
  campaign.Columns = {{"Email", ContentKind::Email}, {"First_name", ContentKind::FirstName}, {"Prénom"}};
  // Case, accents, blanks, hyphens and underscores make no difference, but part of a name isn't
  // enough. {-} has nothing left to compare and must not match.
  for (const auto &[field, likely] : {std::pair("{First name}", "{First_name}"),
                                      {"{FIRST-NAME}", "{First_name}"},
                                      {"{firstname}", "{First_name}"},
                                      {"{firstname", ""},
                                      {"{prenom}", "{Prénom}"},
                                      {"{Name}", ""},
                                      {"{-}", ""}})
    EXPECT_EQ(LikelyField(campaign, field), likely) << field;
}

// Inline tags leave the braces, opening ones to the front and closing ones to the back, so the
// look stays on the name. Paragraphs, styles and braces without a name or an end are left as they
// are.
TEST(MergeFields, LooksLeaveNamesWhole) {
  const std::pair<const char *, const char *> cases[] = {
      {"Dear {<b>Name</b>},", "Dear <b>{Name}</b>,"},
      {"{First <i>na</i>me} {<b><font color=red>City</font></b>}",
       "{First name}<i></i> <b><font color=red>{City}</font></b>"},
      {"<b>{Name}</b> {a { b <i>c</i>", "<b>{Name}</b> {a { b <i>c</i>"},
      {"{<p>Name</p>}<style>a{<b>}</style>", "{<p>Name</p>}<style>a{<b>}</style>"},
      {"{<b></b>} {<a href='{Site}'>Site</a>}{<b>x", "{<b></b>} <a href='{Site}'>{Site}</a>{<b>x"},
  };
  for (const auto &[html, whole] : cases) EXPECT_EQ(WithWholeFields(html), whole);
}

TEST(MergeFields, TextsForSomeAreLookedThrough) {
  TMessageSnapshot campaign;
  campaign.Columns = {{"Email", ContentKind::Email}, {"City", ContentKind::City}};
  // The second rule asks for a column Town, which this list doesn't have; that is why Gone is
  // reported although its first content has readers.
  const TRegle city{true, "City", SeekKind::Equal, "Paris"}, gone{true, "Town", SeekKind::Equal, "Paris"};
  // Good and Inner name each other, so the search has to stop at a content it has seen. Inner has
  // no rules and thus no readers; Unused is named nowhere, and its {Other} isn't reported.
  campaign.References =
      std::make_shared<TReferences>(TReferences{{{"Good", {{"A", "{ref_Inner}", false, {city}}}},
                                                 {"Gone", {{"A", "{Nmae}", false, {city}}, {"B", "", false, {gone}}}},
                                                 {"Inner", {{"A", "{ref_Good}", false, {}}}},
                                                 {"Unused", {{"A", "{Other}", false, {}}}}}});
  campaign.Text = "{ref_good} {ref_Gone}";
  EXPECT_EQ(ReferencesWithoutReaders(campaign), (std::vector<std::string>{"Gone", "Inner"}));
  EXPECT_EQ(FieldsWithoutValue(campaign), (std::vector<std::string>{"{Nmae}"}));
}
