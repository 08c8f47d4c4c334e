// The recipients as they travel with a message that somebody else fills in: one header line, then a line for each. A
// message for the routing platform has tags ("[Nom]") that name these columns; one for the relay has "{Nom}".
//
//   Email  columns that the message uses  webcopydatanum  lnk_...  Ref_Parts
//
// lnk_... are values inside addresses, encoded as they stand there; Ref_Parts names the conditional contents that this
// recipient gets. Both are made by the templates that fill in a message here, so that all ways of sending give the same.
//
// For the routing platform the separator is a tab, and a value is quoted-printable in the message's charset:
//   =E9        a byte
//   \\         a backslash
//   \u141;     a character that the charset lacks, by its hexadecimal number
#pragma once
#include "message/Template.h"
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class TDataLines {
public:
  /// `usage`: of the built message. Both snapshot and lines may be used by one thread at a time.
  TDataLines(const TMessageSnapshot &campaign, const TFieldUsage &usage, char separator);
  ~TDataLines();

  /// The names of the columns; neither line has a line end.
  std::string GetFirstLine() const;
  void Getline(const TRecipient &recipient, std::string &line) const;

private:
  struct TColumn;
  TTemplateContext context_;
  const char separator_;
  std::vector<TColumn> columns_;
};
