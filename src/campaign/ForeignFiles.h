// What comes from outside speaks only for itself: an archive that somebody has sent, an old project, a page. Whoever wrote it
// chose every word of it, and perhaps means harm.
//
// Files: the names in a page or a project were chosen by a stranger, and a key or a list of customers of this person must not
// leave with the message. So only the folder that the person chose gives files, and what the message shows has to be what its
// name says. Of a folder where things lie together by chance, as "Downloads", nothing comes in without a question, and from
// nowhere what the page hides.
//
// Messages: by the ids that a campaign names, the program fetches results, deletes them at the online services and blocks
// people. Anybody who gets a newsletter can read its id there. So a campaign keeps these when it comes in only if its
// messages were sent from here: the record of what was sent (Record.h) knows them, by a known computer (KnownComputers.h).
// The record also tells which campaigns were deleted or lie in the archive: under their ids no other words come in. A folder
// that people put among their campaigns by hand is judged as an archive is, when it is first opened or copied
// (workspace/KnownCampaigns.h), and what another campaign here has sent is never its own: the one that was there first keeps a
// message (workspace/CopiedCampaign.h).
//
// What it says of messages that were sent elsewhere goes into a file of its own, which leads nowhere here: an agency gives the
// campaign to its customer and gets it back. There the record knows the message, and the campaign has its results again.
//
// People: whom a campaign has reached is what its record says. An archive or folder from elsewhere has the record of a campaign
// from here only with the same message, given back; else either would leave out the other's people, or free them. Whom it says to
// have been reached is named when it comes in, and so is who of its own list has said no to its sender
// (workspace/BlockedPeople.h). For whom that counts, and what an archive tells others of such people, is in
// deliverability/lists/BlockedElsewhere.h.
//
// Data: a request to a database, the texts for some that its letter names and doesn't bring, and the link that blocks whoever
// clicks it count once the person has seen them in this campaign, whatever he has agreed to in others.
//
// Servers: the checklist names a mail server that this person hasn't sent through, who would get the answers
// (sending/UsedServers.h), and whom pictures tell about recipients. The mail password stays here (MailPasswords.h).
//
// Addresses: what a message shows is fetched without a question and leaves with the mails, so it comes from no machine of
// the own network (online/LocalServers.h), and has to be a picture or a style sheet. A link into it is shown after a click.
//
// Sizes: a few kilobytes may become gigabytes when they are unpacked or drawn.
//
// What the program does about each key and file of a campaign stands in tests/workspace/ForeignCampaignTest.cpp.
#pragma once
#include "campaign/CampaignFiles.h"
#include "shared/Ask.h"
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// Where the file lies that may come into a campaign as this part of it; empty when it may not. See FileInside.
std::string ForeignFile(const std::string &chosenFolder, const std::string &path, CampaignPart part);

/// What was downloaded for a page: its addresses may lead to pages of the own network, whose text must not leave with the
/// message. Only what is a picture or a style sheet by its content comes in, whatever it is called.
bool IsStyleSheetContent(std::string_view text);
bool IsShownContent(std::string_view content);

/// The first of them, for people.
std::string NamesOfFiles(const std::vector<std::string> &files);
/// One line on files that didn't come in; nothing without any. `text` has a place for their names.
void TellLeftOut(TAsk &ask, const std::vector<std::string> &files, const char *text = "qsFilesLeftOut");

/// The record says that the campaign's present message was sent from here. `place` is the folder that the campaign gets.
bool WasSentFromHere(const std::string &campaignFolder, const std::string &place, const std::string &ownData);
/// Somebody may have added them to a campaign that he was given.
std::set<std::string> FormerMessagesNotSentFromHere(const std::string &campaignFolder, const std::string &place,
                                                    const std::string &ownData);
/// Only the results stay, which are shown by their own page alone: by the rest hits would be counted, or passed over.
/// Apart from what the service delivers later: nothing else tells of them when the results are made anew.
constexpr const char *GivenResults = "Tracking/Given.txt"; // as "Results.txt"
void KeepShownResults(const std::string &campaignFolder);
/// Takes from a campaign all that speaks of messages and people elsewhere. Its results stay, which are only shown.
void ForgetForeignMessages(const std::string &campaignFolder);
/// It comes back from somebody whose program has done so, and the record says that its message was sent from here.
void TakeBackOwnMessages(const std::string &campaignFolder, const std::string &place, const std::string &ownData);
/// Has the person asked about what the campaign would do with this person's data and customers.
void DoubtForeignSettings(const std::string &campaignFolder);
/// Takes from a campaign the former messages that others have sent.
void ForgetFormerMessages(const std::string &campaignFolder, const std::set<std::string> &ofOthers);
