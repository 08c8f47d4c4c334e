// Texts that only some people read belong to all campaigns, but a letter leaves with the words that its person last saw in it.
// So each campaign keeps those that its message uses, with their pictures, in "ForSome/" of its folder: they travel with it
// to other computers, and stay as they are when somebody changes the text for another letter.
//
// Where a text has the same words here it is that of all campaigns. Else the campaign has words of its own for that name
// (TReference::Own), and nobody's text is touched.
#pragma once
#include "message/References.h"
#include <string>
#include <vector>

/// The pictures that look the same are the same, wherever they lie.
bool HasSameWords(const TReference &one, const TReference &other);

/// Those of which the campaign has words of its own.
std::vector<TReference> OwnTexts(const TReferences &references);

/// What the folder keeps. Pictures are looked for beside it alone: a stranger may have named other files.
TReferences KeptTexts(const std::string &campaignFolder);
/// Gives the references of the installation the campaign's own words.
void TakeKeptTexts(TReferences &references, const std::string &campaignFolder);

/// Copies the pictures that it shows into the campaign's folder, and shows these.
void BringPictures(TReference &text, const std::string &campaignFolder);
/// Each computer has the shared folder with its pictures at a place of its own: shows those that another one has written down.
void FindPictures(TReferences &references, const std::string &folder);
/// The files that it shows.
std::vector<std::string> ShownFiles(const TReference &text);
/// For a campaign that was copied or renamed: a text of its own shows the pictures of the new folder.
void MovePictures(TReference &text, const std::string &formerFolder, const std::string &campaignFolder);
/// Does so for each, and gives the content of the campaign's file; empty without any text.
std::string KeepTexts(const std::vector<const TReference *> &texts, const std::string &campaignFolder);
