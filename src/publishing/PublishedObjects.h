// Moves pictures and other objects of the open campaign's message to a person's FTP site: afterwards the message shows
// them from there, and they no longer travel with it. What couldn't be uploaded stays as it was.
//
// The files of the campaign stay where they are until it is saved, since the saved message still names them.
#pragma once
#include "session/Session.h"
#include "session/UploadSites.h"
#include <string>
#include <utility>
#include <vector>

struct TPublishedObjects {
  int Published = 0;
  std::vector<std::pair<std::string, std::string>> Failed = {}; // names, and why
  bool GaveUp = false;
};

/// `addresses` are those of the content's list of objects.
TPublishedObjects PublishObjects(TSession &session, const TUploadFtpSite &site,
                                 const std::vector<std::string> &addresses);
