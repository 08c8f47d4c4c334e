// Who has said no to a campaign's sender, as its archive tells others who open it (deliverability/lists/BlockedElsewhere.h).
#pragma once
#include "campaign/DeletedPeople.h"
#include "shared/Ask.h"
#include <map>
#include <optional>
#include <string>
#include <vector>

class TSession;
class TWorkspace;

/// Links that left the message before anybody clicked them: those of the campaign that was the model for this one, say. The file
/// that names them, as an archive may have it; empty when all may stay.
std::map<std::string, std::string> LinksWithoutFormer(const std::string &campaignFolder);
/// What its archive says of its sends, by file, when an agency works for several customers: the journal and the history name the
/// people of former ones, and whom a "no" to another one has kept out of this campaign. `wasSent`: from here. Throws ETovarelle
/// when the lists can't be read.
std::map<std::string, std::string> SendsWithoutOthers(const std::string &campaignFolder,
                                                      const std::string &blacklistsFolder, bool wasSent);
/// Keys of [Blacklists] in its settings whose lists are other companies'. They are minded again when it comes back.
std::vector<std::string> ListsOfOthersIn(const std::string &campaignFolder, const std::string &blacklistsFolder);
/// Who was taken out of the campaign's list while it belonged to today's sender.
TDeletedKeys DeletedFor(const std::string &campaignFolder);
/// What the campaign's archive says of them: the campaign's own recipients alone. `wasSent`: from here. Throws ETovarelle when the
/// lists can't be read.
std::string WhoSaysNoTo(const std::string &campaignFolder, const std::string &blacklistsFolder, bool wasSent);
/// Those whom it doesn't name: a stranger who has given the whole list could learn who of it has to do with this company. But the
/// giver may be a customer or an agency, and about to send.
std::vector<std::string> WhoIsHiddenFromGiver(const std::string &campaignFolder, const std::string &blacklistsFolder,
                                              const std::string &ownData);
/// The campaign comes from elsewhere: notes whom it brings, unless one with its record was here before. `place`: the folder that it
/// gets.
void NoteGivenPeople(const std::string &campaignFolder, const std::string &place, const std::string &ownData);
/// The open campaign has another company as its sender than the one to which they have said no: a person decides, once.
void AskAboutOtherSender(TWorkspace &workspace);
/// People of another campaign have come into the open one, and so does who of them has said no. `source`: its folder or archive,
/// of which nobody was asked yet.
void TakeBlocked(TWorkspace &workspace, const std::string &saidNo, const std::string &source);
/// Whom a campaign minds here. An archive that takes its place knows the lists of whoever wrote it.
struct TMindedPeople {
  std::vector<std::string> Lists;
  std::string Blocked; // see BlockedElsewhereFile
};
TMindedPeople MindedBy(const std::string &campaignFolder);
/// The campaign goes: whoever got its archive may give it back, under whatever name.
void NoteMinded(const std::string &campaignFolder);
/// `folder`: what came back, as it was in its archive. Another program has given it a record of its own.
std::optional<TMindedPeople> MindedByGone(const std::string &campaignsFolder, const std::string &folder);
/// A campaign that came in minds these, and those that it names itself. Only the usual ones are other people's there.
void MindListsToo(const TSession &session, const std::string &campaignFolder, std::vector<std::string> lists);
/// One that comes from elsewhere knows the lists of whoever made it: an agency has one for each of its customers.
void MindListsOfSender(const TSession &session, const std::string &campaignFolder);
void MindLists(const std::string &campaignFolder, const std::vector<std::string> &lists, TAsk &ask);
/// And those that have come for its sender since it was saved.
void MindNewLists(const TSession &session, const std::string &campaignFolder);
/// The same for campaigns that wait at the platform.
void MindNewListsInPlanned(const TSession &session);
/// A company that has a new list of its own may not mind those where people stand who have said no by its older messages: they
/// stay out. For the open campaign; throws EFileError.
void MindWhoSaidNoBefore(const TSession &session);
/// The same for another one.
void MindWhoSaidNoBefore(const TSession &session, const std::string &campaignFolder);
/// The one that has taken its place minds them too, once it has its lists.
void KeepMinded(const std::string &campaignFolder, const TMindedPeople &minded, TAsk &ask);
/// After it came out of an archive: names those whom no blacklist here knows. They are left out unless the person says otherwise.
/// `isOwn`: the archive is as this program wrote it.
void AskAboutBlocked(TWorkspace &workspace, const std::string &campaignFolder, bool isOwn = false);
