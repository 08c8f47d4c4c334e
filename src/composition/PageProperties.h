// What the page dialog shows, and what the body's tag becomes when a person changed some of it. Many pages say their
// colours and margins in rules of their own, which only a style of the tag overrules; so what was changed stands in both.
#pragma once
#include "composition/TagLook.h"
#include <string>

struct TPageProperties {
  std::string TextColor, LinkColor, VisitedLinkColor, ActiveLinkColor, BackColor; // empty: the browser's own
  std::string Background;                                                         // a picture
  int Top = 0, Bottom = 0, Left = 0, Right = 0;

  /// `shown` is what the page looks like, by names of style properties: it counts where the tag itself says nothing.
  static TPageProperties Read(const TTagLook &body, const TTagLook::TAttributes &shown);
  void Write(TTagLook &body, const TPageProperties &before) const;
};
