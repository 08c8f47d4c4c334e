// A campaign of the first generation as data: what its file ".mlg" holds, all texts in UTF-8. Reading changes nothing, and
// nothing that the file names is touched.
//
// Versions 0 and 1 keep everything in items ("*Html"), later ones in settings ("Html"); pictures are items in all of them,
// under the names that the HTML gives them.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct TOldProject {
  static constexpr int CurrentVersion = 5;
  int Version = 0;

  std::string Charset; // of the message; empty when the file doesn't say
  std::string Url, Base, Text, Html;
  /// "From" with "Anne <anne@x.example>" and so on.
  std::vector<std::pair<std::string, std::string>> Header;

  struct TObject {
    std::string Name;
    std::string Content;    // none when the file lacks it
    bool IsEmbedded = true; // travels in the message
  };
  std::vector<TObject> Objects;
  // As they were named on the machine where the file was written
  std::vector<std::string> Files; // attachments
  std::string Dest;               // the list
  std::string DestOrigin;         // where that came from

  std::string GlobalVars; // on one line, see FromCommaText
  std::string CampaignId;
  int SetupFlags = -1, MaxCount = -1, PauseType = -1, PauseCount = -1; // -1: as the program has them
  struct TUse {
    bool Cc = false, Organization = false, Mailer = false, Priority = false, Confirmation = false, To = false;
  } Use;

  std::string History; // the tree, see SendHistory.h
  int SentCount = 0, Filtered = 0;

  /// Throws ETovarelle for a file that is missing, no such project, cut or protected by a password.
  static TOldProject Read(const std::string &path, const std::string &historyKey = "History");
};
