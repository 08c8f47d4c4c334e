// Files that the company lays into the data folder for its programs. They are read anew for each answer.
//
//   Addons/BouncesDef.dat, Addons/ModerationRejectCauses.dat
//     /[%20Addons%20]/BouncesDef3024, /[%20Addons%20]/ModerationRejectCauses.dat   only when they have changed. The
//     first one ends with "|COK", so that a program knows it is whole.
//   Addons/WorkOptions.ini, Addons/QualifyRecipientsRules.dat
//     /qv/download/?qv/addons/<file>
//   Lists/<name>.txt, Lists/<name>.password
//     /qv/list   a mailing list, its lines as MailingLists.h of the program describes them, and what opens it.
//                ac=list_enum names all lists and gives a token, ac=list_display with "idlist" and a "key" made of token
//                and password gives the lines of one, enciphered under the password.
#pragma once
#include "service/ServiceSettings.h"
#include "service/WebServer.h"
#include <deque>
#include <mutex>

class TFileRoutes {
public:
  explicit TFileRoutes(const TServiceSettings &settings) : settings_(settings) {}
  void AddTo(TWebServer &server);

private:
  void Addon(const httplib::Request &request, httplib::Response &response) const;
  void Rules(const httplib::Request &request, httplib::Response &response) const;
  void Lists(const httplib::Request &request, httplib::Response &response);
  std::string ListNames();
  std::string ListLines(const std::string &name, const std::string &key);
  bool Opens(const std::string &key, const std::string &password);

  const TServiceSettings &settings_;
  std::mutex mutex_;
  std::deque<std::string> tokens_; // the latest ones
};
