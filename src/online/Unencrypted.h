// Passwords go to a server behind the encryption that it offers, with a certificate that is its own. Without one they only
// go to the own network, and to servers for which the person has agreed to it, once.
#pragma once
#include "shared/Acts.h"
#include <string>

class TTransfer;

/// "Unencrypted.txt" of the application-data folder: the servers for which he has agreed, "host:port" a line. One of databases
/// stands there as the person has typed it.
bool MayBeUnencrypted(const std::string &applicationData, const std::string &server);
/// Throws EFileError.
void AllowUnencrypted(const std::string &applicationData, const std::string &server);
TActQuestion UnencryptedQuestion(const std::string &server);

/// How an exchange protects the login. Each client begins with Checked.
enum class Encryption {
  Checked,
  Unchecked, // nobody vouches for the certificate
  None
};
void SetEncryption(TTransfer &transfer, Encryption encryption);
/// What such a failed exchange may be tried with when its server needs no better; Checked for other failures.
Encryption EncryptionAfter(int result);
