// The edit commands of menus, tool bars and keys go to the text that has the cursor, and only then to what the page does
// with its rows.
#pragma once

enum class EditCommand { None, Undo, Redo, Cut, Copy, Paste, Delete, SelectAll };

/// A field of a window. The message and web pages have commands of their own.
bool HasTextCursor();
/// False when no field has the cursor.
bool EditText(EditCommand command);
