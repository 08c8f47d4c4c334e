// Campaigns of earlier generations of the program come in: a first-generation project is one file (".mlg"), a campaign of
// the second is a folder. Neither is changed.
//
// A project names its list and files by the paths of the machine on which it was written, perhaps a stranger's. They are
// looked for below the project's own folder only, and come in by the rule of ForeignFiles.h.
#pragma once
#include "campaign/AnotherMessage.h"
#include "campaign/projects/OldProject.h"
#include <string>
#include <vector>

class TWorkspace;

class TCampaignImport {
public:
  explicit TCampaignImport(TWorkspace &workspace) : w_(workspace) {}

  void ImportS1() { ImportTovarelleMLG(); }
  /// Asks for the file when none is given, and into which campaign it goes; with `newOnly` it is a new one.
  bool ImportTovarelleMLG(std::string file = "", bool newOnly = false);
  /// Asks for the folder of a campaign of the second generation.
  void ImportS2();

private:
  struct TNamed {
    std::vector<std::string> Attachments;
    std::string List;
    bool TakesPictures = false; // from the disk
  };
  TNamed TakeNamed(const TOldProject &project, const std::string &from);
  void Apply(const TOldProject &project, const std::string &file, OldResults results);
  void ImportFolder(const std::string &source);

  TWorkspace &w_;
  std::vector<std::string> missing_; // files that the project names and that don't come in
};
