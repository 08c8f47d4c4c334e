/*
 * Keeps the template logins in a text file and checks passwords against it. Add writes the file
 * again with one line replaced, Accepts looks for the line of an address and hashes the given
 * password with the salt found there, and AreWhole judges the content alone, without hashing.
 */
#include "service/TemplateLogins.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "service/DataFolder.h"
#include "service/WebServer.h"
#include "shared/Emails.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <cryptopp/pwdbased.h>
#include <cryptopp/sha.h>
#include <fmt/format.h>

namespace {

// The file doesn't record this number: after a change here no stored hash matches any more, and
// each password must be set again.
constexpr unsigned rounds = 200'000;
constexpr size_t hashLength = 64;

std::string HashOf(const std::string &password, const std::string &salt) {
  std::array<CryptoPP::byte, 32> hash;
  const auto bytes = [](const std::string &text) { return reinterpret_cast<const CryptoPP::byte *>(text.data()); };
  CryptoPP::PKCS5_PBKDF2_HMAC<CryptoPP::SHA256>().DeriveKey(hash.data(), hash.size(), 0, bytes(password),
                                                            password.size(), bytes(salt), salt.size(), rounds);
  std::string text;
  for (const CryptoPP::byte byte : hash) text += fmt::format("{:02x}", byte);
  return text;
}

} // namespace

void TTemplateLogins::Add(const std::string &address, const std::string &password) {
  if (!IsEmail(address)) throw ETovarelle("\"" + address + "\" is no mail address");
  if (password.empty()) throw ETovarelle("The password is empty");
  std::string lines;
  for (const std::string &line : ParseTokens(ReadFileIfExists(file_).value_or(""), "\r\n"))
    if (!BeginsNoCase(line, address + "\t")) lines += line + "\n";
  const std::string salt = NewSecretName();
  ForcePath(FolderOf(file_));
  WritePrivateFile(file_, lines + address + "\t" + salt + "\t" + HashOf(password, salt) + "\n");
  GiveToService(FolderOf(file_), file_);
}

bool TTemplateLogins::Accepts(const std::string &address, const std::string &password) {
  const std::vector<std::string> lines = ParseTokens(ReadFileIfExists(file_).value_or(""), "\r\n");
  if (lines.empty()) return true;
  for (const std::string &line : lines) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    // Lines without exactly three fields are passed over. The first line with the address decides.
    if (fields.size() != 3 || !EqualNoCase(fields[0], Trim(address))) continue;
    const std::lock_guard lock(mutex_);
    return IsSecret(HashOf(password, fields[1]), fields[2]);
  }
  return false;
}

bool TTemplateLogins::AreWhole(std::string_view content) {
  const std::vector<std::string> lines = ParseTokens(content, "\r\n");
  // HashOf writes 32 bytes as two digits each, so a last line that was cut has fewer than 64 in
  // its third field.
  return !lines.empty() && std::ranges::all_of(lines, [](const std::string &line) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    return fields.size() == 3 && fields[2].size() == hashLength;
  });
}
