// Where the program finds its own files and keeps the user's. All paths end with "/".
#pragma once
#include "shared/Settings.h"
#include <string>

/// The folder of the program file, and the data that are delivered with it (Loc/, Dico/, Demo/ ...).
std::string ProgramFolder();
std::string AssetsFolder();

enum class ShellFolder { Documents = 5, Music = 13, Pictures = 39, Home = 40 };
std::string GetSysFolder(ShellFolder folder);
std::string GetMyDocsFolder();
/// The templates that the user made: a folder each, and beside them "Icon.png" and "[ Thumbnails ]/".
std::string GetMyTemplatesFolder();
/// Where the program's previous generation kept its campaigns.
std::string GetQXCampaignsFolder();

/// Where a stored path leads today. When it lies in a home folder that is gone, which was renamed or is another user's
/// now, that is the same place in the present one.
std::string InTodaysHome(const std::string &path);

/// Whether this person ever got the example campaign, which is copied once.
bool _readAlreadyCopiedDemo(const TSettings &settings);
void _WriteAlreadyCopiedDemo(TSettings &settings, bool copied);

/// The work folders of the user. They start with their defaults; the options dialog changes them, and
/// "Options.Ini" of the application-data folder keeps them.
class TFolders {
public:
  /// Fixes the application-data folder from the settings and makes it when it is missing.
  explicit TFolders(const TSettings &settings);

  const std::string &ApplicationData() const { return applicationData_; }
  std::string Campaigns, Archives, Blacklists, Crm, Sub;

  /// Documents folder, product title and the folder's own name.
  static TFolders Defaults();
  /// Takes the work folders that "Options.Ini" of the application-data folder names.
  void Load();
  /// Writes them there, and where the application-data folder is into the settings.
  void MemAllFolders(TSettings &settings) const;
  bool IsInCampaignFolder(std::string_view folder) const;

private:
  TFolders() = default;
  std::string applicationData_;
};
