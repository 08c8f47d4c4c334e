/*
 * Finds, names and tidies templates and their pictures from the folders and file names alone;
 * nothing is kept between calls. The list of a category is gathered from two sides, the folders
 * that hold pages and the pictures in the thumbnail folder, joined by name without letter case. An
 * entry of that list then leads to its page by trying languages in turn. Naming, finding and
 * cleaning pictures share one rule for the language prefix, so a change to it in one place has to
 * reach the others.
 */
#include "templates/files/TemplateFiles.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <map>

namespace {

constexpr std::string_view english = "us";

bool IsPicture(const std::string &file) {
  static constexpr std::string_view kinds[] = {"gif", "bmp", "jpg", "jpeg", "png"};
  return std::ranges::find(kinds, ExtensionOf(file)) != std::end(kinds);
}

// Two characters of whatever kind and an underscore count as a language, if something follows:
// "fr_Sale" has one, "fr_" hasn't. The length is tested first, so that stem[2] exists.
bool HasLanguage(std::string_view stem) { return stem.size() > 3 && stem[2] == '_'; }

/// The language before the name of a file, "fr_"; empty without.
std::string Prefix(std::string_view language) { return language.empty() ? "" : std::string(language) + "_"; }

std::string FindPage(const std::string &folder, const std::string &stem) {
  for (const char *extension : {".html", ".htm"})
    if (const std::string page = FindWhateverCase(folder + stem + extension); FileExists(page)) return page;
  return "";
}

// The lower rank wins. With "fr" wanted, fr gives 0, a picture without a language 1, us 2 and de
// 3.
int Rank(std::string_view language, std::string_view wanted) {
  if (EqualNoCase(language, wanted)) return 0;
  return language.empty() ? 1 : EqualNoCase(language, english) ? 2 : 3;
}

} // namespace

bool IsMyTemplates(std::string_view category) { return EqualNoCase(LastFolder(category), MyTemplatesFolder); }

std::vector<TTemplateOnDisk> TemplatesIn(const std::string &category, std::string_view language) {
  std::map<std::string, TTemplateOnDisk> found;
  if (!DirectoryExists(category)) return {};
  // A folder without a page is left out here, but a picture of its name can still bring it into
  // the list below.
  for (const TSubFolder &folder : GetFolders(category, ThumbnailFolder))
    if (!LanguagesOf(folder.name, category).empty()) found[LowerText(folder.name)] = {folder.name, "", ""};

  const std::string thumbnails = category + std::string(ThumbnailFolder) + "/";
  if (DirectoryExists(thumbnails))
    for (const std::string &file : GetFiles(thumbnails, "*.*")) {
      if (!IsPicture(file)) continue;
      // A template may have a name that looks like another one's in some language.
      const std::string stem = ExtractFilenameNoExt(file);
      // In "My Templates" the whole of "fr_Sale" is the name. Elsewhere it is split into "fr" and
      // "Sale", unless a folder is really called fr_Sale, which is why the folders are gathered
      // before the pictures.
      const bool isName = IsMyTemplates(category) || found.contains(LowerText(stem)) || !HasLanguage(stem);
      const TTemplateOnDisk shown{isName ? stem : stem.substr(3), file, isName ? "" : stem.substr(0, 2)};
      if (shown.Name.starts_with('.')) continue;
      const auto [known, isNew] = found.try_emplace(LowerText(shown.Name), shown);
      TTemplateOnDisk &best = known->second;
      // A picture yields only to one of better rank: for "fr", us_Sale (2) gives way to fr_Sale
      // (0), while at equal rank the first one found stays. An entry made from a folder has no
      // picture yet and takes the first that comes.
      if (isNew || (!best.Picture.empty() && Rank(best.Language, language) <= Rank(shown.Language, language))) continue;
      best.Picture = shown.Picture;
      best.Language = shown.Language;
    }
  std::vector<TTemplateOnDisk> list;
  for (auto &[key, each] : found) list.push_back(std::move(each));
  return list;
}

// The page with the language prefix goes before the one without. An empty name has to be refused,
// since the path would then be the category itself, which exists.
std::string TemplateIsOnDisk(const std::string &name, const std::string &category, std::string_view language) {
  const std::string folder = AddEndSlash(FindWhateverCase(category + name));
  if (name.empty() || !DirectoryExists(folder)) return "";
  const std::string own = FindPage(folder, Prefix(language) + name);
  return own.empty() ? FindPage(folder, name) : own;
}

std::string PageOf(const TTemplateOnDisk &shown, const std::string &category, std::string_view language) {
  // The language of the picture comes first, so that people get the page they saw. Each try also
  // accepts the page without a language.
  std::vector<std::string> languages{shown.Language.empty() ? std::string(language) : shown.Language,
                                     std::string(language), std::string(english)};
  std::ranges::copy(LanguagesOf(shown.Name, category), std::back_inserter(languages));
  for (const std::string &each : languages)
    if (const std::string page = TemplateIsOnDisk(shown.Name, category, each); !page.empty()) return page;
  return "";
}

// A language appears twice when it has both an .htm and an .html page. No entry at all means that
// there is no page, and TemplatesIn relies on that.
std::vector<std::string> LanguagesOf(const std::string &name, const std::string &category) {
  std::vector<std::string> languages;
  for (const std::string &file : GetFiles(category + name, "*.htm*")) {
    const std::string stem = ExtractFilenameNoExt(file);
    if (EqualNoCase(stem, name)) languages.emplace_back();
    else if (HasLanguage(stem) && EqualNoCase(stem.substr(3), name)) languages.push_back(LowerText(stem.substr(0, 2)));
  }
  return languages;
}

std::string ThumbnailOf(const std::string &name, const std::string &category, std::string_view language) {
  return category + std::string(ThumbnailFolder) + "/" + (IsMyTemplates(category) ? "" : Prefix(language)) + name +
         ".png";
}

// The name of the thumbnail folder is refused because the template would lie among the pictures.
std::string TemplateFolderName(std::string_view typed) {
  const std::string name = AsFolderName(typed);
  return EqualNoCase(name, ThumbnailFolder) ? "" : name;
}

std::string TemplateNameKey(std::string_view category, std::string_view name) {
  std::string key = "qsTplnl_" + LastFolder(category);
  if (!name.empty()) key += "_" + std::string(name);
  return Replace(key, " ", "_");
}

// The folder alone decides, not its pages: us_Sale.png stays as long as there is a folder Sale. In
// "My Templates" the whole stem has to match. Pictures of other kinds than PNG are left alone.
void CleanThumbs(const std::string &category) {
  const std::string thumbnails = category + std::string(ThumbnailFolder) + "/";
  if (!DirectoryExists(thumbnails)) return;
  const std::vector<TSubFolder> folders = GetFolders(category, ThumbnailFolder);
  for (const std::string &file : GetFiles(thumbnails, "*.png")) {
    const std::string stem = ExtractFilenameNoExt(file);
    const bool isUsed = std::ranges::any_of(folders, [&](const TSubFolder &folder) {
      return EqualNoCase(folder.name, stem) ||
             (!IsMyTemplates(category) && HasLanguage(stem) && EqualNoCase(folder.name, stem.substr(3)));
    });
    if (!isUsed) DeleteFile(file);
  }
}

void ConvertOldNames(const std::string &category) {
  // Nothing is moved onto an existing file or folder, so a second call changes nothing.
  const auto rename = [&](const std::string &former, std::string_view present) {
    const std::string target = category + std::string(present);
    if ((FileExists(category + former) || DirectoryExists(category + former)) && !FileExists(target) &&
        !DirectoryExists(target))
      MovePath(category + former, target);
  };
  rename("[ Vignettes ]", ThumbnailFolder);
  rename("Icone.png", "Icon.png");
}
