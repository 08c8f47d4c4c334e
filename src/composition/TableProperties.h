// What the table dialog shows of a table and of its cell, and what the tags become when a person changed some of it. Only
// fields that differ are written: a tag says much that the dialog has no field for.
#pragma once
#include "composition/TagLook.h"
#include <string>

struct TTableLength {
  int Size = 0; // 0: as large as the content wants
  bool IsPercent = true;
  bool operator==(const TTableLength &) const = default;
};

/// In the order in which the dialog offers them.
enum class HAlign { Default, Left, Center, Right };
enum class VAlign { Default, Top, Middle, Bottom, Baseline };

struct TTableAttrs {
  TTableLength Width;
  HAlign Align = HAlign::Default;
  int BorderSize = 0, CellSpacing = 2, CellPadding = 1; // what browsers take when the tag says nothing
  std::string BorderColor, BgColor, Background;

  static TTableAttrs Read(const TTagLook &tag);
  void Write(TTagLook &tag, const TTableAttrs &before) const;
};

struct TTableCellAttrs {
  TTableLength Width, Height;
  HAlign Align = HAlign::Default;
  VAlign VerticalAlign = VAlign::Default;
  bool NoWrap = false;
  std::string BorderColor, BgColor, Background;

  static TTableCellAttrs Read(const TTagLook &tag);
  void Write(TTagLook &tag, const TTableCellAttrs &before) const;
};

struct TTableProperties {
  int Rows = 2, Columns = 5;
  TTableAttrs Table;
  TTableCellAttrs Cell;

  /// What the dialog proposes for a new table.
  static TTableProperties New();
};

/// The address of a picture in "url('...')"; empty for "none".
std::string AddressOfStyle(std::string_view value);
std::string UrlInStyle(const std::string &address);
/// Also for the page: a background picture and colour, wherever the tag says them.
std::string ReadBackground(const TTagLook &tag);
void WriteBackground(TTagLook &tag, const std::string &address);
std::string ReadBgColor(const TTagLook &tag);
void WriteBgColor(TTagLook &tag, const std::string &color);
