// People as mail programs write them: "Anne Martin <anne@x.example>, bob@x.example; ...".
#pragma once
#include <string>
#include <string_view>

/// A list of them with a line for each, the address and the name between tabs, when the text holds nothing else and names several
/// people on a line or any by name; else empty. Throws ETovarelle, with its name, when one of several people on a line has
/// no address. `isLetter`: what else stands among several people is a row, too, so that nobody is hidden behind it.
std::string RowsOfMailboxes(std::string_view text, bool areNamesDivided = false, bool isLetter = false);

/// Cuts "From:" or "Subject:" off, as programs show them above a mail: no part of anybody's name. Any other word before a colon
/// stays, it may be a note such as "Unsubscribed: Anne Martin".
enum class MailLabel { None, People, Other };
MailLabel TakeMailLabel(std::string_view &line);
/// Without "1." or a dash, as people write one below the other.
std::string_view WithoutBullet(std::string_view line);
