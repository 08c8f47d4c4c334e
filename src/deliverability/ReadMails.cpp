/*
 * Remembers in a text file which mails of a mailbox were read before. The constructor loads the
 * lines of its own mailbox into Mails, and a change to that map lasts only once Save has written
 * it back beside the lines of the other mailboxes. ForgetWaiting drops the waiting mails and saves
 * if there were any.
 */
#include "deliverability/ReadMails.h"
#include "base/Files.h"
#include "deliverability/BounceCollection.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <fmt/format.h>

namespace {

constexpr size_t mostLines = 100'000; // of all mailboxes
constexpr std::string_view waits = "?", settled = "-";

// Host, port, DeleteIfNPAI and user name all go into the digest: when one of them changes, the old
// lines no longer match and the mails count as unread.
std::string KeyOf(const TBounceMailbox &mailbox) {
  const TPopSetup &setup = mailbox.Setup;
  return lowercaseStringToMd5(fmt::format("{}:{} {} {}", setup.Host, setup.Port, mailbox.DeleteIfNPAI, setup.UserName));
}

} // namespace

// Each line: the mailbox, "?" or "-", and the mail.

TReadMails::TReadMails(const std::string &applicationData, const TBounceMailbox &mailbox)
    : path_(applicationData.empty() ? "" : applicationData + FileName), mailbox_(KeyOf(mailbox) + " ") {
  if (path_.empty()) return;
  for (const std::string &line : ParseTokens(ReadFileIfExists(path_).value_or(""), "\n"))
    if (line.starts_with(mailbox_) && line.size() > mailbox_.size() + 2)
      Mails[line.substr(mailbox_.size() + 2)] = line.substr(mailbox_.size(), 1) == waits;
}

void TReadMails::ForgetWaiting() {
  if (std::erase_if(Mails, [](const auto &mail) { return mail.second; }) > 0) Save();
}

void TReadMails::Save() const {
  if (path_.empty()) return;
  const std::string before = ReadFileIfExists(path_).value_or("");
  std::string lines;
  size_t count = 0;
  const auto add = [&](const std::string &line) {
    if (count++ < mostLines) lines += line + "\n";
  };
  // Its own mails go first, so that mostLines cuts off the lines of other mailboxes before these.
  for (const auto &[mail, isWaiting] : Mails) add(fmt::format("{}{} {}", mailbox_, isWaiting ? waits : settled, mail));
  for (const std::string &line : ParseTokens(before, "\n"))
    if (!line.starts_with(mailbox_)) add(line);
  if (lines != before) WriteFile(path_, lines);
}
