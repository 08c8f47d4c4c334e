// How the program looks: its colours, spacings and sizes of type, written down here once. Light or dark
// follows the desktop, also while the program runs.
//
// Windows don't set colours: the palette and the style of the application do. What draws itself takes its
// colours from Colors() when it paints, so that it needs no notice of a change.
#pragma once
#include <QColor>
#include <QFont>

struct TColors {
  QColor window;  // behind everything
  QColor panel;   // tool bars, headers, side bars
  QColor surface; // what is read or filled in: fields, lists, cards
  QColor hover;   // a surface under the mouse
  QColor border;  // between areas
  QColor control; // the outline of what can be used
  QColor text;
  QColor mutedText; // explanations, units, empty states
  QColor disabledText;
  QColor accent; // links, marks of the current page, focus
  QColor fill;   // the main button, chosen rows, ticks
  QColor fillHover;
  QColor onFill;     // text on `fill`
  QColor accentSoft; // behind what is chosen or explained
  QColor success, successSoft;
  QColor warning, warningSoft;
  QColor danger, dangerSoft, dangerFill;
  QColor tip; // behind the white text of tool tips
};

const TColors &Colors();
bool IsDark();

/// Distances in pixels of the desktop's scale.
struct Space {
  enum : int { Tight = 4, Near = 8, Row = 12, Group = 16, Page = 24 };
};
struct Size {
  enum : int { Radius = 6, Control = 32, Icon = 18, LargeIcon = 40 };
};

enum class Type { Small, Body, Strong, Title, Heading };
QFont Face(Type type);

/// Gives the application its style, palette and face, and the texts of Qt's own dialogs; called once, when it exists.
void StartLook();
enum class Scheme { Desktop, Light, Dark };
void SetScheme(Scheme scheme);
