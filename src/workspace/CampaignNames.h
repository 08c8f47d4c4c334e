// Asks for the name of a new campaign (or archive), proposing one. A name is taken when a folder of the campaigns
// folder or an archive has it in any letter case, since both travel to systems where that is the same.
#pragma once
#include "shared/Ask.h"
#include "shared/Folders.h"
#include <string>

struct TNameRequest {
  bool ImportFirstGeneration = false; // asks first whether the import goes into the open campaign
  bool MustName = false;              // there has to be a campaign: the question has no Cancel
  bool Numbered = false;              // proposes the name of the open campaign with the next number
  std::string ArchiveName, SourceName;
  // A campaign for a list that another program handed over: "-QM" or "-QN", and the list's name.
  std::string HandOverMode, HandedList;
  std::string OpenCampaign; // folder
  std::string TextKey = "qsNewProjectNameWhat";
  std::string OkKey = "qsCreate";
  std::string CanceledKey; // what is said when the person gives up over a taken name
};

/// Says so when the folder of campaigns is away with its disk or share. Made anew it would lie hidden as soon as that is back.
bool AreCampaignsThere(const TFolders &folders, TAsk &ask);
/// The folder; empty when the person cancelled.
std::string SelectCampaignFolder(const TNameRequest &request, const TFolders &folders, TAsk &ask);
/// The name that it proposes.
std::string ProposeCampaignName(const TNameRequest &request, const TFolders &folders);
