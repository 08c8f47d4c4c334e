// What a file is, by its first bytes: its name may say anything.
#pragma once
#include <string>
#include <string_view>

/// PNG, JPEG, GIF, BMP or WebP; the extension, empty for anything else.
std::string PictureExtension(std::string_view bytes);
/// SVG.
bool IsDrawing(std::string_view bytes);
/// These, icons and drawings.
bool IsPictureContent(std::string_view bytes);
/// Mail programs go by the ending of a picture's name. One that has none, as "img.php", gets that of its content.
std::string NameOfPicture(const std::string &name, std::string_view bytes);
/// A drawing with a program in it, which runs for whoever opens the file itself.
bool IsDrawingWithProgram(std::string_view bytes);
