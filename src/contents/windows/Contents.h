// Connects conditional contents and signatures with the pages that use them.
#pragma once

class TMessagePage;
class TSendPage;
class TWorkspace;

/// The tab, and the entry that makes a new one at the caret.
void ConnectContents(TMessagePage &page, TWorkspace &workspace);
void ConnectSignatures(TSendPage &page, TWorkspace &workspace);
