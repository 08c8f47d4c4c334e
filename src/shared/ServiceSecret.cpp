/*
 * Makes, reads and checks a secret that is kept as one line in a folder's "secret" file.
 * ServiceSecret has MakeSecret create a missing one, then accepts only what IsServiceSecret does.
 * SetServiceSecret writes one from elsewhere and puts an empty file beside it, by which
 * IsServiceSecretGiven knows it.
 */
#include "shared/ServiceSecret.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Strings.h"
#include <array>
#include <cerrno>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr const char *givenMark = "given"; // a file
constexpr size_t secretLength = 26;
constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyz234567"; // 5 bits each

/// The file appears whole, and never replaces the one that another process made meanwhile.
void MakeSecret(const std::string &folder, const std::string &path) {
  ForcePath(folder);
  const std::string written = NewFileBeside(folder);
  WritePrivateFile(written, NewSecretName() + "\n");
  // Unlike a rename, link fails with EEXIST when the name is taken: the first process wins, and
  // ServiceSecret then reads its secret. errno is kept before DeleteFile can change it.
  const int error = link(written.c_str(), path.c_str()) == 0 ? 0 : errno;
  DeleteFile(written);
  if (error != 0 && error != EEXIST) throw EFileError(path, error);
  SyncFolder(folder);
}

} // namespace

std::string ServiceSecret(const std::string &folder) {
  const std::string path = folder + "secret";
  if (!FileExists(path)) MakeSecret(folder, path);
  chmod(path.c_str(), 0600); // a copy made by hand may be open to others
  const std::string secret = Trim(ReadFile(path));
  if (!IsServiceSecret(secret)) throw EFileError(path, EINVAL);
  return secret;
}

bool IsServiceSecret(std::string_view text) {
  return text.size() == secretLength && text.find_first_not_of(letters) == std::string_view::npos;
}

void SetServiceSecret(const std::string &folder, std::string_view secret) {
  ForcePath(folder);
  WritePrivateFile(folder + "secret", std::string(secret) + "\n");
  WriteFile(folder + givenMark, "");
}

bool IsServiceSecretGiven(const std::string &folder) { return FileExists(folder + givenMark); }

std::string NewSecretName() {
  std::array<unsigned char, secretLength> random{};
  if (getrandom(random.data(), random.size(), 0) != static_cast<ssize_t>(random.size()))
    throw ETovarelle("no random numbers");
  std::string name;
  // 256 is 8 times 32, so each letter is equally likely; byte 200 gives 200 % 32 = 8, an "i".
  for (const unsigned char byte : random) name += letters[byte % 32];
  return name;
}
