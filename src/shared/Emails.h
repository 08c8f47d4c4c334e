// E-mail addresses that people type and import: judging them, mending their usual slips, lists of them with ";".
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// What makes an address invalid; "qsHeadFailMsg_err" and the number in two digits is the key of its text.
enum class EmailError {
  None = 0,
  Empty = 1,
  NoAt = 2,
  NothingBeforeAt = 3,
  CharacterBeforeAt = 4,
  CharacterInDomain = 5,
  DomainWithoutDot = 6,
};

/// `position` counts characters from 1 up to the fault.
EmailError FindEmailError(std::string_view address, int *position = nullptr);
bool IsEmail(std::string_view address);
/// The address without the slips of typing: quotes and brackets around it, a comma for a dot, an "à" for the "@"
/// (they share a key), accents ("jérôme"), blanks around, the owner's name beside the only address. What could become somebody
/// else's address, or stands beside a note such as "unsubscribed", comes back trimmed and otherwise as it was.
std::string CorrectEmail(std::string_view address);
/// Also the address in "ann@x.fr (gone)": for lists of people not to write to, and to find out where addresses stand.
std::string CorrectEmailWithNote(std::string_view address);
/// All addresses in "gone: ann@x.fr, ann.lee@x.fr", in small letters, whatever touches them: the note holds for each. None in
/// a cell with several and no word beside them, or nothing but their owners' names. In "jean dupont@site.com" it may be
/// somebody else's, so nobody is written to at what comes of it.
std::vector<std::string> EmailsBesideNote(std::string_view text);
/// The different ones in "ann@x.fr; ann.lee@y.fr", or with a blank between, when there is nothing else: shops keep a customer's
/// second address so. None in a text with a single one.
std::vector<std::string> SeveralEmails(std::string_view text);

/// "ann@müller.example", which lists keep as "ann@xn--mller-kva.example".
std::string ReadableEmail(std::string_view address);
/// In lower case; empty without "@".
std::string EmailDomain(std::string_view address);
/// By what a sender and his colleagues are known: their domain, or the whole address where anybody gets a mailbox.
std::string CompanyOf(std::string_view address);
/// The two halves of "Sales Team <sales@x.fr>". Without "<" there is no address, and the whole text is the name.
std::string ExtractEmailAddress(std::string_view mailbox);
std::string ExtractEmailName(std::string_view mailbox);
/// The trimmed text behind the first "@", or the whole text without one.
std::string MailDomain(std::string_view text);

// Lists: addresses between ";" or line ends. Results are sorted, without duplicates in any letter case, and
// hold valid addresses only.

std::string KeepOnlyEmails(std::string_view text);
std::string AddTestEmailsToRepository(std::string_view addresses, std::string_view repository);
std::string DelTestEmailsInRepository(std::string_view addresses, std::string_view repository);
/// Every entry in its order, corrected if wanted.
std::vector<std::string> FillTestEmails(std::string_view text, bool correct);
