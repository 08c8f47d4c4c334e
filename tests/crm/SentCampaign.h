// A campaign that was sent, with hits, on the disk; and a store to take it in.
#pragma once
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/ReachedPeople.h"
#include "crm/ContactImport.h"
#include "reports/Hits.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <gtest/gtest.h>

/// Runs to its end, or is stopped at a step.
struct TSteps : TProgress {
  // With -1 no step matches, as the work done isn't counted below 0.
  int64_t StopAt = -1;
  // Stops at exactly this number, not at the first one beyond it.
  bool Step(int64_t done, int64_t) override { return done != StopAt; }
  void Say(std::string_view) override {}
};

inline std::vector<std::string> ReadRows(TCRM &crm, const std::string &sql, int columns = 1) {
  std::vector<std::string> rows;
  TStatement statement = crm.Database().Prepare(sql);
  for (bool more = statement.Run(); more; more = statement.Next()) {
    std::string row;
    for (int i = 0; i < columns; ++i) row.append(i ? "|" : "").append(statement.Text(i));
    rows.push_back(row);
  }
  return rows;
}

struct TStore {
  // A failure to open is reported but doesn't end the test, since a constructor can't hold a fatal
  // assertion.
  explicit TStore(const std::string &path) : Crm(Ask), Groups(Crm) {
    EXPECT_TRUE(Crm.OpenDatabase(path)) << Crm.LastError();
    Groups.CreateGroupTree();
  }
  std::vector<std::string> Rows(const std::string &sql, int columns = 1) { return ReadRows(Crm, sql, columns); }
  std::string Value(const std::string &sql) {
    const auto rows = Rows(sql);
    // Tells a query without rows from one whose value is empty.
    return rows.empty() ? "none" : rows[0];
  }
  // The order matters: Crm is built with Ask, and Groups with Crm.
  TScriptedAsk Ask;
  TCRM Crm;
  TCrmGroups Groups;
};

/// `rows` are lines of "address TAB last name TAB greeting"; a hit is "address stamp link".
struct TSentCampaign {
  struct THitOf {
    std::string Address, Stamp;
    // The tests write -1 for an opening of the message.
    int Link;
  };
  TCampaignDocument Document;

  // Folder and people are set before the hits, because SetHits needs the folder for its file and
  // the recipients for its keys.
  TSentCampaign(const std::string &folder, const std::string &rows, const std::vector<THitOf> &hits = {}) {
    Document.Folder = folder;
    Document.Preferences.CampaignId = "07D90A0E0C1E";
    Document.Preferences.StartSendCmp = "200910151405";
    Document.Content.SetSource("<a href=\"http://shop.example/offer\">Offer</a>");
    SetPeople(rows);
    SetHits(hits);
  }
  void SetPeople(const std::string &rows) {
    Document.Recipients.LoadFromText("Email\tNom\tCivilité\r\n" + rows,
                                     {.Separator = '\t', .Header = HeaderLine::Present});
  }
  // Replaces the whole file of hits. Each address must give a valid key, as the result of From is
  // used without a check.
  void SetHits(const std::vector<THitOf> &hits) {
    std::vector<std::pair<TRecipientKey, std::string>> lines;
    for (const THitOf &hit : hits) {
      const std::string key = KeyOfAddress(hit.Address, Document.Recipients);
      lines.emplace_back(*TRecipientKey::From(key),
                         hit.Stamp + "\t" + key + "\t" + std::to_string(hit.Link) + "\t\t\t\t\t\t\r\n");
    }
    // Sorted by recipient; being stable, it leaves the hits of one recipient in the order given.
    std::ranges::stable_sort(lines, {}, &std::pair<TRecipientKey, std::string>::first);
    std::string text(StoredHitsHeader);
    text += "\r\n";
    for (const auto &[key, line] : lines) text += line;
    ForcePath(Document.Folder + "Tracking/");
    WriteFile(Document.Folder + "Tracking/Results.txt", text);
  }
  // With stopAt the import is told to stop at that step, and even then it is expected to return
  // true.
  TImportCounts ImportInto(TCRM &crm, TMembership groups = {}, GroupMode mode = GroupMode::Keep, int64_t stopAt = -1,
                           const TMovedPeople &moved = {}) {
    TImportChoice choice{TFieldMapping::ForImport(Document.Recipients), std::move(groups), mode};
    choice.Mapping.Propose();
    TSteps steps;
    steps.StopAt = stopAt;
    TImportCounts counts;
    EXPECT_TRUE(ImportFullCampaignIntoBase(crm, Document, choice, steps, counts, {}, moved)) << crm.LastError();
    return counts;
  }
};
