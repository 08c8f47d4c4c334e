// The work behind the table commands of the message page that ask something; the others belong to the editor.
#pragma once

class TMessagePage;
class TWorkspace;

void ConnectTables(TMessagePage &page, TWorkspace &workspace);
