// The campaigns whose messages take in a text that only some people read. Before it changes for all, each of them has to keep
// the words that its person knows (campaign/KeptTexts.h), or to get the new ones.
#pragma once
#include "message/ReferenceFiles.h"
#include "message/References.h"
#include "shared/Ask.h"
#include <string>
#include <vector>

struct TTextUser {
  std::string Folder;
  bool IsToBeSent = false; // its present letter
};
bool IsToBeSent(const std::string &campaignFolder);
/// The templates of the person keep theirs in the same way, and are letters to be sent.
/// Those with the words of `all` for one of the names: who has others of his own isn't touched. Reads the messages of
/// campaigns that keep no texts, many at once.
std::vector<TTextUser> UsersOfTexts(const std::vector<std::string> &names, const TReferences &all,
                                    const std::string &campaignsFolder, const std::string &excluded);

/// From now on the campaign keeps the words that its message has now.
void KeepPresentTexts(const std::string &campaignFolder, const TReferences &all);
/// The same for one that goes elsewhere, when an earlier version has saved it. The shared texts lie in `textsFolder`.
void KeepTextsOfOld(const std::string &campaignFolder, const std::string &textsFolder);
/// The campaign comes from elsewhere, and nobody was asked about its texts yet. Throws EFileError.
bool AreTextsGiven(const std::string &campaignFolder);
/// It may name texts that it doesn't bring: the person says whether it shows those of the same names here.
/// Then it keeps them, else empty ones. False when he doesn't say. `name`: the campaign's. Throws EFileError.
bool AskAboutMissingTexts(TAsk &ask, const std::string &campaignFolder, const std::string &name,
                          const TReferences &here);
/// Where the campaign keeps the words of `former`, it keeps these from now on.
void ReplaceKeptTexts(const std::string &campaignFolder, const std::vector<const TReference *> &texts,
                      const TReferences &former);

/// Those who read a text read it under its new name as well, by the folder's file of rules.
void GiveNewName(const TNewName &renamed, const std::string &folder, const char *rulesFile);
void GiveNewNameToAll(const TNewName &renamed, const std::string &campaignsFolder);

bool HasReaders(const TReference &text);
/// Whatever their columns are called: the lists of two campaigns may differ in it.
bool HasSameReaders(const TReference &one, const TReference &other);
/// `all` with the campaign's own words and its readers.
TReferences TextsIn(const std::string &campaignFolder, const TReferences &all);
/// Where the campaign has the words of `all`, those who read `text` read them from now on; not where others than those of
/// `former` do, if that has any.
void ReplaceReaders(const std::string &campaignFolder, const TReference &text, const TReference &former,
                    const TReferences &all);
