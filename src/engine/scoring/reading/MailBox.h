// The mailboxes of address fields, and signatures that tell how they are written. Machines write the same names
// and addresses in the same few forms; rules compare the signatures with those.
#pragma once
#include "engine/scoring/words/LsDico.h"

struct TMailBox {
  enum TFlag : uint8_t {
    InBrackets = 1, // the address
    Quoted = 2,     // the display name
  };
  TBlock Whole, Address, Name;
  TBlock Host;   // of the address; all of it when it has no "@"
  TBlock Domain; // the registered part of the host
  uint8_t Flags = 0;
  /// How the user part is made from the display name:
  ///   0  it isn't                              5  ends with the whole second word
  ///   1  beginnings of first and second word   6  1 with less than 4 letters
  ///   2  beginnings of second and first word   7  2 with less than 4 letters
  ///   3  begins with the whole second word     8  both initials and the last letter
  ///   4  begins like the second word
  int32_t Scheme = 0;
  /// "q" for quotes, then "u" for undisclosed recipients, "f" for a capitalised user part, "s" for a Scheme, or a
  /// letter for each word of the name: lower case, capitalised, upper case, "w" for others. At the end "b" for
  /// an address in brackets, "e" for a bare one.
  std::string Adn;

  bool Has(TFlag flag) const { return (Flags & flag) != 0; }
};
using TMbArray = std::vector<TMailBox>;

void ParseMailBox(TBlock text, const TLsDico *dico, TMailBox &box);
void SetMailboxAdn(TMailBox &box);
int32_t ParseRecipientScheme(const TMailBox &box);
/// Adds the mailboxes between the commas; `signature` becomes theirs, with commas.
void ParseEmailAddressesWithAdn(TBlock text, TMbArray &boxes, const TLsDico *dico, std::string &signature);

/// Neighbours of an address book or a generated list rather than people who belong together.
bool IsSortedRecipientList(const TMbArray &boxes, const TMailBox &sender);
