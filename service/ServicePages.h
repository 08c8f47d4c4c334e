// What the programs show of the service itself: pages that explain what an account lacks, the news of a version, and the
// latest version of the program.
//
//   /pages/<name>       a page in the language of the visitor, "?lng=fr"
//   /pages/news         "News.html" of the data folder; asked with "published", 404 without that file
//   /account, /account/domain  what the service does for campaigns, and how its links get a domain of the company
//   /qv/update          "Updates/latest.ini" of the data folder; without it the version that this service came with
//   /qv/updates/<file>  a file of the folder "Updates"
#pragma once
#include "service/ServiceSettings.h"
#include "service/WebServer.h"
#include "shared/PageTexts.h"

class TServicePages {
public:
  TServicePages(const TPageTexts &texts, const TServiceSettings &settings) : texts_(texts), settings_(settings) {}
  void AddTo(TWebServer &server) const;

private:
  void Page(const httplib::Request &request, httplib::Response &response) const;
  void LatestVersion(httplib::Response &response) const;
  void UpdateFile(const httplib::Request &request, httplib::Response &response) const;
  const TPageTexts &texts_;
  const TServiceSettings &settings_;
};
