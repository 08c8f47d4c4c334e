// What was copied stays with its program, which is asked for it at each paste. Qt waits for one that has stopped again and
// again, for up to half a minute, and the window with it.
#pragma once
#include <QClipboard>

/// To be asked before the clipboard is read. When its program doesn't answer the person is told, and nothing is pasted.
bool ClipboardAnswers(QClipboard::Mode mode = QClipboard::Clipboard);

/// Does so for the keys, clicks and menus of Qt's own fields and of web pages.
void WatchPasting();

/// Whether the owner of an X selection ("CLIPBOARD", "PRIMARY") answers in time; one without an owner does.
bool SelectionAnswers(const char *selection);
