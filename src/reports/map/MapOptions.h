// How the map looks and obeys, as people choose it. Kept in "Options.Ini" under "Map_parameters". Whoever edits them
// works on a copy.
//
// Numbers that stand for a choice stay as they were read, also one that means nothing here: who uses them takes the
// first choice then, and the file keeps what another version wrote.
#pragma once
#include "reports/map/MapColors.h"
#include <string_view>

class TIni;

enum class MapColor {
  Background,
  Pen,
  Brush,
  BrushSelected,
  BrushPreSelected,
  BrushPreSelectedActive,
  BigTowns,
  PreSelectedTowns,
  PreSelectedActiveTowns,
  ExtendedTownFiltered,
  ExtendedTownNormal,
  SelectedTownActive,
  SelectedTown,
  StatsTowns,
  StatsDpts,
  Count
};

/// Of labels: background and text for each state.
enum class HintColor {
  Bkgnd,
  Text,
  SelBkgnd,
  SelText,
  PreSelBkgnd,
  PreSelText,
  PreSelActiveBkgnd,
  PreSelActiveText,
  Count
};

/// Colours of one kind, with those that they go back to.
template <class TElement> class TColorSet {
public:
  using TValues = std::array<TColorRef, static_cast<size_t>(TElement::Count)>;
  explicit TColorSet(const TValues &values) : values_(values), defaults_(values) {}

  TColorRef &operator[](TElement element) { return values_[static_cast<size_t>(element)]; }
  TColorRef operator[](TElement element) const { return values_[static_cast<size_t>(element)]; }
  /// Changes nothing that is seen.
  void InitColors(const TValues &defaults) { defaults_ = defaults; }
  void DefaultColors() { values_ = defaults_; }

private:
  TValues values_, defaults_;
};

enum class MapAction {
  Zoom,
  SelectSingle,
  SelectMulti,
  Move,
  ZoomPlus,
  ZoomMinus,
  Help,
  ValidatePresel,
  PreviousPresel,
  NextPresel,
  FirstPresel,
  LastPresel,
  CancelSeek,
  DeleteSelection,
  Count
};

/// The code of a key in its low byte, 0 for modifiers alone.
struct TShortcut {
  enum : uint16_t { Shift = 0x2000, Ctrl = 0x4000, Alt = 0x8000 };
  static uint16_t GetDefault(MapAction action);
};

struct MapMode {
  enum : int { France = 0, Departements = 1, Regions = 2, Both = 3 };
};

struct TMapOptions {
  TMapOptions();

  bool UseArrnd = true;
  bool MultiSelect = true; // not kept

  TColorSet<MapColor> MapColors;
  bool Lighten = true; // shades of towns run towards light
  TColorSet<HintColor> HintColors;
  struct {
    bool Active = true, Shadow = true;
  } Hints;
  struct {
    bool Active = true;
    std::array<uint16_t, static_cast<size_t>(MapAction::Count)> Keys = {};
    uint16_t operator[](MapAction action) const { return Keys[static_cast<size_t>(action)]; }
  } Shortcuts;
  struct {
    int WorkMode = 0; // 0: on the thumbnail alone, 1: on the map, too
    bool ShowZoomX2 = true, ShowMouseMode = true, ShowSelectionEdition = true;
    int ShowDefinedZoom = 2; // 4 for none
  } MenuOptions;
  struct {
    int Pos = 0; // 4 for none
    int Width = 80, Height = 80;
    int ViewKind = 1; // rectangle, circle
  } ThumbOptions;
  struct {
    int MapMode = MapMode::Departements;
    bool ShowBigTowns = false;
    int BigTown = 10000;
    bool FocusedOnSelection = true;
    int TownRadius = 2000; // metres
    bool PenWidthProportional = true, ShowSelectionFilled = false;
    int ZoomFactor = 2;
  } DrawOptions;

  void SaveToIni(TIni &ini, std::string_view section) const;
  /// What the section lacks, or has as no number, stays.
  void LoadFromIni(const TIni &ini, std::string_view section);
};
