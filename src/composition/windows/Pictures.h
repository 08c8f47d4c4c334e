// The work behind the picture command of the message page.
#pragma once

class TMessagePage;
class TWorkspace;

void ConnectPictures(TMessagePage &page, TWorkspace &workspace);
