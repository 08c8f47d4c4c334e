#include "message/MergeFields.h"
#include <gtest/gtest.h>

TEST(MergeFields, TellWhetherMessagesDiffer) {
  struct {
    const char *header, *text, *html;
    bool personal;
  } const cases[] = {
      {"all@x.fr", "{$date} {*TIME}", "{$date} {unknown} { Prénom }", false},
      {"{Email}", "", "", true},
      {"", "{prénom}", "", true},
      {"", "{$calclng}", "", true},
      {"", "{*calclng}", "", false},
      {"", "{$mine}", "", true},
      {"", "{{Prénom}", "", true}, // the builder fills in the inner one
      {"", "{REF_offer}", "", true},
      {"", "", "<img alt='{Pr&eacute;nom}'>", true},
      {"", "", "<!-- {Prénom} -->", true},
      {"", "", "<script>{Prénom}</script><style>p {Prénom}</style>", false},
  };
  TMessageSnapshot campaign;
  campaign.Columns = {{"Email", ContentKind::Email}, {"Prénom", ContentKind::FirstName}};
  campaign.References = std::make_shared<TReferences>(TReferences{{{"Offer", {}}}});
  for (const auto &[header, text, html, personal] : cases) {
    campaign.HeaderLines = {{"To", header}};
    campaign.Text = text;
    campaign.Html = html;
    EXPECT_EQ(CheckPerso(campaign, true), personal) << header << text << html;
  }
  campaign.HeaderLines = {};
  campaign.Text = "";
  campaign.Html = "{Prénom}";
  EXPECT_FALSE(CheckPerso(campaign, false));
  campaign.Tracking.Active = true;
  EXPECT_TRUE(CheckPerso(campaign, false));
  campaign.Tracking.Active = false;
  campaign.WebCopy.emplace();
  EXPECT_TRUE(CheckPerso(campaign, false));
}

TEST(MergeFields, WhatRecipientsWouldReadAsItStandsIsFound) {
  TMessageSnapshot campaign;
  campaign.Columns = {{"Email", ContentKind::Email}, {"Prénom", ContentKind::FirstName}};
  campaign.HasHtml = true;
  campaign.HeaderLines = {{"Subject", "{Prénom, {Prénom} {{Prénom}}"}};
  campaign.Text = "{$date} {Nmae} {} { 5 {";
  campaign.Html = "<style>p {x</style><!-- p {color:red} --><p>{Nmae} Chère {Pr&eacute;nom!</p>";
  EXPECT_EQ(FieldsWithoutValue(campaign), (std::vector<std::string>{"{Prénom", "{Nmae}"}));
}

TEST(MergeFields, TextsForSomeAreLookedThrough) {
  TMessageSnapshot campaign;
  campaign.Columns = {{"Email", ContentKind::Email}, {"City", ContentKind::City}};
  const TRegle city{true, "City", SeekKind::Equal, "Paris"}, gone{true, "Town", SeekKind::Equal, "Paris"};
  campaign.References =
      std::make_shared<TReferences>(TReferences{{{"Good", {{"A", "{ref_Inner}", false, {city}}}},
                                                 {"Gone", {{"A", "{Nmae}", false, {city}}, {"B", "", false, {gone}}}},
                                                 {"Inner", {{"A", "{ref_Good}", false, {}}}},
                                                 {"Unused", {{"A", "{Other}", false, {}}}}}});
  campaign.Text = "{ref_good} {ref_Gone}";
  EXPECT_EQ(ReferencesWithoutReaders(campaign), (std::vector<std::string>{"Gone", "Inner"}));
  EXPECT_EQ(FieldsWithoutValue(campaign), (std::vector<std::string>{"{Nmae}"}));
}
