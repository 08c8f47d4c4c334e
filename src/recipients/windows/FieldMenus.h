// Menus of what a message can hold of its recipients: the columns of the list, conditional contents, system variables.
// They show the list as it is when they are opened, so their owners fill them then.
#pragma once
#include <functional>
#include <string>
#include <vector>

class QMenu;
class TRecipients;
struct TReference;

/// Takes the text to insert, such as "{Ville}".
using TInsertField = std::function<void(const std::string &field)>;

/// Replaces what the menu holds. With a recipient chosen in the list his values stand beside the fields.
void UpdateFieldMenu(QMenu &menu, const TRecipients &recipients, const TInsertField &insert);
/// The menu can't be opened without references.
void UpdateReferenceMenu(QMenu &menu, const std::vector<const TReference *> &references, const TInsertField &insert);
/// For addresses of links that are counted by an analytics service.
void AddSystemVariables(QMenu &menu, const TInsertField &insert);

enum class EditItem { Undo = 0, Cut = 1, Copy = 2, Paste = 3, Delete = 5, SelectAll = 6 };
