// The links tab of the message page, and the menu that publishes the message's pictures on a site.
#pragma once

class TMessagePage;
class TWorkspace;

void ConnectPublishing(TMessagePage &page, TWorkspace &workspace);
