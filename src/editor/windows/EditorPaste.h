// What comes into the editor from the clipboard or by dropping: HTML of any program, pictures, files of pictures, text.
#pragma once
#include "editor/IncludedPictures.h"
#include <QByteArray>
#include <QMap>
#include <QString>
#include <string>
#include <string_view>
#include <vector>

class Editor;
class QMimeData;

/// `isOwn`: it was copied in this program. The clipboard stays as it is. Gives the files of this machine that stayed out,
/// since a web page may have named them.
std::vector<std::string> PasteInto(Editor &editor, const QMimeData &data, const TIncludedPictures &pictures,
                                   bool isOwn);
/// Pictures by the paths that copied HTML names. The clipboard holds them as well: a save deletes the files of those that were
/// cut, and another one may get the name.
using TCopiedPictures = QMap<QString, QByteArray>;
TCopiedPictures CopiedPictures(const QMimeData &data);
void SetCopiedPictures(QMimeData &data, const TCopiedPictures &pictures);
/// Adds those that lie in the folders.
void ReadCopiedPictures(TCopiedPictures &pictures, const QString &html, const std::vector<std::string> &folders);
/// Its pixels as PNG. Empty for a drawing that names other pictures, which may be this person's, or holds a program.
std::string PixelsOfDrawing(std::string_view drawing);
/// The HTML of a picture that lies in the campaign; empty without an address.
std::string PictureTag(const std::string &address);
