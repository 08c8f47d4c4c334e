/*
 * Keeps the list of servers that may get a login without encryption, words the question about it,
 * and sets how strictly a transfer protects the login. A client runs with one level, and
 * EncryptionAfter tells from the result which level could be tried next.
 */
#include "online/Unencrypted.h"
#include "base/Files.h"
#include "online/Transfer.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *FileName = "Unencrypted.txt";

std::vector<std::string> Servers(const std::string &applicationData) {
  // A missing file is an empty list: nobody has agreed to anything yet.
  const std::string path = applicationData + FileName;
  return FileExists(path) ? ParseTokens(ReadFile(path), "\r\n") : std::vector<std::string>();
}

} // namespace

bool MayBeUnencrypted(const std::string &applicationData, const std::string &server) {
  return std::ranges::any_of(Servers(applicationData),
                             [&](const std::string &known) { return EqualNoCase(known, server); });
}

void AllowUnencrypted(const std::string &applicationData, const std::string &server) {
  std::string text;
  // The whole file is written anew with the server at its end.
  for (const std::string &known : Servers(applicationData)) text += known + "\n";
  WriteFile(applicationData + FileName, text + server + "\n");
}

TActQuestion UnencryptedQuestion(const std::string &server) {
  return {.text = LocFormat("qsLoginUnencrypted", server),
          .caption = Loc("qsDialogCaptionAttention"),
          .acts = {"qsLogInAnyway"},
          .leave = "qsDontLogIn",
          .enterLeaves = true};
}

void SetEncryption(TTransfer &transfer, Encryption encryption) {
  const long isChecked = encryption == Encryption::Checked;
  // CURLUSESSL_ALL lets the exchange fail with CURLE_USE_SSL_FAILED rather than go on in the
  // clear; EncryptionAfter turns that into None.
  transfer.Set(CURLOPT_USE_SSL, static_cast<long>(encryption == Encryption::None ? CURLUSESSL_NONE : CURLUSESSL_ALL));
  transfer.Set(CURLOPT_SSL_VERIFYPEER, isChecked);
  // 2 demands that the certificate names this host, 0 checks no name.
  transfer.Set(CURLOPT_SSL_VERIFYHOST, isChecked * 2);
}

Encryption EncryptionAfter(int result) {
  if (result == CURLE_USE_SSL_FAILED) return Encryption::None;
  return result == CURLE_PEER_FAILED_VERIFICATION ? Encryption::Unchecked : Encryption::Checked;
}
