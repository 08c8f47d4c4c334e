/*
 * Gives returned mail from a POP mailbox or a folder under running numbers from 1. Open comes
 * first, as it fixes what the numbers mean; then mails are read, remembered and finally deleted by
 * those numbers. With ReadOnlyNew the numbers of the mailbox store count the chosen mails, newest
 * first, and are translated to the server's before each call.
 */
#include "deliverability/MailStore.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <map>
#include <ranges>
#include <set>

int TPopStore::Open(TProgress &progress) {
  progress.Say(Loc("qsBouncePOPInit"));
  mailbox_.OnConnected = [&progress] { progress.Say(Loc("qsBouncePOPAuthenticate")); };
  const int count = Hear([&] { return mailbox_.Connect(); });
  progress.Say(Loc("qsBouncePOPEnumMessages"));
  if (!before_) return count;
  ChooseNew(count);
  return static_cast<int>(chosen_.size());
}

void TPopStore::ChooseNew(int count) {
  if (count == 0) return;
  const std::vector<TPopMailbox::TMessage> messages = Hear([&] { return mailbox_.Names(); });
  // Without names old mails can't be told from new ones, so the highest numbers are taken: of 10
  // mails with a limit of 3 these are 10, 9 and 8, and 7 remain unread. Their empty names keep
  // Remember from noting them.
  if (messages.empty()) { // whatever it says of their number
    for (int number = count; number > std::max(0, count - most_); --number) chosen_.push_back({number, ""});
    unread_ = count - static_cast<int>(chosen_.size());
    return;
  }
  // Only names still in the mailbox are carried over, so the memory doesn't grow with mails that
  // are gone. The value says whether a mail waits for a person.
  std::map<std::string, bool> stayed;
  for (const TPopMailbox::TMessage &message : messages | std::views::reverse) {
    if (const auto found = before_->Mails.find(message.Name); found != before_->Mails.end()) stayed.insert(*found);
    else if (static_cast<int>(chosen_.size()) < most_) chosen_.push_back(message);
    else ++unread_;
  }
  waiting_ = static_cast<int>(std::ranges::count(stayed | std::views::values, true));
  before_->Mails = std::move(stayed);
}

std::string TPopStore::Read(int number) {
  return Hear([&] { return mailbox_.Retrieve(before_ ? Chosen(number).Number : number, MaxMailSize); });
}

void TPopStore::Remember(int read, const std::vector<int> &unproven, const std::vector<int> &leaving) {
  if (!before_) return;
  const std::set<int> waiting(unproven.begin(), unproven.end()), gone(leaving.begin(), leaving.end());
  // Mails that are leaving aren't noted: if one is still there next time, it is read again.
  for (int number = 1; number <= read; ++number)
    if (const std::string &name = Chosen(number).Name; !name.empty() && !gone.contains(number))
      before_->Mails[name] = waiting.contains(number);
  before_->Save();
}

void TPopStore::Delete(const std::vector<int> &numbers) {
  for (const int number : numbers) mailbox_.Delete(before_ ? Chosen(number).Number : number);
  // POP3 removes marked mails only when the session ends with QUIT, so this must follow the
  // deletions.
  mailbox_.Quit();
}

int TMessageFolder::Open(TProgress &progress) {
  if (!DirectoryExists(folder_)) throw ETovarelle(Loc("qsBounceFolderMissing"));
  progress.Say(Loc("qsBounceEMLEnumMessages"));
  for (const auto &entry : std::filesystem::directory_iterator(folder_))
    if (EqualNoCase(entry.path().extension().string(), ".eml") && entry.is_regular_file())
      files_.push_back(entry.path().string());
  // A directory is listed in no certain order; sorting makes the numbering repeatable.
  std::sort(files_.begin(), files_.end());
  return static_cast<int>(files_.size());
}

std::string TMessageFolder::Read(int number) {
  const std::string &path = files_.at(static_cast<size_t>(number - 1));
  std::ifstream file(path, std::ios::binary);
  std::string mail(MaxMailSize, '\0');
  if (file) file.read(mail.data(), static_cast<std::streamsize>(mail.size()));
  // A mail shorter than the buffer sets the end and fail bits, which is no error; only bad() tells
  // of a failed read. The mail is then cut to the bytes that came.
  if (!file.is_open() || file.bad()) throw EFileError(path, errno);
  mail.resize(static_cast<size_t>(file.gcount()));
  return mail;
}

void TMessageFolder::Delete(const std::vector<int> &numbers) {
  for (const int number : numbers) {
    const std::string &path = files_.at(static_cast<size_t>(number - 1));
    std::error_code error;
    // A file that is gone already gives no error. The first real failure throws and leaves the
    // remaining files in place.
    std::filesystem::remove(path, error);
    if (error) throw EFileError(path, error.value());
  }
}
