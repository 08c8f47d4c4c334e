// The header fields that the person fills in, and the header lines that the builder writes from them.
#pragma once
#include "message/MessageSnapshot.h"
#include "shared/Version.h"
#include <string>
#include <utility>
#include <vector>

struct THeaderInfos {
  std::string FromName, FromMail, ToName, ToMail, ReplyToName, ReplyToMail, Subject;
  std::string CcName, CcMail, Organization, Priority, ConfirmName, ConfirmMail;
  std::string Mailer = "-2"; // "-2": this program's own name
  bool operator==(const THeaderInfos &) const = default;
};

struct THeaderUse {
  bool Cc = false, Organization = false, Mailer = false, Priority = false, Confirmation = false, To = false;
  bool operator==(const THeaderUse &) const = default;
};

/// Names and values in their order, with placeholders for what changes with the recipient. With `checkTo`
/// every recipient stands in his own "To" unless the campaign names another.
std::vector<std::pair<std::string, std::string>> HeadersToList(const THeaderInfos &infos, const THeaderUse &use,
                                                               SendMode mode, bool useRouting, bool checkTo);
/// Takes out the lines that the relay or the platform writes itself.
void DropHeadersOf(SendMode mode, std::vector<std::pair<std::string, std::string>> &lines);
/// "Tovarelle 3.0.a.ff": the version's parts in hexadecimal.
std::string MailerName(const TVersion &version);
