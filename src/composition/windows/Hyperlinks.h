// The work behind the link commands of the message page.
#pragma once

class TMessagePage;
class TWorkspace;

void ConnectHyperlinks(TMessagePage &page, TWorkspace &workspace);
