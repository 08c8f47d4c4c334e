/*
 * Checks how the look of a tag is read from its attributes and its style together, and how changes
 * are written back. TTagLook is the shared base: Get looks up an attribute name and a style
 * property, Set changes both, and Changes lists only attributes that differ from the start. The
 * table, cell and page types are read from such a tag, edited as a copy, and written with the
 * earlier state beside them, so that only edited fields touch the tag.
 */
#include "composition/PageProperties.h"
#include "composition/TableProperties.h"
#include <gtest/gtest.h>

namespace {

using TAttributes = TTagLook::TAttributes;
using TChanges = std::map<std::string, std::optional<std::string>>;

TEST(TagLook, TheStyleHoldsAndKeepsWhatItDoesNotConcern) {
  const std::string style = "mso-table-lspace:0pt; Width : 600px !important;background:#FFF url('a;b.png') no-repeat";
  TTagLook look(TAttributes{{"width", "500"}, {"style", style}});
  // The style wins over the attribute width="500", and its property is found despite the capital
  // letter and the space before the colon.
  EXPECT_EQ(look.Get("width", "width"), "600px");
  EXPECT_EQ(look.Get("bgcolor", "background-color"), "#FFF");
  // The semicolon inside the quoted address does not end the declaration.
  EXPECT_EQ(look.Get("background", "background-image"), "url('a;b.png')");
  look.Set("width", "50%", "width", "50%");
  // The shorthand still sets #FFF, so an empty colour has to be written as transparent after it.
  // The tag never had a bgcolor, so that attribute does not appear among the changes.
  look.Set("bgcolor", "", "background-color", "");
  EXPECT_EQ(
      look.Changes(),
      (TChanges{{"width", "50%"},
                {"style", "mso-table-lspace:0pt; Width : 50% !important;background:#FFF url('a;b.png') no-repeat; "
                          "background-color: transparent"}}));
  TTagLook plain(TAttributes{{"width", "500"}, {"class", "x"}, {"style", "width:1px"}});
  // Removing the only declaration removes the whole style attribute; the untouched class is not
  // listed.
  plain.Set("width", "", "width", "");
  EXPECT_EQ(plain.Changes(), (TChanges{{"width", std::nullopt}, {"style", std::nullopt}}));
}

TEST(TagLook, ShorthandsAreReadByTheirParts) {
  const TTagLook look(TAttributes{{"style", "margin: 1px 2px 3px; border:solid #CCC 4px"}});
  // Three margin values mean top, both sides and bottom, so the left margin repeats the 2px of the
  // right one.
  EXPECT_EQ(look.Get("", "margin-top") + look.Get("", "margin-right") + look.Get("", "margin-bottom") +
                look.Get("", "margin-left"),
            "1px2px3px2px");
  // The colours and commas within the gradient must not be taken for the background colour, nor
  // the gradient for a picture file.
  const TTagLook shaded(TAttributes{{"style", "background: linear-gradient(red, blue) rgb(1, 2, 3)"}});
  EXPECT_EQ(ReadBgColor(shaded), "rgb(1, 2, 3)");
  EXPECT_EQ(ReadBackground(shaded), "");
  EXPECT_EQ(look.Get("bordercolor", "border-color"), "#CCC");
  EXPECT_EQ(look.Get("border", "border-width"), "4px");
}

// Tags of real newsletters, among them what the dialog has no field for.
TEST(TableProperties, AnUntouchedTableKeepsItsTags) {
  const TAttributes tags[] = {
      {{"border", "0"}, {"cellpadding", "0"}, {"width", "100%"}, {"style", "width: 100%; max-width:600px;"}},
      {{"width", "20em"}, {"align", "justify"}, {"cellspacing", "x"}, {"background", "{Picture}"}},
      {{"style", "vertical-align: super; background: url(a.png); width:calc(1px + 2%)"}},
      {{"nowrap", ""}, {"valign", "TOP"}, {"bgcolor", "chartreuse"}}};
  for (const TAttributes &attributes : tags) {
    TTagLook tag(attributes);
    const auto table = TTableAttrs::Read(tag);
    const auto cell = TTableCellAttrs::Read(tag);
    // The same state is passed as new and as earlier, so values that the types cannot express,
    // such as 20em or calc(), are left alone instead of being replaced by defaults.
    table.Write(tag, table);
    cell.Write(tag, cell);
    EXPECT_EQ(tag.Changes(), TChanges());
  }
}

TEST(TableProperties, WhatWasChangedIsWrittenWhereItCounts) {
  TTagLook tag(
      TAttributes{{"width", "600"}, {"bgcolor", "#ffffff"}, {"style", "width:600px;background-color:#ffffff"}});
  const TTableAttrs before = TTableAttrs::Read(tag);
  EXPECT_EQ(before.Width, (TTableLength{600, false}));
  TTableAttrs now = before;
  now.Width = {90, true};
  now.BgColor = "#ff0000";
  now.Align = HAlign::Center;
  now.Background = "https://e.org/it's.png";
  // Width and colour stand in both places and are changed in both. Align and background are not
  // mentioned in the style, so the attribute is enough.
  now.Write(tag, before);
  EXPECT_EQ(tag.Changes(), (TChanges{{"width", "90%"},
                                     {"bgcolor", "#ff0000"},
                                     {"align", "center"},
                                     {"background", "https://e.org/it's.png"},
                                     {"style", "width:90%;background-color:#ff0000"}}));

  TTagLook cellTag(TAttributes{{"style", "text-align:left"}});
  const TTableCellAttrs cellBefore = TTableCellAttrs::Read(cellTag);
  TTableCellAttrs cell = cellBefore;
  // Default means that no alignment is stated: text-align goes, and the style with it, as nothing
  // else was in it.
  cell.Align = HAlign::Default;
  cell.NoWrap = true;
  cell.VerticalAlign = VAlign::Bottom;
  cell.Write(cellTag, cellBefore);
  EXPECT_EQ(cellTag.Changes(), (TChanges{{"nowrap", "nowrap"}, {"style", std::nullopt}, {"valign", "bottom"}}));
}

TEST(PageProperties, RulesOfThePageAreOverruled) {
  // Properties that the page's rules give to the body. An empty value counts as no rule, so the
  // text colour comes from the attribute.
  const TAttributes rules{
      {"background-color", "rgb(233, 236, 239)"}, {"color", ""}, {"margin-top", "8px"}, {"margin-left", "auto"}};
  TTagLook body(TAttributes{{"text", "#111111"}, {"id", "b"}});
  const auto before = TPageProperties::Read(body, rules);
  EXPECT_EQ(before.BackColor, "rgb(233, 236, 239)");
  EXPECT_EQ(before.TextColor, "#111111");
  EXPECT_EQ(before.Top, 8);
  before.Write(body, before);
  EXPECT_EQ(body.Changes(), TChanges());

  auto now = before;
  // Clearing the colour or the margin on the body alone would let the rules show through again, so
  // the style states transparent and 0px. No rule concerns links, and the link attribute suffices.
  now.BackColor.clear();
  now.Top = 0;
  now.LinkColor = "#0000ff";
  now.Write(body, before);
  EXPECT_EQ(
      body.Changes(),
      (TChanges{{"link", "#0000ff"}, {"style", "background-color: transparent; margin-top: 0px"}, {"topmargin", "0"}}));
}

} // namespace
