// People on a line of a letter or a mail: "Anne Martin <anne@x.example>, bob@x.example; ...".
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// A row. `Note`: what else is said there; nobody is written to before a person has read it. `Details` are harmless, such as a
/// telephone.
struct TMailbox {
  std::string Address, Name, Note, Details;
};

/// Adds those on the line, also who lacks an address. Words that are no names hold for everybody on it; they are returned.
std::string ReadMailboxes(std::string_view line, std::vector<TMailbox> &people);
/// What the cell of addresses gets: no later correction takes the note for a name.
std::string CellWithNote(const std::string &address, const std::string &note);

/// Cuts "From:" or "Subject:" off, as programs show them above a mail: no part of anybody's name. Any other word before a colon
/// stays, it may be a note such as "Unsubscribed: Anne Martin".
enum class MailLabel { None, People, Other };
MailLabel TakeMailLabel(std::string_view &line);
/// Without "1." or a dash, as people write one below the other.
std::string_view WithoutBullet(std::string_view line);
