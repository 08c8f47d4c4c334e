// Prints the message as the editor shows it, without a header or a footer. Both wait for the person.
#pragma once

class Editor;

void PrintWithHeaderAndFooter(Editor &editor);
void PrintPreviewDialog(Editor &editor);
