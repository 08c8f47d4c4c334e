// The work behind the picture commands of the message page: inserting, describing and replacing a picture, work on its file,
// also from the tab of pictures that travel, and a file that follows the size that the mouse gave its picture.
#pragma once

class TMessagePage;
class TWorkspace;

void ConnectPictures(TMessagePage &page, TWorkspace &workspace);
