// What comes into the editor from the clipboard or by dropping: HTML of any program, pictures, files of pictures, text.
#pragma once
#include "editor/IncludedPictures.h"
#include <string>
#include <vector>

class Editor;
class QMimeData;

/// `isOwn`: it was copied in this program. The clipboard stays as it is. Gives the files of this machine that stayed out,
/// since a web page may have named them.
std::vector<std::string> PasteInto(Editor &editor, const QMimeData &data, const TIncludedPictures &pictures,
                                   bool isOwn);
/// The HTML of a picture that lies in the campaign; empty without an address.
std::string PictureTag(const std::string &address);
