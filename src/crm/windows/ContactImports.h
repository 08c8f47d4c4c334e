// Brings people into the contact store: a list from any source of the program, or whole sent campaigns.
#pragma once
#include "crm/ContactImport.h"
#include "exchange/sheets/ListSources.h"

class TWorkspace;

class TContactImports {
public:
  TContactImports(TWorkspace &workspace, TCRM &crm, TCrmGroups &groups)
      : workspace_(workspace), crm_(crm), groups_(groups) {}
  bool CanChoose(RecipientSource source) const;
  /// Says itself what came of it. Gives whom each list has named.
  std::vector<TNamedContacts> Import(RecipientSource source);

private:
  void ImportFrom(RecipientSource source);
  void ImportCampaigns();
  /// False when the others aren't to come in either.
  bool ImportCampaign(const std::string &name, std::vector<std::string> &empty);
  std::optional<TCampaignDocument> Load(const std::string &folder);
  using TWork = std::function<bool(TProgress &progress, TImportCounts &counts)>;
  /// False when it was stopped.
  bool Run(const std::string &name, const char *problem, const TWork &import);
  /// Once for all that came in. `others`: what didn't.
  void TellResult(const std::string &others);

  TWorkspace &workspace_;
  TCRM &crm_;
  TCrmGroups &groups_;
  std::vector<TImportChoice> choices_; // one for all campaigns that have the same columns
  std::vector<std::string> imported_;
  TImportCounts counts_; // of all
  std::string dates_;    // how they were read
  std::vector<TNamedContacts> named_;
};
