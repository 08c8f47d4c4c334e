// Pictures of a message in the windows around it.
#pragma once
#include <QImage>
#include <string>

/// By what it holds: copies of outside pictures may end in anything. None when it is missing, larger than `most`, or a drawing,
/// which may name any file of this computer.
QImage PictureToShow(const std::string &file, QSize most = {});
