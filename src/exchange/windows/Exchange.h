// The work behind the commands of the message page that show the message elsewhere, bring another one in, or take it out.
#pragma once

class TMessagePage;
class TWorkspace;

void ConnectExchange(TMessagePage &page, TWorkspace &workspace);
