// Texts beside the message, such as signatures, from a file and into one.
#pragma once
#include "session/ProgramSettings.h"
#include "shared/Ask.h"
#include <optional>
#include <string>

class TSession;

struct TTextFileKind {
  std::string Kinds;    // "txt,htm,all"
  DefaultFolder Folder; // that dialogs begin with, and the next one too
  bool IsHtml = false;
  std::string PicturesFolder = {}; // below it go those that HTML shows (see IncludedPictures.h)
};

/// None when the person gave up, also when the charset couldn't be told. A plain text becomes HTML where that is wanted;
/// a page brings its pictures as a message does (see PageImport.h).
std::optional<std::string> ImportText(TSession &session, const TTextFileKind &kind, const std::string &caption);
/// HTML with its pictures inside, as UTF-8, other texts as UTF-16, which all programs for texts know by their first bytes. Asks again when the file
/// can't be written.
void ExportText(TSession &session, const TTextFileKind &kind, const std::string &caption, std::string_view text);
