// How templates lie on the disk, for the program's gallery and the online service alike.
//
//   <category>/                                 named as people see it, unless the texts have a name for it
//     Icon.png                                  its picture
//     <template>/<language>_<template>.html     the page (or .htm), beside what it shows; without the language: for all
//     <template>/ForSome/, Rules.dat            in "My Templates": its texts for some and who reads them, as in a campaign
//     <template>/Given                          in "My Templates": for whom the page was written; "?" or nothing: others wrote it
//     [ Thumbnails ]/<language>_<template>.png  how that page looks; in "My Templates" without the language
#pragma once
#include <string>
#include <string_view>
#include <vector>

constexpr std::string_view ThumbnailFolder = "[ Thumbnails ]", MyTemplatesFolder = "My Templates",
                           GivenTemplate = "Given";

struct TTemplateOnDisk {
  std::string Name;
  std::string Picture;  // its file; empty when it has none
  std::string Language; // of the picture; empty: of nobody
};
/// Each template once, with the picture in the wanted language when there is one, else in English, else in any. In the
/// order of their names.
std::vector<TTemplateOnDisk> TemplatesIn(const std::string &category, std::string_view language);

/// The page of a template; empty when there is none. Other languages don't count.
std::string TemplateIsOnDisk(const std::string &name, const std::string &category, std::string_view language);
/// The page that the picture shows; when it is gone, that of the wanted language, then any.
std::string PageOf(const TTemplateOnDisk &shown, const std::string &category, std::string_view language);
/// The languages in which it has pages; an empty one is a page for all.
std::vector<std::string> LanguagesOf(const std::string &name, const std::string &category);

/// Where the picture of a template belongs.
std::string ThumbnailOf(const std::string &name, const std::string &category, std::string_view language);
bool IsMyTemplates(std::string_view category);

/// What a template of this name can be called on the disk; empty when it can't have that name.
std::string TemplateFolderName(std::string_view typed);
/// The key of the text by which people know a shipped category, or a template of it.
std::string TemplateNameKey(std::string_view category, std::string_view name = "");

/// Deletes pictures whose template is gone.
void CleanThumbs(const std::string &category);
/// Folders made by earlier versions of the program get the present names.
void ConvertOldNames(const std::string &category);
