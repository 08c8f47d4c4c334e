// The messages of the chosen Outlook folders, one folder after the other.
#pragma once
#include "deliverability/MailStore.h"
#include "deliverability/MicrosoftOutlook.h"

class TOutlookStore : public TMailStore {
public:
  /// `folders`: their entry identifiers.
  TOutlookStore(const TOpenOutlook &open, std::vector<std::string> folders)
      : outlook_(open()), chosen_(std::move(folders)) {}
  int Open(TProgress &progress) override;
  std::string Read(int number) override;
  TReturnedMailResult Judge(std::string_view mail) const override;
  /// Outlook keeps its messages.
  void Delete(const std::vector<int> &) override {}

private:
  TMicrosoftOutlook outlook_;
  std::vector<std::string> chosen_;
};
