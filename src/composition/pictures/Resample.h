// Pictures in another size. Colours are weighted by their opacity, so that no hidden colour shines through at edges.
#pragma once
#include <QImage>

/// For photos: Lanczos with a radius of 3.
QImage LanczosResize(const QImage &picture, QSize size);
/// For drawings with an alpha channel or few colours: bilinear interpolation; in a smaller size each pixel is the mean
/// of all that it covers, so that no edge gets steps.
QImage SmoothPNGResize(const QImage &picture, QSize size);
