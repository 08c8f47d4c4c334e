// A still picture as a GIF file. The first wholly transparent colour of its palette is the transparent one.
#pragma once
#include <QImage>
#include <string>

/// `picture` is on a palette (Format_Indexed8) and at most 65,535 pixels wide and high.
std::string WriteGif(const QImage &picture);
