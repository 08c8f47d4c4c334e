// The edit commands of menus, tool bars and keys go to the text that has the cursor, and only then to what the page does
// with its rows.
#pragma once
#include <cstddef>

class QEvent;
class QObject;

/// Bytes. A field with a longer text would hold up its window.
constexpr size_t LongestEditedText = 100'000;

enum class EditCommand { None, Undo, Redo, Cut, Copy, Paste, Delete, SelectAll };

/// A field of a window. The message and web pages have commands of their own.
bool HasTextCursor();
/// False when no field has the cursor, or nothing was typed in it that could be taken back.
bool EditText(EditCommand command);
/// For the event filter of forms whose fields the page stores: there the keys of Undo and Redo mean the page, too, when
/// nothing was typed. A field keeps them for itself.
bool LeavesKeyToPage(const QObject *field, QEvent &event);
