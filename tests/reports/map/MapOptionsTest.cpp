#include "reports/map/MapOptions.h"
#include "reports/map/ShortcutText.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include <gtest/gtest.h>

TEST(MapColors, ShadesRunFromTheColourTowardsLightOrDark) {
  const struct {
    TColorRef base;
    bool lighten;
    TColorRef first, last;
  } cases[] = {{0x800000, true, 0x800100, 0xFFCACA}, {0x800000, false, 0x800100, 0x6A0100}, {0, false, 0, 0x353535}};
  for (const auto &[base, lighten, first, last] : cases) {
    const TShades shades = MakeShades(base, lighten);
    EXPECT_EQ(shades.front(), first) << std::hex << base;
    EXPECT_EQ(shades.back(), last) << std::hex << base;
  }
  EXPECT_EQ(ShadeAt(326, 327), 100);
  EXPECT_EQ(ShadeAt(0, 327), 0);
}

TEST(MapOptions, SurviveTheirFile) {
  TMapOptions options;
  options.MapColors[MapColor::Brush] = 0x123456;
  options.HintColors[HintColor::Text] = 0xABCDEF;
  options.Shortcuts.Active = false;
  options.Shortcuts.Keys[0] = 24692;
  options.DrawOptions.TownRadius = 3500;
  options.Hints.Shadow = false;
  TIni ini;
  options.SaveToIni(ini, "Map_parameters");
  EXPECT_EQ(ini.ReadString("Map_parameters", "HintCol-BkGnd"), "-2147483624") << "a colour of the desktop";
  TMapOptions read;
  read.LoadFromIni(ini, "Map_parameters");
  TIni again;
  read.SaveToIni(again, "Map_parameters");
  EXPECT_EQ(again.Text(), ini.Text());
  EXPECT_EQ(read.HintColors[HintColor::Bkgnd], 0x80000018);
  EXPECT_EQ(read.MapColors[MapColor::Brush], 0x123456u);
  EXPECT_FALSE(read.Shortcuts.Active);
}

TEST(MapOptions, TakeOnlyWhatTheFileSays) {
  TMapOptions options;
  options.LoadFromIni(TIni("[M]\nDraw-MapMode=7\nMapCol-Pen=red\nSCT-Zoom=90157\nHintCol-Active=0\n"), "M");
  EXPECT_EQ(options.DrawOptions.MapMode, 7) << "another version may know it";
  EXPECT_EQ(options.MapColors[MapColor::Pen], 0x808080u);
  EXPECT_EQ(options.Shortcuts[MapAction::Zoom], 90157 & 0xFFFF);
  EXPECT_FALSE(options.Hints.Active);
  EXPECT_EQ(options.DrawOptions.TownRadius, 2000);
}

TEST(ShortcutText, SpeaksTheLanguageOfThePerson) {
  const struct {
    const char *language;
    uint16_t shortcut;
    const char *text;
  } cases[] = {{"fr", 24692, "Maj + Ctrl + F5"},
               {"fr", TShortcut::GetDefault(MapAction::FirstPresel), "Ctrl + Origine"},
               {"fr", TShortcut::GetDefault(MapAction::ZoomPlus), "Ctrl + Alt + Plus (PAVE NUM.)"},
               {"fr", TShortcut::GetDefault(MapAction::Zoom), "Alt"},
               {"es", 24692, "Mayús + Ctrl + F5"},
               {"es", TShortcut::GetDefault(MapAction::DeleteSelection), "Supr"}};
  for (const auto &[language, shortcut, text] : cases) {
    SetLanguage(language);
    ASSERT_TRUE(LoadLanguage());
    EXPECT_EQ(ShortcutText(shortcut), text);
  }
}
