// Commands that the menus show to developers alone: they change at once whom a send will reach, and ask before whether the
// person knows what that means. Keys lead to them too (see app/HiddenCommands.h).
#pragma once
#include "recipients/Recipients.h"
#include <functional>
#include <string>

class TExpertCommands {
public:
  TExpertCommands(TCampaign &campaign, TRecipients &recipients, TAsk &ask)
      : campaign_(campaign), recipients_(recipients), ask_(ask) {}

  /// Marks every stretch of rows from one address to another, with both ends. The first ones are found anywhere.
  void MarkBetweenTwoEmails();
  /// Of the marked people, who was sent to can be written to again, and who wasn't is left out.
  void LockMarkedRows();
  /// Who stands in a file can be written to again: one row for each line of the file.
  void UnlockEmailsOfFile();
  /// The values above repeat downwards in the empty cells of the column.
  void FillByRepetition(int field);

  /// Made-up people with names out of two files of the person, in another file, to try a send with.
  void GenTestEmails(const std::string &domain, int count);
  /// What that file holds: first name, last name, both, address.
  static std::string TestEmails(const std::vector<std::string> &lastNames, const std::vector<std::string> &firstNames,
                                const std::string &domain, int count, const std::function<size_t(size_t)> &random);

private:
  bool Confirm();
  void SetSent(const TRow &row, bool sent);
  TCampaign &campaign_;
  TRecipients &recipients_;
  TAsk &ask_;
};
