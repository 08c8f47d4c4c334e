// What comes into the editor from the clipboard or by dropping: HTML of any program, pictures, files of pictures, text.
#pragma once
#include "editor/IncludedPictures.h"

class Editor;
class QMimeData;

/// `isOwn`: it was copied in this program. The clipboard stays as it is.
void PasteInto(Editor &editor, const QMimeData &data, const TIncludedPictures &pictures, bool isOwn);
