// Cameras and programs write notes into a photo: who took it, when, with what, and often the place. Mailed to a list of
// people, they would tell them all.
#pragma once
#include <string>
#include <string_view>

/// A JPEG, PNG, GIF, WebP or SVG file without its notes, their preview pictures and what telephones hang behind the picture. Its pixels,
/// colour profile and the side that is up stay as they are. Any other file comes back unchanged.
std::string WithoutPhotoNotes(std::string_view file);
