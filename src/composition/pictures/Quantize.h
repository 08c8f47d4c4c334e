// Colour pictures on a palette of at most 256 colours, as GIF and small PNG files need them.
#pragma once
#include <QImage>
#include <optional>

/// The same picture on a palette, when it has no more than 256 colours (degrees of transparency count).
std::optional<QImage> ExactPalette(const QImage &picture);

/// An octree finds the colours, Burkes error diffusion spreads what they miss. Pixels are then opaque or wholly
/// transparent; the transparent ones share the last colour of the palette.
QImage QuantizePicture(const QImage &picture);
