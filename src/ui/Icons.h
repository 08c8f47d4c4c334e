// The pictures of the program, one family drawn as outlines in the colours of the look, sharp at any size.
// They lie in icons/ under the family's own names; icons/README.md tells how to add one.
#pragma once
#include <QIcon>
#include <QPixmap>
#include <string_view>

enum class Tone { Text, Muted, Accent, Success, Warning, Danger, OnFill };

/// An empty icon when there is no picture of that name.
QIcon Icon(std::string_view name, Tone tone = Tone::Text);
QPixmap IconPixmap(std::string_view name, int size, double scale, Tone tone = Tone::Text);
QColor ToneColor(Tone tone);
