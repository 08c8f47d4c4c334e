// A picture on a palette as a PNG file, packed harder than the usual writers do.
#pragma once
#include <QImage>
#include <string>

/// `picture` is Format_Indexed8.
std::string WritePalettePng(const QImage &picture);
