#include "deliverability/MailStore.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>

int TPopStore::Open(TProgress &progress) {
  progress.Say(Loc("qsBouncePOPInit"));
  mailbox_.OnConnected = [&progress] { progress.Say(Loc("qsBouncePOPAuthenticate")); };
  const int count = Hear([&] { return mailbox_.Connect(); });
  progress.Say(Loc("qsBouncePOPEnumMessages"));
  return count;
}

std::string TPopStore::Read(int number) {
  return Hear([&] { return mailbox_.Retrieve(number, MaxMailSize); });
}

void TPopStore::Delete(const std::vector<int> &numbers) {
  for (const int number : numbers) mailbox_.Delete(number);
  mailbox_.Quit();
}

int TMessageFolder::Open(TProgress &progress) {
  if (!DirectoryExists(folder_)) throw ETovarelle(Loc("qsBounceFolderMissing"));
  progress.Say(Loc("qsBounceEMLEnumMessages"));
  for (const auto &entry : std::filesystem::directory_iterator(folder_))
    if (EqualNoCase(entry.path().extension().string(), ".eml") && entry.is_regular_file())
      files_.push_back(entry.path().string());
  std::sort(files_.begin(), files_.end());
  return static_cast<int>(files_.size());
}

std::string TMessageFolder::Read(int number) {
  const std::string &path = files_.at(static_cast<size_t>(number - 1));
  std::ifstream file(path, std::ios::binary);
  std::string mail(MaxMailSize, '\0');
  if (file) file.read(mail.data(), static_cast<std::streamsize>(mail.size()));
  if (!file.is_open() || file.bad()) throw EFileError(path, errno);
  mail.resize(static_cast<size_t>(file.gcount()));
  return mail;
}

void TMessageFolder::Delete(const std::vector<int> &numbers) {
  for (const int number : numbers) {
    const std::string &path = files_.at(static_cast<size_t>(number - 1));
    std::error_code error;
    std::filesystem::remove(path, error);
    if (error) throw EFileError(path, error.value());
  }
}
