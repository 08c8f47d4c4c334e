/*
 * Passes each call on to the open campaign and keeps no copy, so a view gets what the campaign
 * holds at that moment.
 */
#include "editor/windows/EditedText.h"
#include "workspace/Workspace.h"

std::string TMessageHtml::Get() const { return workspace_.Campaign.Content.GetSource(); }
void TMessageHtml::Set(const std::string &html) { workspace_.Campaign.Content.SetSource(html); }
void TMessageHtml::Touched() { workspace_.Campaign.SetDirty(true); }
std::string TMessageHtml::Folder() const { return workspace_.Campaign.Folder; }

// Folder and Touched stay those of the HTML.
std::string TMessageText::Get() const { return workspace_.Campaign.Content.GetText(); }
void TMessageText::Set(const std::string &text) { workspace_.Campaign.Content.SetText(text); }
