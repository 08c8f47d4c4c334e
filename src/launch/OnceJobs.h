// What is mended once in the data of an installation, whenever its time has come: nothing happens when it is done.
#pragma once
#include "shared/Ask.h"
#include <functional>
#include <string>

/// "hfeml1.dat" holds everybody this workstation has ever written to. Sends add their people; those of older campaigns
/// come in here, once. `onCampaign` hears their names.
bool HaveToBuildEmailsHash(const std::string &applicationData);
void BuildOnceEmailsHash(const std::string &applicationData, const std::string &campaignsFolder, TProgress &progress,
                         const std::function<void(const std::string &name)> &onCampaign = {});

/// Bounces of the cause "rc_soft" blocked people who can be written to. They go from the list into "softbackup.dat", and the
/// cause goes too.
bool HaveToRemoveSoftBounces(const std::string &applicationData);
void RemoveKDWSoftBouncesOnce(const std::string &applicationData, const std::string &blacklistsFolder);
