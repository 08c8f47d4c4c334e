// The templates that a person can choose from, in two lists: the person's own with those of the online service, and the
// folders of this machine.
//
// Folders are looked for among the program's own templates, in the documents folder, and where the settings say "Path"
// under "\Brix Software\Newsletters" and "\Tovarelle Software\Newsletters".
#pragma once
#include "templates/files/Catalogue.h"
#include "templates/files/TemplateFiles.h"
#include <optional>
#include <string>
#include <vector>

class TSession;

/// A category of templates.
struct TThemeGroupObject {
  std::string Path = {};     // of a folder; else the mark of online ones and its identifier
  std::string Name = {};     // as people read it
  std::string Icon = {};     // a file; empty: there is none
  std::string ImageUrl = {}; // of the icon of an online one

  bool IsOnline() const;
  bool IsOwn() const { return !IsOnline() && IsMyTemplates(Path); }
};

struct TGalleryTemplate {
  std::string Name = {};  // of its folder, or its identifier at the service
  std::string Title = {}; // as people read it
  TTemplateOnDisk OnDisk = {};
  std::optional<TTemplateDefinition> Online = {};
};

class TTemplateGallery {
public:
  explicit TTemplateGallery(const TSession &session) : session_(session) {}

  /// Looks at the disk anew.
  void ReadFolders();
  void SetCatalogue(const TTemplateCatalogue &catalogue) { catalogue_ = &catalogue; }

  const std::vector<TThemeGroupObject> &LocalCategories() const { return localCategories_; }
  /// The person's own ones come first.
  std::vector<TThemeGroupObject> NewCategories() const;
  /// Whether there is more on this machine than the free ones and the person's own.
  bool HasOldCategories() const;

  std::vector<TGalleryTemplate> TemplatesOf(const TThemeGroupObject &category) const;
  /// By which the service knows an online category.
  static std::string OnlineId(const TThemeGroupObject &category);
  /// What the program remembers of the last one that was used.
  static std::string IdOf(const TThemeGroupObject &category, const TGalleryTemplate &chosen);
  /// The page of a template on the disk; empty when only its picture is there.
  static std::string PageOf(const TThemeGroupObject &category, const TGalleryTemplate &chosen);

  // The person's own templates. Both throw EFileError.

  /// Page, folder and picture, or nothing. `name` comes from TemplateFolderName and is free.
  static void Rename(const std::string &category, const std::string &from, const std::string &name);
  static void Delete(const std::string &category, const std::string &name);

private:
  std::vector<std::string> BaseFolders() const;
  bool IsWorkFolder(const std::string &folder) const;
  void AddCategory(const std::string &folder);
  const TSession &session_;
  const TTemplateCatalogue *catalogue_ = nullptr;
  std::vector<TThemeGroupObject> localCategories_;
};
