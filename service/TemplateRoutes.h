// The templates that the programs offer: designs that the service brings, and what the company lays into "Templates/" of
// the data folder, read anew for each answer. Each folder there is a category; how it looks inside is described in
// templates/files/TemplateFiles.h, and "My Templates" of any program is such a folder. One named like a category of the
// service takes its place.
//
//   /qv/templates              a post with email, password and lng gives the catalogue (see templates/files/Catalogue.h)
//   /qv/templates/<key>.zip    a post with email and password gives a template: its page in the language "lng", and its
//                              files. Both answer a wrong login with "authentication failed".
//   /qv/templates/news         a post with login, password and infomail=1 or 0: who gets news of templates stands in the
//                              online list "Template news" (see FileRoutes.h)
//   /pages/templates           the designs of the service, for browsers
//   /pages/templates/<key>     a template or its picture (.png), also those of the company: the key can't be guessed
#pragma once
#include "service/ServiceSettings.h"
#include "service/TemplateLogins.h"
#include "service/WebServer.h"
#include "shared/PageTexts.h"
#include "templates/files/Catalogue.h"
#include "templates/files/TemplateFiles.h"
#include <mutex>
#include <optional>

class TTemplateRoutes {
public:
  TTemplateRoutes(const TPageTexts &texts, const TServiceSettings &settings, std::string secret)
      : texts_(texts), settings_(settings), secret_(std::move(secret)), logins_(settings.Data) {}
  void AddTo(TWebServer &server);

private:
  struct TFound {
    std::string Category, Name; // the folder of the category; without a name it is the category itself
  };
  /// The categories, by their folders; `own`: only the service's.
  std::vector<std::string> Categories(bool own = false) const;
  std::string KeyOf(const TFound &item) const;
  std::optional<TFound> Find(std::string_view key) const;
  std::string NameOf(const TFound &item, std::string_view language) const;
  TCoolNames NamesOf(const TFound &item) const;
  /// Its file; empty without one.
  static std::string PictureOf(const TFound &item, std::string_view language);
  std::string Address(const TFound &item, std::string_view end) const;

  void Catalogue(const httplib::Request &request, httplib::Response &response);
  TTemplateDefinition Describe(const TFound &item, const TTemplateOnDisk &files, const std::string &language) const;
  void Archive(const httplib::Request &request, httplib::Response &response);
  void News(const httplib::Request &request, httplib::Response &response);
  void Shop(const httplib::Request &request, httplib::Response &response) const;
  void Details(const httplib::Request &request, httplib::Response &response) const;
  void PictureFile(const httplib::Request &request, httplib::Response &response) const;

  const TPageTexts &texts_;
  const TServiceSettings &settings_;
  const std::string secret_;
  TTemplateLogins logins_;
  std::mutex newsMutex_;
};
