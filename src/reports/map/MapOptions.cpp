/*
 * Gives the map options their defaults and carries them to and from an INI section. VisitAll walks
 * the settings once for both directions, calling either TWriter or TReader with a key and a field,
 * so saving and loading cannot differ in their keys. The tables of colours, keys and shortcuts are
 * tied to their enums by position alone. Defaults are set by the constructor, and loading then
 * replaces what the section has.
 */
#include "reports/map/MapOptions.h"
#include "shared/Ini.h"
#include <string>

namespace {

// The order is that of MapColor, and ColorKeys follows it as well. A new colour needs the same
// place in all three, or values end up under the wrong key.
constexpr TColorSet<MapColor>::TValues DefaultMapColors = {0xF0CAA6, 0x808080, 0xFFFFFF, 0x24C9FF, 0xC0C0C0,
                                                           0x1182FF, 0xC0C0C0, 0xC0C0C0, 0x1182FF, 0x70DEFA,
                                                           0x808080, 0x4249CE, 0x1182FF, 0x24C9FF, 0x000000};
constexpr TColorSet<HintColor>::TValues DefaultHintColors = {0x80000018, 0x80000017, 0xF7E0CC, 0xFF0000,
                                                             0xFFFFFF,   0x000000,   0xCBCBF8, 0x0000FF};

constexpr const char *ColorKeys[] = {"Background",
                                     "Pen",
                                     "Brush",
                                     "BrushSelected",
                                     "BrushPreSelected",
                                     "BrushPreSelectedActive",
                                     "BigTowns",
                                     "PreSelectedTowns",
                                     "PreSelectedActiveTowns",
                                     "ExtendedTownFiltered",
                                     "ExtendedTownNormal",
                                     "SelectedTownActive",
                                     "SelectedTown",
                                     "StatsTowns",
                                     "StatsDpts"};
// These spellings are what stands in saved files, and need not match the names in the enum. After
// a change here, values stored under the old key are no longer found.
constexpr const char *HintKeys[] = {"BkGnd",       "Text",       "SelBkgnd",          "SelText",
                                    "PreSelBkgnd", "PreSelText", "PreSelActiveBkgnd", "PreSelActiveText"};
constexpr const char *ShortcutKeys[] = {"Zoom",        "SelectSingle", "SelectMulti",    "Move",           "ZoomPlus",
                                        "ZoomMinus",   "Help",         "ValidatePresel", "PreviousPresel", "NextPresel",
                                        "FirstPresel", "LastPresel",   "CancelSeek",     "DeleteSelection"};

// Holds the section only as a view, so it must not outlive the call that it is made for.
struct TWriter {
  TIni &ini;
  std::string_view section;
  void operator()(const std::string &key, bool value) const { ini.WriteBool(section, key, value); }
  void operator()(const std::string &key, int value) const { ini.WriteInteger(section, key, value); }
  void operator()(const std::string &key, uint16_t value) const { ini.WriteInteger(section, key, value); }
  /// System colours appear negative.
  void operator()(const std::string &key, TColorRef value) const {
    // The cast keeps the bits: 0x80000018 is written as -2147483624, and the cast in TReader turns
    // that back into 0x80000018.
    ini.WriteInteger(section, key, static_cast<int32_t>(value));
  }
};

struct TReader {
  const TIni &ini;
  std::string_view section;
  // For a bool this overload wins over the template below, so flags go through ReadBool and the
  // rest through ReadInteger.
  void operator()(const std::string &key, bool &value) const { value = ini.ReadBool(section, key, value); }
  template <class TNumber> void operator()(const std::string &key, TNumber &value) const {
    // The present value goes along as the default, so loading should start from options that are
    // already filled.
    value = static_cast<TNumber>(ini.ReadInteger(section, key, value));
  }
};

/// Every setting with its key, in the order of the file.
template <class TOptions, class TVisitor> void VisitAll(TOptions &options, const TVisitor &visit) {
  // TOptions is const when saving and plain when loading. The references declared with auto follow
  // suit, and the colour sets hand out a value or a reference accordingly, so one body serves
  // both. A setting left out here is neither saved nor loaded.
  visit("UseArrnd", options.UseArrnd);
  auto &menu = options.MenuOptions;
  visit("Popup-WorkMode", menu.WorkMode);
  visit("Popup-ShowZoomX2", menu.ShowZoomX2);
  visit("Popup-ShowMouseMode", menu.ShowMouseMode);
  visit("Popup-ShowSelectionEdition", menu.ShowSelectionEdition);
  visit("Popup-ShowDefinedZoom", menu.ShowDefinedZoom);
  visit("SCT-Active", options.Shortcuts.Active);
  // ShortcutKeys must not have more entries than MapAction has actions, since its length bounds
  // the index into Keys.
  for (size_t i = 0; i < std::size(ShortcutKeys); ++i)
    visit(std::string("SCT-") + ShortcutKeys[i], options.Shortcuts.Keys[i]);
  for (size_t i = 0; i < std::size(ColorKeys); ++i)
    visit(std::string("MapCol-") + ColorKeys[i], options.MapColors[static_cast<MapColor>(i)]);
  visit("MapCol-Lighten", options.Lighten);
  visit("HintCol-Active", options.Hints.Active);
  for (size_t i = 0; i < std::size(HintKeys); ++i)
    visit(std::string("HintCol-") + HintKeys[i], options.HintColors[static_cast<HintColor>(i)]);
  visit("HintCol-Shadow", options.Hints.Shadow);
  auto &thumb = options.ThumbOptions;
  visit("Thumb-Pos", thumb.Pos);
  visit("Thumb-Width", thumb.Width);
  visit("Thumb-Height", thumb.Height);
  visit("Thumb-ViewKind", thumb.ViewKind);
  auto &draw = options.DrawOptions;
  visit("Draw-MapMode", draw.MapMode);
  visit("Draw-FocusOnSelection", draw.FocusedOnSelection);
  visit("Draw-ShowBigTowns", draw.ShowBigTowns);
  visit("Draw-BigTownsPopulation", draw.BigTown);
  visit("Draw-TownRadius", draw.TownRadius);
  visit("Draw-PenWidthProportional", draw.PenWidthProportional);
  visit("Draw-ShowSelectionFilled", draw.ShowSelectionFilled);
  visit("Draw-ZoomFactor", draw.ZoomFactor);
}

} // namespace

uint16_t TShortcut::GetDefault(MapAction action) {
  constexpr uint16_t Enter = 13, Escape = 27, Space = 32, End = 35, Home = 36, Up = 38, Down = 40, Delete = 46,
                     NumPlus = 107, NumMinus = 109, F1 = 112;
  // In the order of MapAction. Modifier bits lie above the low byte with the key's code, so they
  // combine by "or": Ctrl | Alt | NumPlus is 0x4000 + 0x8000 + 0x6B = 0xC06B. The first three are
  // modifiers alone and have a low byte of 0. MapAction::Count itself has no entry and must not be
  // asked for.
  constexpr uint16_t keys[] = {Alt,    Ctrl,  Shift, Space, Ctrl | Alt | NumPlus, Ctrl | Alt | NumMinus,
                               F1,     Enter, Up,    Down,  Ctrl | Home,          Ctrl | End,
                               Escape, Delete};
  return keys[static_cast<size_t>(action)];
}

TMapOptions::TMapOptions() : MapColors(DefaultMapColors), HintColors(DefaultHintColors) {
  for (size_t i = 0; i < Shortcuts.Keys.size(); ++i)
    Shortcuts.Keys[i] = TShortcut::GetDefault(static_cast<MapAction>(i));
}

void TMapOptions::SaveToIni(TIni &ini, std::string_view section) const { VisitAll(*this, TWriter{ini, section}); }

void TMapOptions::LoadFromIni(const TIni &ini, std::string_view section) { VisitAll(*this, TReader{ini, section}); }
