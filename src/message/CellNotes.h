// Spreadsheets write the notes of their cells into the page, and hide them there by a style. They are meant for colleagues: in a
// message they would go to everybody, and its text version would even show them.
#pragma once
#include <string>
#include <string_view>

/// `tag` with its name: all up to the closing tag belongs to a note, or to the mark that there is one.
bool BeginsNote(std::string_view name, std::string_view tag);
std::string WithoutNotes(std::string_view html);
