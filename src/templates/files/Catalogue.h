// The catalogue of the templates that the online service offers: an XML document, written by the service and read by the
// program. Elements are found at any depth and without letter case; what refers to something unknown is left out.
//
//   authentication  value="true": the login was accepted
//   infoMail        value="true": the person gets the news mails
//   category        id, imgURL; names of it as "coolname" lng, value
//   template        category, id, kind ("pay" ...), date (as text that sorts); inside it its names and
//     url           name="snapshot", "zip", "details" or "bandeau" (a banner over the preview), value
//     author        name, url
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// A name for each language, by its number (see ConvertLng).
using TCoolNames = std::vector<std::pair<int, std::string>>;
/// "fr" 0, "us" 1, "de" 2, "es" 3; others count as the first.
int ConvertLng(std::string_view language);
/// The name in this language; empty without one.
std::string GetCoolname(const TCoolNames &names, std::string_view language);

/// A template of the service. Its addresses are outside input, but lead to web servers only.
struct TTemplateDefinition {
  TCoolNames Names = {};
  std::string Id = {}, Kind = {}, Date = {};
  std::string AuthorName = {}, AuthorUrl = {};
  std::string SnapshotUrl = {}, ZipUrl = {}, DetailsUrl = {}, BannerUrl = {}; // without a ZIP it is only shown
};

struct TCatalogueCategory {
  std::string Id = {}, ImageUrl = {};
  TCoolNames Names = {};
  std::vector<TTemplateDefinition> Templates = {}; // read: newest first
};

struct TTemplateCatalogue {
  bool Authentication = false, InfoMail = false;
  std::vector<TCatalogueCategory> Categories = {};
};

/// A document that makes no sense gives an empty catalogue.
TTemplateCatalogue DeserializeOnlineTemplates(std::string_view xml);
std::string SerializeOnlineTemplates(const TTemplateCatalogue &catalogue);
