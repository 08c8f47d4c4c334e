// The work behind the commands of the message page that act on the page as a whole or take HTML as one types it: page
// properties, background sound, inserting and replacing.
#pragma once

class TMessagePage;
class TWorkspace;

void ConnectPageCommands(TMessagePage &page, TWorkspace &workspace);
