// Colour pictures on a palette of at most 256 colours, as GIF and small PNG files need them.
#pragma once
#include <QImage>
#include <optional>

/// The same picture on a palette, when it has no more than 256 colours (degrees of transparency count).
std::optional<QImage> ExactPalette(const QImage &picture);

/// The 256 colours that fit the picture best; dithering spreads what they miss. Without `keepsHalfTransparency` pixels are
/// opaque or wholly transparent.
QImage QuantizePicture(const QImage &picture, bool keepsHalfTransparency = false);
