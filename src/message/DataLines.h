// The recipients as they travel with a message that somebody else fills in: one header line, then a line for each. A
// message for the routing platform has tags ("[Nom]") that name these columns; one for the relay has "{Nom}".
//
//   Email  columns that the message uses  webcopydatanum  lnk_...  Ref_Parts  letterproof
//
// lnk_... are values inside addresses, as they stand there; Ref_Parts names the conditional contents that this recipient
// gets. Both come from the templates that fill in a message here, so that all ways of sending give the same.
//
// For the routing platform the separator is a tab, and all values but the address are quoted-printable in the message's
// charset:
//   =E9        a byte
//   \\         a backslash
//   \u141;     a character that the charset lacks, by its hexadecimal number
#pragma once
#include "message/Template.h"
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// Conditional contents by their index, and the names by which the message uses them.
using TUsedReferences = std::vector<std::pair<int, std::string>>;
/// A word for each content that the recipient gets. A test address without a row gets all.
std::string RefParts(const TTemplateContext &context, const TUsedReferences &references, const TRecipient &recipient);

class TDataLines {
public:
  /// `usage`: of the built message. The campaign must outlive the lines.
  TDataLines(const TMessageSnapshot &campaign, const TFieldUsage &usage, char separator);
  ~TDataLines();

  // Neither line has a line end.
  /// The names of the columns.
  std::string GetFirstLine() const;
  void Getline(const TRecipient &recipient, std::string &line) const;
  /// The column that shows, when a mail comes back, that its message went to this recipient.
  static constexpr std::string_view LetterProof = "letterproof";

private:
  struct TColumn;
  void AddListColumns(const TFieldUsage &usage);
  void AddMadeValues(const TFieldUsage &usage);
  void AppendValue(std::string &line, std::string_view value) const;

  TTemplateContext context_;
  const bool routing_;
  const char separator_;
  std::vector<TColumn> columns_;
  TUsedReferences references_;
};

/// A value of such a line for the routing platform, as the text that it was.
std::string ReadDataValue(std::string_view value, int codePage);
