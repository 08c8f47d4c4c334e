// The keys of the program's ciphers, which are delivered in "Secrets.ini" among the assets.
#pragma once
#include <string>

struct TSecrets {
  std::string StoredPasswords, MailingLists;
};

/// Read once. Throws ETovarelle when a key is missing: nothing may be enciphered under an empty one.
const TSecrets &Secrets();
