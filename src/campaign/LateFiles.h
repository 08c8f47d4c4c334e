// A synchronizing tool brings the files of a save one after the other, in whatever order. So each save notes in the settings
// what the others were: whoever finds one that is still to come waits for it, and a save doesn't pass for one that knew it.
#pragma once
#include <string>
#include <vector>

class TFileSet;
class TIni;

/// Files that are older than the save that the settings are of; and those that have come just now, from another save or in part.
/// What people change there by hand is none of them.
std::vector<std::string> LateFiles(const std::string &campaignFolder);

/// Somebody has saved it elsewhere, and a tool has brought it a moment ago: what names it may still be to come.
bool HasJustCome(const std::string &path);

/// A save that writes over what is still to come doesn't know it. What it leaves alone comes all the same.
bool WritesOverUnseen(const TFileSet &set, const std::string &campaignFolder);
/// What the files will be after `set`.
void NoteFiles(TIni &settings, const TFileSet &set, const std::string &campaignFolder);
/// The same of the files in `set` alone, which comes to write the settings as well: for who changes some files, and hasn't looked
/// whether others are still to come.
void NoteChangedFiles(TFileSet &set, const std::string &campaignFolder);
/// The pictures and attachments among them that the saved texts show, by their names in the folder.
void NoteShownFiles(TIni &settings, const std::vector<std::string> &names, const std::string &campaignFolder);
/// Nothing is on its way.
void ForgetLateFiles(const std::string &campaignFolder);
