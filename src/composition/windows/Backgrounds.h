// Background pictures that a dialog brings into the message.
#pragma once
#include <string>

class TMessagePage;
class TWorkspace;

/// Where people have looked for pictures last.
std::string &PictureFolder(TWorkspace &workspace);

/// Brings a file into the campaign, whose copy the address names then; an address of the web stays. False for what is no
/// picture, which has been told.
bool TakeBackground(const TMessagePage &page, TWorkspace &workspace, std::string &address);
